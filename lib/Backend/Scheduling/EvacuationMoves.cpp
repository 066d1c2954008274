#include "Backend/Scheduling/EvacuationMoves.h"
#include "Backend/Machine/InstrQueries.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

static cl::opt<float> AntiLICMRatio(
    "anti-licm-ratio",
    cl::desc("Only allow anti LICM code motion if ratio of sunk MIRs to loop size falls below this "
             "ratio threshold"),
    cl::init(0.045f), cl::Hidden);

static constexpr unsigned EndOfBlock = 1u << 31;

void EvacuationMoves::numberPlaces() {
  Heads.clear();
  Places.clear();
  FirstOutputs.clear();
  unsigned Place = 0;
  for (MachineBasicBlock &MBB : MF)
    for (MachineInstr &MI : MBB) {
      Places[&MI] = ++Place;
      if (isOutputInstruction(MI.getOpcode()))
        FirstOutputs.insert({&MBB, &MI});
    }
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
  // An output's register is taken to the end, and nobody reads it there.
  if (MachineInstr *Output = FirstOutputs.lookup(&MBB); Output && getPlace(*Output) < To.second) {
    First = Output;
    To.second = getPlace(*Output);
  }
  if (MachineInstr *Head = Heads.lookup(To))
    return Head->getIterator();
  return First ? First->getIterator() : MBB.getFirstTerminator();
}

void EvacuationMoves::record(Step &&S) {
  if (!S.Rises) {
    MachineInstr *&Head = Heads[S.To];
    S.PreviousHead = Head;
    Head = S.MI;
  }
  S.OldPlace = Places.lookup(S.MI);
  Places[S.MI] = S.To.second;
  Moved.insert(S.MI);
  for (const MachineOperand &Op : S.MI->uses())
    if (Op.isReg() && Op.getReg().isVirtual())
      MRI.clearKillFlags(Op.getReg());
  Log.push_back(std::move(S));
}

EvacuationMoves::Step::Step(MachineInstr &MI) : MI(&MI), From(MI.getParent()) {
  const auto Follower = std::next(MI.getIterator());
  Next = Follower == From->end() ? nullptr : &*Follower;
}

void EvacuationMoves::sink(MachineInstr &MI, MachineBasicBlock &MBB) {
  Step S(MI);
  const auto Where = findSinkInsertPoint(MI.getOperand(0).getReg(), MBB, S.To);
  MBB.splice(Where, S.From, MI.getIterator());
  record(std::move(S));
}

void EvacuationMoves::rematerialize(const MachineInstr &MI, MachineBasicBlock &MBB,
                                    ArrayRef<MachineOperand *> Readers) {
  Step S;
  S.MI = MF.CloneMachineInstr(&MI);
  S.OldReg = MI.getOperand(0).getReg();
  S.Readers.assign(Readers.begin(), Readers.end());
  const Register Copy = MRI.createVirtualRegister(MRI.getRegClass(S.OldReg));
  S.MI->getOperand(0).setReg(Copy);
  for (MachineOperand *Reader : Readers)
    Reader->setReg(Copy);
  MBB.insert(findSinkInsertPoint(Copy, MBB, S.To), S.MI);
  record(std::move(S));
}

void EvacuationMoves::raise(MachineInstr &MI, MachineBasicBlock &MBB,
                            MachineBasicBlock::iterator Where) {
  Step S(MI);
  S.To = {&MBB, Where == MBB.end() ? EndOfBlock : getPlace(*Where)};
  S.Rises = true;
  MBB.splice(Where, S.From, MI.getIterator());
  record(std::move(S));
}

bool EvacuationMoves::checkAntiLICM(const MachineBasicBlock &From, const MachineBasicBlock &To,
                                    bool MayBeSkipped) {
  const MachineLoop *Loop = Loops.getLoopFor(&To);
  if (!MayBeSkipped && (!Loop || Loop->contains(&From)))
    return true;
  LoopLoad &Load = LoopLoads[Loop];
  if (!Load.NumInstrs)
    for (const MachineBasicBlock &MBB : MF)
      if (!Loop || Loop->contains(&MBB))
        Load.NumInstrs += MBB.size();
  if (float(Load.NumMoved + 1) / Load.NumInstrs >= AntiLICMRatio)
    return false;
  ++Load.NumMoved;
  Notes.push_back({Loop, Log.size()});
  return true;
}

void EvacuationMoves::undo(unsigned NumKept) {
  for (; !Notes.empty() && Notes.back().second >= NumKept; Notes.pop_back())
    --LoopLoads[Notes.back().first].NumMoved;
  for (; Log.size() > NumKept; Log.pop_back()) {
    const Step &S = Log.back();
    if (!S.Rises)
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
    if (S.From && !S.Rises) // a debugger would show the value before it is there
      MRI.markUsesInDebugValueAsUndef(S.MI->getOperand(0).getReg());
  Log.clear();
}

} // namespace zgpu
