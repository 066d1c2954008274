//===- RangeEditor.h - Replaces a value by several parts ------------------===//
//
// The caller opens parts, puts copies between them and renames the operands. Wherever a
// part is alive it must hold what the old value has there, since all of them may end up
// in one stack slot. finish finds out where the parts are alive.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_REGISTERS_RANGEEDITOR_H
#define ZGPU_BACKEND_REGISTERS_RANGEEDITOR_H

#include "Backend/Machine/InstrQueries.h"
#include "llvm/CodeGen/CalcSpillWeights.h"
#include "llvm/CodeGen/LiveIntervals.h"
#include "llvm/CodeGen/LiveRangeEdit.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/VirtRegMap.h"

namespace zgpu {

class RangeEditor {
public:
  /// New gets the registers of all parts that are alive in the end.
  RangeEditor(llvm::LiveInterval &Old, llvm::SmallVectorImpl<llvm::Register> &New,
              llvm::MachineFunction &MF, llvm::LiveIntervals &LIS, llvm::VirtRegMap &VRM,
              llvm::LiveRangeEdit::Delegate *Delegate)
      : MF(MF), LIS(LIS), Edit(&Old, New, MF, LIS, &VRM, Delegate) {}

  llvm::Register open() { return Edit.create(); }

  void copy(llvm::MachineBasicBlock &MBB, llvm::MachineBasicBlock::iterator At, llvm::Register To,
            llvm::Register From) {
    auto &Copy = MF.getSubtarget().getInstrInfo()->get(llvm::TargetOpcode::COPY);
    At = getPlaceBeforeOutputs(MBB, getPlaceBehindInputs(MBB, At));
    Copies.push_back(BuildMI(MBB, At, llvm::DebugLoc(), Copy, To).addReg(From));
    LIS.InsertMachineInstrInMaps(*Copies.back());
  }

  void finish(llvm::VirtRegAuxInfo &Weights) {
    for (llvm::Register Part : Edit.regs()) {
      MF.getRegInfo().clearKillFlags(Part);
      if (LIS.hasInterval(Part)) // parts of short values get one before they have operands
        LIS.removeInterval(Part);
      LIS.createAndComputeVirtRegInterval(Part);
    }
    llvm::SmallVector<llvm::MachineInstr *, 8> Dead;
    for (llvm::MachineInstr *Copy : Copies)
      if (Copy->allDefsAreDead())
        Dead.push_back(Copy);
    Edit.eliminateDeadDefs(Dead);
    Edit.calculateRegClassAndHint(MF, Weights);
  }

private:
  llvm::MachineFunction &MF;
  llvm::LiveIntervals &LIS;
  llvm::LiveRangeEdit Edit;
  llvm::SmallVector<llvm::MachineInstr *, 8> Copies;
};

} // namespace zgpu

#endif
