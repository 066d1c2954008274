//===- PreRAVerifier.h - Checks of machine code in SSA form ---------------===//
//
// Finds the mistakes of a pass before the allocator turns them into wrong
// registers. The option -mirverifier switches the checks on where passes have
// them:
//
//   if (VerifyMIR)
//     verifyPreRAMIR(MF, SSAChecks);
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_MACHINE_PRERAVERIFIER_H
#define ZGPU_BACKEND_MACHINE_PRERAVERIFIER_H

namespace llvm {
class MachineFunction;
}

namespace zgpu {

enum MIRChecks : unsigned {
  NoSecondDefinition = 1,      ///< on one path; only in SSA form
  UsesAreDefined = 2,          ///< each is reached by a definition
  OperandCounts = 4,           ///< as the instruction's description says
  Parents = 16,                ///< instructions know the block that they are in
  GroupMembersAreDefined = 32, ///< somewhere in the function
  SSAChecks = 31,
  ChecksOfRewrittenCode = 28,
};

extern bool VerifyMIR;

/// The first finding ends the compile. Shaders of language 1 aren't checked.
void verifyPreRAMIR(const llvm::MachineFunction &MF, unsigned Checks);

} // namespace zgpu

#endif
