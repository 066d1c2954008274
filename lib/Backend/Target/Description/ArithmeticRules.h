//===- ArithmeticRules.h - What arithmetic can read and write -------------===//
//
// The kinds of registers and the modifiers that each hardware opcode takes on the selected chip.
// Kinds are sets of RegisterKind (InstructionChecker.h).
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_ARITHMETICRULES_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_ARITHMETICRULES_H

namespace llvm {
class MachineInstr;
} // namespace llvm

namespace zgpu {

struct ALU2Rule {
  unsigned NumSources = 0; ///< 0: there is no such instruction
  unsigned ResultKinds = 0, SourceKinds = 0;
  unsigned ResultMods = 0;
  unsigned SourceMods[2] = {};
};
ALU2Rule getALU2Rule(unsigned ISAOpcode);

struct ALU3Rule {
  unsigned NumSources = 0;
  unsigned ResultKinds = 0;
  unsigned SourceKinds[2] = {}; ///< of sources 0 and 2, and of source 1
  unsigned ResultMods = 0;
  unsigned SourceMods[3] = {};
};
ALU3Rule getALU3Rule(unsigned ISAOpcode);

/// Bits of what getAllowedMods answers.
enum AllowedSourceMods : unsigned { MayNegate = 1, MayTakeAbsolute = 2 };

/// The modifiers that a source of an arithmetic instruction may have.
unsigned getAllowedMods(const llvm::MachineInstr &MI, unsigned Source);
/// The same for instructions with two sources, before there is one.
unsigned getAllowedALU2Mods(unsigned ISAOpcode, unsigned Source);

} // namespace zgpu

#endif
