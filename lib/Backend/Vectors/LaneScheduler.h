//===- LaneScheduler.h - Lanes of a vector, one after the other -----------===//
//
// A vector instruction reads everything before it writes. The instructions that take its place come
// in an order in which none overwrites what a later one reads. In a circle one of them writes a
// temporary register first:
//
//   r0, r1 = mul (r1, r0), 2    =>    t  = mul r0, 2
//                                     r0 = mul r1, 2
//                                     r1 = t
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_VECTORS_LANESCHEDULER_H
#define ZGPU_BACKEND_VECTORS_LANESCHEDULER_H

#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include <map>

namespace zgpu {

/// Registers that nothing else uses, for one class at a time.
class TempRegs {
public:
  using Register = llvm::Register;
  using RegClass = llvm::TargetRegisterClass;

  /// With MayTake unset all are borrowed.
  TempRegs(llvm::MachineFunction &MF, bool MayTake) : MF(MF), MayTake(MayTake) {}

  /// Gives a register that Vector doesn't touch. When all are in use, one is saved before Vector;
  /// restore brings it back behind it.
  Register take(llvm::MachineInstr &Vector, const RegClass *RC);
  void giveBack(Register Reg, const RegClass *RC) { getFree(RC).push_back(Reg); }
  void restore(llvm::MachineInstr &Vector);
  /// Saves no register that nobody reads again, now that dead ones are marked. Returns whether
  /// there were any.
  bool dropNeedlessSaves();

private:
  struct Loan {
    Register Reg;
    const RegClass *RC;
    int Slot;
    llvm::MachineInstr *Store;
  };

  llvm::SmallVectorImpl<Register> &getFree(const RegClass *RC);
  Register borrow(llvm::MachineInstr &Vector, const RegClass *RC);

  llvm::MachineFunction &MF;
  const bool MayTake;
  std::map<bool, llvm::SmallVector<Register, 4>> Free; ///< by "is half"; the last is taken first
  llvm::SmallVector<Loan, 2> Loans;
  llvm::SmallVector<std::pair<llvm::MachineInstr *, llvm::MachineInstr *>, 2> Saved;
};

class LaneScheduler {
public:
  using MachineInstr = llvm::MachineInstr;
  /// Lanes that run as one instruction.
  using Group = llvm::SmallVector<MachineInstr *, 4>;

  LaneScheduler(MachineInstr &Vector, TempRegs &Temps);

  /// Can Groups run in some order without temporary registers? Then this is it.
  bool order(llvm::SmallVectorImpl<Group> &Groups) const;
  /// Puts single lanes right before the vector, and breaks circles.
  void schedule(llvm::ArrayRef<MachineInstr *> Lanes);

private:
  bool isReadBy(llvm::Register Reg, const Group &Readers) const;
  /// Does a group other than Writer read what Writer writes?
  bool isAwaited(const Group &Writer, llvm::ArrayRef<Group> Groups) const;
  /// Moves the groups that nobody waits for from Groups to Ordered.
  void emitReadyLanes(llvm::SmallVectorImpl<Group> &Groups,
                      llvm::SmallVectorImpl<Group> &Ordered) const;
  void flushCopies(llvm::ArrayRef<Group> Groups);

  struct Copy {
    llvm::Register Dst, Temp;
  };

  MachineInstr &Vector;
  TempRegs &Temps;
  const ZGPUInstrInfo &TII;
  const ZGPURegisterInfo &TRI;
  const llvm::TargetRegisterClass *RC;         ///< of the results
  llvm::SmallVector<Copy, 4> Copies;           ///< whose registers somebody still reads
  llvm::SmallVector<MachineInstr *, 8> Output; ///< everything in its final order
};

} // namespace zgpu

#endif
