//===- ZGPUEarlyPreamble.h - Preambles that the scalar pipe runs ----------===//
//
// A preamble usually runs in one fiber of the first wave. As an early preamble it runs before any
// wave starts, on the scalar pipe, with uniform registers and constants only:
//
//   SHPS E                                SHPS E
//   GETONE E                              GETONE E
//   %0:fullrc = LDCAii ...                %0:ugprc = LDCAUii ...
//   %1:fullrc = FMAD32rrr %0, %0, %0  ->  %2:ugprc = FMULrr %0, %0
//                                         %1:ugprc = FADDrr %2, %0
//   $c5_x = FSTOREc %1                    $c5_x = FSTOREc %1
//   SHPE                                  SHPE
//
// A preamble qualifies when
//
// 1. the scalar pipe knows all its instructions, or a multiply-add can be split into two that it
// knows,
// 2. they touch no registers but uniform ones and constants,
// 3. its values fit into the uniform registers.
//
// When it doesn't, EnableEarlyPreamble is switched off, and the preamble stays as it is.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_MACHINE_ZGPUEARLYPREAMBLE_H
#define ZGPU_BACKEND_MACHINE_ZGPUEARLYPREAMBLE_H

#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/CodeGen/MachineFunctionPass.h"

namespace zgpu {

class ZGPUEarlyPreamble : public llvm::MachineFunctionPass {
public:
  static char ID;
  ZGPUEarlyPreamble() : MachineFunctionPass(ID) {}
  llvm::StringRef getPassName() const override { return "ZGPU Early Preamble Pass"; }
  bool runOnMachineFunction(llvm::MachineFunction &MF) override;

  /// For passes that only ask: first this, then isEligible.
  void initialise(llvm::MachineFunction &MF);
  /// Apply: also splits the multiply-adds, or switches the mode off. CountFreeConstants: constants
  /// that nobody uses can hold values, too.
  bool isEligible(bool Apply, bool CountFreeConstants);

private:
  using MachineBasicBlock = llvm::MachineBasicBlock;
  using MachineInstr = llvm::MachineInstr;
  using Register = llvm::Register;

  void checkBinning();
  void collectPreambleBlocks();
  /// Is the block part of the preamble itself? The entry isn't: it leads there.
  bool isBody(const MachineBasicBlock &MBB) const {
    return !MBB.pred_empty() && PreambleBlocks.count(&MBB);
  }
  bool areInstructionsEligible();
  bool isInstructionEligible(const MachineInstr &MI) const;
  bool fitsUniformRegisters(bool CountFreeConstants) const;
  bool fitsConstants() const;
  void hoistBeforeSHPS();
  void moveOutOfEntry(MachineInstr &MI);
  void retargetBody();

  llvm::MachineFunction *MF = nullptr;
  llvm::MachineRegisterInfo *MRI = nullptr;
  const ZGPUTargetMachine *TM = nullptr;
  const ZGPUInstrInfo *TII = nullptr;
  llvm::SmallSetVector<const MachineBasicBlock *, 4> PreambleBlocks;
  llvm::SmallVector<MachineInstr *, 8> MADs; ///< to be split
};

} // namespace zgpu

#endif
