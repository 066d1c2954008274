//===- InstructionValidator.h - Can the hardware do what the code says? ---===//
//
// The last look at a machine function before it becomes instruction words. The
// encoder writes any operand into its bits; here is what the hardware makes of
// them. A finding ends the compile.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_ENCODING_VALIDATOR_INSTRUCTIONVALIDATOR_H
#define ZGPU_BACKEND_ENCODING_VALIDATOR_INSTRUCTIONVALIDATOR_H

namespace llvm {
class FunctionPass;
class MachineInstr;
} // namespace llvm

namespace zgpu {

llvm::FunctionPass *createZGPUInstructionValidator();

/// Bits of what getAllowedMods answers.
enum AllowedSourceMods : unsigned { MayNegate = 1, MayTakeAbsolute = 2 };

/// The modifiers that a source of an arithmetic instruction may have.
unsigned getAllowedMods(const llvm::MachineInstr &MI, unsigned Source);
/// The same for instructions with two sources, before there is one.
unsigned getAllowedALU2Mods(unsigned ISAOpcode, unsigned Source);

} // namespace zgpu

#endif
