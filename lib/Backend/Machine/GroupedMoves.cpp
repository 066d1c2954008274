//===- GroupedMoves.cpp - Two or four moves in one word -------------------===//
//
// Moves of general registers that follow one another become one that reads all sources first:
//
//   r4 = r8     r5 = r2          r4, r5, r6, r7 = gather r8, r2, r1, r3
//   r6 = r1     r7 = r3     =>
//
//   r4 = r8     r9 = r9     =>   r4, r9, r5, r1 = scatter r8, r9, r10, r11
//   r5 = r10    r1 = r11
//
//   r4 = r8     r1 = r3     =>   r4, r1 = swizzle r8, r3
//
// They take as long as before, so they are left alone where one would wait for another's source.
// What is left of neighbours may still become a repeat.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/PreEmitSteps.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/TargetSubtargetInfo.h"

using namespace llvm;

namespace zgpu {

using RegClass = TargetRegisterClass;

namespace {

struct Move {
  Register Result, Source;
  MachineInstr *MI;
};

/// Four moves of one kind as one instruction.
struct MoveGroup {
  unsigned Move, Gather, Scatter;
};

} // namespace

static constexpr MoveGroup Groups[] = {{ZGPU::FMOVrr, ZGPU::FGATrr, ZGPU::FSCTrr},
                                       {ZGPU::HFMOVrr, ZGPU::HFGATrr, ZGPU::HFSCTrr},
                                       {ZGPU::HIMOVrr, ZGPU::HIGATrr, ZGPU::HISCTrr},
                                       {ZGPU::IMOVrr, ZGPU::IGATrr, ZGPU::ISCTrr}};
static constexpr unsigned GroupSize = 4;

/// Does MI only hand its source over, with nothing but perhaps a saturation?
static bool isPlain(const MachineInstr &MI) {
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
  return (Mods == 0 || Mods == Mod::ComponentX || Mods == (Mod::ComponentX | Mod::Saturate)) &&
         MI.getNumOperands() == MI.getNumExplicitOperands() && MI.getOperand(1).isReg();
}

static bool saturates(const MachineInstr &MI) {
  return ZGPUInstrInfo::getInstrModifiers(MI) & Mod::Saturate;
}

static const RegClass *getClass(Register Reg) { return ZGPURegisterInfo::getPhysRegClass(Reg); }

static void addResults(MachineInstrBuilder &New, ArrayRef<Move> Moves) {
  for (const Move &M : Moves)
    New.addReg(M.Result, RegState::Define | getDeadRegState(M.MI->getOperand(0).isDead()));
}

/// Between instructions of the ALUs, in cycles.
static constexpr unsigned LongestDelay = 6;

/// Would a move read its source too early if it came Distance instructions behind the end of MBB,
/// or behind Last? The blocks before this one count, too.
static bool readsTooEarly(const MachineBasicBlock &MBB, const MachineInstr *Last, unsigned Distance,
                          const Move &M, const TargetRegisterInfo &TRI) {
  for (const MachineInstr *MI = Last; MI; MI = MI->getPrevNode(), ++Distance) {
    if (Distance > LongestDelay)
      return false;
    if (MI->modifiesRegister(M.Source, &TRI))
      return Distance < ZGPUInstrInfo::getOperandLatency(MI, M.MI, M.Source);
  }
  return Distance <= LongestDelay && any_of(MBB.predecessors(), [&](MachineBasicBlock *Before) {
           return !Before->empty() && readsTooEarly(*Before, &Before->back(), Distance + 1, M, TRI);
         });
}

/// The first of the moves has always read its source here, but would others have to wait for
/// theirs? Or would somebody behind them wait for a result that comes later now?
static bool wouldWait(ArrayRef<Move> Moves, MachineInstr &First, MachineInstr &Last,
                      const TargetRegisterInfo &TRI) {
  for (const Move &M : Moves) {
    if (M.MI != &First && readsTooEarly(*First.getParent(), First.getPrevNode(), 1, M, TRI))
      return true;
    unsigned Distance = 1;
    for (MachineInstr *MI = Last.getNextNode(); MI && M.MI != &Last && Distance <= LongestDelay;
         MI = MI->getNextNode(), ++Distance)
      if (MI->readsRegister(M.Result, &TRI) &&
          Distance < ZGPUInstrInfo::getOperandLatency(M.MI, MI, M.Result))
        return true;
  }
  return false;
}

/// These become a repeat later, which reads and writes one register after the other.
static bool isRow(ArrayRef<Move> Moves) {
  const Move &First = Moves.front();
  const unsigned Step = Moves[1].Source != First.Source;
  for (unsigned I = 0; I != Moves.size(); ++I)
    if (Moves[I].Result != First.Result + I || Moves[I].Source != First.Source + I * Step)
      return false;
  return true;
}

//===----------------------------------------------------------------------===//
// Four moves
//===----------------------------------------------------------------------===//

/// Are these four registers in a row? Sorts the moves by them then.
static bool sortRow(MutableArrayRef<Move> Moves, Register Move::*Place) {
  auto IsBefore = [Place](const Move &A, const Move &B) { return A.*Place < B.*Place; };
  const Register First = std::min_element(Moves.begin(), Moves.end(), IsBefore)->*Place;
  unsigned Seen = 0;
  for (const Move &M : Moves)
    if (const unsigned Distance = M.*Place - First; Distance < GroupSize)
      Seen |= 1 << Distance;
  if (Seen != (1 << GroupSize) - 1)
    return false;
  llvm::sort(Moves, IsBefore);
  return true;
}

/// Puts one instruction in the place of four moves in a row, if there is one.
static bool groupMoves(ArrayRef<Move> Old, const MoveGroup &Group, const TargetInstrInfo &TII,
                       const TargetRegisterInfo &TRI) {
  if (isRow(Old))
    return false;
  SmallVector<Move, GroupSize> Moves(Old.begin(), Old.end());
  MachineInstr &First = *Moves[0].MI;
  const RegClass *RC = getClass(Moves[0].Result);
  const bool IsUniform = ZGPURegisterInfo::isUGPRRegisterClass(RC);
  if (!IsUniform && !ZGPURegisterInfo::isGeneralPurposeRegisterClass(RC))
    return false;
  for (unsigned I = 0; I != GroupSize; ++I) {
    if (getClass(Moves[I].Result) != RC || getClass(Moves[I].Source) != RC ||
        saturates(*Moves[I].MI) != saturates(First))
      return false;
    // All sources are read first, so a result of these moves is still where it came from.
    for (const Move &Earlier : ArrayRef<Move>(Moves).take_front(I))
      if (Earlier.Result == Old[I].Source)
        Moves[I].Source = Earlier.Source;
  }
  unsigned Opcode = Group.Gather;
  if (!sortRow(Moves, &Move::Result)) {
    for (unsigned I = 0; I != GroupSize; ++I)
      for (unsigned J = 0; J != I; ++J)
        if (Moves[I].Result == Moves[J].Result)
          return false;
    if (!sortRow(Moves, &Move::Source))
      return false;
    Opcode = Group.Scatter;
  }
  if (IsUniform && any_of(Moves, [&](const Move &M) {
        return any_of(Moves, [&](const Move &Other) { return Other.Source == M.Result; });
      }))
    return false;

  if (wouldWait(Moves, First, *Old.back().MI, TRI))
    return false;

  auto New = BuildMI(*First.getParent(), First, First.getDebugLoc(), TII.get(Opcode));
  addResults(New, Moves);
  for (const Move &M : Moves)
    New.addReg(M.Source);
  New.addImm(Group.Move).addImm(ZGPUInstrInfo::getInstrModifiers(First));
  for (const Move &M : Moves)
    M.MI->eraseFromParent();
  return true;
}

bool groupMoves(MachineFunction &MF) {
  const TargetInstrInfo &TII = *MF.getSubtarget().getInstrInfo();
  const TargetRegisterInfo &TRI = *MF.getSubtarget().getRegisterInfo();
  bool Changed = false;
  for (MachineBasicBlock &MBB : MF) {
    SmallVector<Move, GroupSize + 1> Window;
    const MoveGroup *Group = nullptr;
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      auto Found = find_if(Groups, [&](const MoveGroup &G) { return G.Move == MI.getOpcode(); });
      if (Found != Group) {
        Window.clear();
        Group = Found;
      }
      if (Found == std::end(Groups) || !isPlain(MI)) {
        Window.clear();
        continue;
      }
      const Move New = {MI.getOperand(0).getReg(), MI.getOperand(1).getReg(), &MI};
      // Of two moves into one register, only the later one can be in a group.
      auto Same = find_if(Window, [&](const Move &M) { return M.Result == New.Result; });
      if (Same != Window.end())
        Window.erase(Window.begin(), std::next(Same));
      if (Window.size() == GroupSize)
        Window.erase(Window.begin());
      Window.push_back(New);
      if (Window.size() == GroupSize && groupMoves(Window, *Group, TII, TRI)) {
        Window.clear();
        Changed = true;
      }
    }
  }
  return Changed;
}

