#include "Backend/Scheduling/EvacuationMoves.h"

using namespace llvm;

namespace zgpu {

static constexpr unsigned EndOfBlock = 1u << 31;

EvacuationMoves::EvacuationMoves(MachineFunction &MF) : MF(MF), MRI(MF.getRegInfo()) {
  unsigned Place = 0;
  for (const MachineBasicBlock &MBB : MF)
    for (const MachineInstr &MI : MBB)
      Places[&MI] = ++Place;
}

MachineBasicBlock::iterator
EvacuationMoves::findSinkInsertPoint(Register Result, MachineBasicBlock &MBB, Spot &To) const {
  MachineInstr *First = nullptr;
  To = {&MBB, EndOfBlock};
  for (MachineInstr &Reader : MRI.use_nodbg_instructions(Result))
    if (Reader.getParent() == &MBB && !Reader.isPHI() && !Reader.isTerminator() &&
        getPlace(Reader) < To.second) {
      First = &Reader;
      To.second = getPlace(Reader);
    }
  if (MachineInstr *Head = Heads.lookup(To))
    return Head->getIterator();
  return First ? First->getIterator() : MBB.getFirstTerminator();
}

void EvacuationMoves::record(Step &&S) {
  MachineInstr *&Head = Heads[S.To];
  S.PreviousHead = Head;
  Head = S.MI;
  S.OldPlace = Places.lookup(S.MI);
  Places[S.MI] = S.To.second;
  Moved.insert(S.MI);
  for (const MachineOperand &Op : S.MI->uses())
    if (Op.isReg() && Op.getReg().isVirtual())
      MRI.clearKillFlags(Op.getReg());
  Log.push_back(std::move(S));
}

void EvacuationMoves::sink(MachineInstr &MI, MachineBasicBlock &MBB) {
  Step S{&MI};
  S.From = MI.getParent();
  const auto Next = std::next(MI.getIterator());
  S.Next = Next == S.From->end() ? nullptr : &*Next;
  const auto Where = findSinkInsertPoint(MI.getOperand(0).getReg(), MBB, S.To);
  MBB.splice(Where, S.From, MI.getIterator());
  record(std::move(S));
}

void EvacuationMoves::rematerialize(const MachineInstr &MI, MachineBasicBlock &MBB,
                                    ArrayRef<MachineOperand *> Readers) {
  Step S{MF.CloneMachineInstr(&MI)};
  S.OldReg = MI.getOperand(0).getReg();
  S.Readers.assign(Readers.begin(), Readers.end());
  const Register Copy = MRI.createVirtualRegister(MRI.getRegClass(S.OldReg));
  S.MI->getOperand(0).setReg(Copy);
  for (MachineOperand *Reader : Readers)
    Reader->setReg(Copy);
  MBB.insert(findSinkInsertPoint(Copy, MBB, S.To), S.MI);
  record(std::move(S));
}

void EvacuationMoves::undo(unsigned NumKept) {
  for (; Log.size() > NumKept; Log.pop_back()) {
    const Step &S = Log.back();
    Heads[S.To] = S.PreviousHead;
    Moved.erase(S.MI);
    if (S.From) {
      Places[S.MI] = S.OldPlace;
      S.From->splice(S.Next ? S.Next->getIterator() : S.From->end(), S.MI->getParent(),
                     S.MI->getIterator());
      continue;
    }
    for (MachineOperand *Reader : S.Readers)
      Reader->setReg(S.OldReg);
    Places.erase(S.MI);
    S.MI->eraseFromParent();
  }
}

void EvacuationMoves::commit() {
  for (const Step &S : Log)
    if (S.From) // a debugger would show the value before it is there
      MRI.markUsesInDebugValueAsUndef(S.MI->getOperand(0).getReg());
  Log.clear();
}

} // namespace zgpu
