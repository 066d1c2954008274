//===- EvacuationMoves.h - Moves that can be taken back -------------------===//
//
// Whether a function needs fewer registers shows only when all its instructions stand in their new
// places. So they are moved, the registers are counted, and if it was for nothing, everything goes
// back to where it was.
//
// Each instruction moves once. One that sinks goes in front of its first reader, so readers sink
// before what they read. Those that rise go to one place, in their order.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_EVACUATIONMOVES_H
#define ZGPU_BACKEND_SCHEDULING_EVACUATIONMOVES_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

namespace llvm {
class MachineLoop;
class MachineLoopInfo;
} // namespace llvm

namespace zgpu {

class EvacuationMoves {
public:
  using MachineInstr = llvm::MachineInstr;
  using MachineBasicBlock = llvm::MachineBasicBlock;

  EvacuationMoves(llvm::MachineFunction &MF, const llvm::MachineLoopInfo &Loops)
      : MF(MF), MRI(MF.getRegInfo()), Loops(Loops) {}

  void numberPlaces();
  /// The place of an instruction in its block: later ones have higher numbers, and what moved since
  /// they were given has that of the instruction behind it.
  unsigned getPlace(const MachineInstr &MI) const { return Places.lookup(&MI); }
  bool hasMoved(const MachineInstr &MI) const { return Moved.count(&MI); }

  /// Moves an instruction with one result in front of its first reader in MBB. If the readers are
  /// in other blocks, it goes to the end.
  void sink(MachineInstr &MI, MachineBasicBlock &MBB);
  /// Computes the result of MI anew in MBB, for these operands.
  void rematerialize(const MachineInstr &MI, MachineBasicBlock &MBB,
                     llvm::ArrayRef<llvm::MachineOperand *> Readers);

  /// Moves an instruction up, in front of Where.
  void raise(MachineInstr &MI, MachineBasicBlock &MBB, MachineBasicBlock::iterator Where);
  /// Notes that a loop gets one instruction more, if it can bear it. If MayBeSkipped, From doesn't
  /// always run when To does, and the function must bear it where there is no loop.
  bool checkAntiLICM(const MachineBasicBlock &From, const MachineBasicBlock &To,
                     bool MayBeSkipped = false);

  unsigned size() const { return Log.size(); }
  /// Takes back all but the first moves.
  void undo(unsigned NumKept);
  /// Now they are for good.
  void commit();

private:
  using Spot = std::pair<MachineBasicBlock *, unsigned>;
  struct Step {
    Step() = default;
    explicit Step(MachineInstr &MI);

    MachineInstr *MI = nullptr;
    MachineBasicBlock *From = nullptr; ///< none: MI is a copy
    MachineInstr *Next = nullptr;      ///< followed MI there; none at the end of the block
    Spot To = {};
    bool Rises = false;
    MachineInstr *PreviousHead = nullptr;
    unsigned OldPlace = 0;
    llvm::Register OldReg = {};                                ///< that the readers of a copy had
    llvm::SmallVector<llvm::MachineOperand *, 2> Readers = {}; ///< of a copy
  };

  MachineBasicBlock::iterator findSinkInsertPoint(llvm::Register Result, MachineBasicBlock &MBB,
                                                  Spot &To) const;
  void record(Step &&S);

  llvm::MachineFunction &MF;
  llvm::MachineRegisterInfo &MRI;
  const llvm::MachineLoopInfo &Loops;
  struct LoopLoad {
    unsigned NumInstrs = 0, NumMoved = 0;
  };
  llvm::DenseMap<const llvm::MachineLoop *, LoopLoad> LoopLoads; ///< none: the function
  /// What was noted for which move.
  std::vector<std::pair<const llvm::MachineLoop *, unsigned>> Notes;
  llvm::DenseMap<const MachineInstr *, unsigned> Places;
  llvm::DenseSet<const MachineInstr *> Moved;
  llvm::DenseMap<const MachineBasicBlock *, MachineInstr *> FirstOutputs;
  llvm::DenseMap<Spot, MachineInstr *> Heads; ///< the first of those that moved to a spot
  std::vector<Step> Log;
};

} // namespace zgpu

#endif