//===----------------------------------------------------------------------===//
// Two moves
//===----------------------------------------------------------------------===//

/// Can these two moves, or conversions, read before either of them writes?
static bool isPair(const Move &A, const Move &B, const TargetRegisterInfo &TRI) {
  const uint64_t Different =
      ZGPUInstrInfo::getInstrModifiers(*A.MI) ^ ZGPUInstrInfo::getInstrModifiers(*B.MI);
  return A.MI->getOpcode() == B.MI->getOpcode() && !(Different & ~Mod::ComponentX) &&
         !TRI.regsOverlap(A.Result, B.Result);
}

static void joinPair(const Move &A, const Move &B, unsigned Opcode, const TargetInstrInfo &TII) {
  auto New = BuildMI(*B.MI->getParent(), *B.MI, B.MI->getDebugLoc(), TII.get(Opcode));
  addResults(New, {A, B});
  New.addReg(A.Source).addReg(B.Source).addImm(B.MI->getOpcode());
  for (unsigned I = 2; I != A.MI->getNumOperands(); ++I) // the types of a conversion, modifiers
    New.add(A.MI->getOperand(I));
  A.MI->eraseFromParent();
  B.MI->eraseFromParent();
}

bool swizzleMoves(MachineFunction &MF) {
  const TargetInstrInfo &TII = *MF.getSubtarget().getInstrInfo();
  const TargetRegisterInfo &TRI = *MF.getSubtarget().getRegisterInfo();
  bool Changed = false;
  for (MachineBasicBlock &MBB : MF) {
    Optional<Move> Previous;
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      const bool IsConversion = MI.getOpcode() == ZGPU::CVTr;
      if ((!IsConversion && MI.getOpcode() != ZGPU::IMOVrr && MI.getOpcode() != ZGPU::FMOVrr) ||
          !isPlain(MI)) {
        Previous.reset();
        continue;
      }
      Move New = {MI.getOperand(0).getReg(), MI.getOperand(1).getReg(), &MI};
      const RegClass *ResultClass = getClass(New.Result), *SourceClass = getClass(New.Source);
      if (!ZGPURegisterInfo::isGeneralPurposeRegisterClass(ResultClass) ||
          !ZGPURegisterInfo::isGeneralPurposeRegisterClass(SourceClass) ||
          (!IsConversion && ResultClass != SourceClass)) {
        Previous.reset();
        continue;
      }
      const bool ReadsResult = Previous && TRI.regsOverlap(Previous->Result, New.Source);
      if (!Previous || !isPair(*Previous, New, TRI) ||
          (IsConversion &&
           (ReadsResult || !MI.getOperand(2).isIdenticalTo(Previous->MI->getOperand(2)))) ||
          (ReadsResult && Previous->Result != New.Source)) {
        Previous = New;
        continue;
      }
      Move Source = New;
      if (ReadsResult)
        Source.Source = Previous->Source;
      if (isRow({*Previous, New}) || wouldWait({*Previous, Source}, *Previous->MI, MI, TRI)) {
        Previous = New;
        continue;
      }
      New = Source;
      joinPair(*Previous, New, IsConversion ? ZGPU::CSWZrr : ZGPU::ISWZrr, TII);
      Previous.reset();
      Changed = true;
    }
  }
  return Changed;
}

} // namespace zgpu
