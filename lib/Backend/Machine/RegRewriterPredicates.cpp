//===- RegRewriterPredicates.cpp - Moves and spills of predicates ---------===//
//
// Only branches can read a predicate. So a move of one takes a branch, and two small
// blocks in which its value is known:
//
//        branch p -> true
//   false: t = 0; jump join
//   true:  t = 1
//   join:  q = (t == 1)
//
// A spilled predicate is a bit of the temporary register that the pass has reserved,
// or a word on the stack when there is none.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/ZGPURegRewriter.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/FLOWInstrInfo.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

/// Conditions of branches and compares.
enum : unsigned { BranchIfTrue = 0, BranchIfFalse = 17, CompareEqual = 4 };
constexpr unsigned BitsOfTemp = 16;

namespace {

/// The opcodes for one of the temporary registers.
struct TempOps {
  Register Temp;
  bool IsFull;
  unsigned pick(unsigned Full, unsigned Half) const { return IsFull ? Full : Half; }
  unsigned orImm() const { return pick(ZGPU::ORri, ZGPU::HORri); }
  unsigned orReg() const { return pick(ZGPU::ORrr, ZGPU::HORrr); }
  unsigned andImm() const { return pick(ZGPU::ANDri, ZGPU::HANDri); }
  unsigned andReg() const { return pick(ZGPU::ANDrr, ZGPU::HANDrr); }
  unsigned compare() const { return pick(ZGPU::ICMP32ri, ZGPU::ICMP16ri); }
  unsigned move() const { return pick(ZGPU::IMOVri, ZGPU::HIMOVri); }
};

/// The blocks behind a branch on a predicate.
struct Diamond {
  MachineBasicBlock *False, *True, *Join;
};

/// Appends instructions to a block.
class BlockEnd {
public:
  BlockEnd(MachineBasicBlock &MBB, const TargetInstrInfo &TII, DebugLoc Loc)
      : MBB(MBB), TII(TII), Loc(Loc) {}
  MachineInstrBuilder add(unsigned Opcode) { return BuildMI(&MBB, Loc, TII.get(Opcode)); }
  MachineInstrBuilder add(unsigned Opcode, Register Dst) {
    return BuildMI(&MBB, Loc, TII.get(Opcode), Dst);
  }

private:
  MachineBasicBlock &MBB;
  const TargetInstrInfo &TII;
  DebugLoc Loc;
};

} // namespace

static MachineBasicBlock *insertBlockAfter(MachineBasicBlock &MBB) {
  MachineFunction &MF = *MBB.getParent();
  MachineBasicBlock *New = MF.CreateMachineBasicBlock(MBB.getBasicBlock());
  MF.insert(std::next(MBB.getIterator()), New);
  ++MF.getInfo<ZGPUMachineFunctionInfo>()->PredicateBlocks;
  return New;
}

/// Moves what follows MI to Rest, which takes over the block's successors, and deletes MI.
static void moveRest(MachineInstr &MI, MachineBasicBlock &Rest) {
  MachineBasicBlock &MBB = *MI.getParent();
  Rest.splice(Rest.end(), &MBB, std::next(MI.getIterator()), MBB.end());
  Rest.transferSuccessorsAndUpdatePHIs(&MBB);
  MI.eraseFromParent();
}

static Diamond splitByPredicate(MachineInstr &MI, Register Predicate, const TargetInstrInfo &TII) {
  MachineBasicBlock &MBB = *MI.getParent();
  DebugLoc Loc = MI.getDebugLoc();
  Diamond D;
  D.Join = insertBlockAfter(MBB);
  D.True = insertBlockAfter(MBB);
  D.False = insertBlockAfter(MBB);
  moveRest(MI, *D.Join);
  BuildMI(&MBB, Loc, TII.get(ZGPU::BRANCH)).addReg(Predicate).addMBB(D.True).addImm(BranchIfTrue);
  MBB.addSuccessor(D.False);
  MBB.addSuccessor(D.True);
  D.False->addSuccessor(D.Join);
  D.True->addSuccessor(D.Join);
  return D;
}

/// HW_TREG16 where it has a register anyway.
static TempOps chooseTemp(const CompileOptions &Opts, const MachineRegisterInfo &MRI) {
  bool IsHalf = !Opts.DisableReserveHalfRegister && !MRI.reg_nodbg_empty(ZGPU::HW_TREG16);
  return IsHalf ? TempOps{ZGPU::HW_TREG16, false} : TempOps{ZGPU::HW_TREG32, true};
}

ZGPURegRewriter::Outcome ZGPURegRewriter::lowerPredicateMove(MachineInstr &MI, Register Dst,
                                                             Register Src) {
  TempOps T = chooseTemp(*Opts, *MRI);
  DebugLoc Loc = MI.getDebugLoc();
  Diamond D = splitByPredicate(MI, Src, *TII);
  BlockEnd False(*D.False, *TII, Loc), True(*D.True, *TII, Loc);
  False.add(T.move(), T.Temp).addImm(0).addImm(0);
  False.add(ZGPU::JUMP).addMBB(D.Join).addImm(0);
  True.add(T.move(), T.Temp).addImm(1).addImm(0);
  BuildMI(*D.Join, D.Join->begin(), Loc, TII->get(T.compare()), Dst)
      .addReg(T.Temp)
      .addImm(1)
      .addImm(CompareEqual)
      .addImm(0);
  return Split;
}

/// Collects all sources in the bits of the temporary before any result is written.
ZGPURegRewriter::Outcome ZGPURegRewriter::lowerPredicateMultiMove(MachineInstr &MI) {
  constexpr unsigned MaxMoves = 4;
  SmallVector<std::pair<Register, Register>, MaxMoves> Moves; // result, source
  for (unsigned I = 0; I < MaxMoves; ++I) {
    Register DstReg = MI.getOperand(I).getReg(), SrcReg = MI.getOperand(MaxMoves + I).getReg();
    if (ZGPURegisterInfo::isNullRegister(DstReg) || ZGPURegisterInfo::isNullRegister(SrcReg))
      break;
    const ZGPURegisterInfo *ZRI = TRI;
    assert(ZRI->getMinimalPhysRegClass(SrcReg) == &ZGPU::PredRCRegClass);
    assert(ZRI->getMinimalPhysRegClass(DstReg) == &ZGPU::PredRCRegClass);
    Moves.push_back({DstReg, SrcReg});
  }
  auto GetMask = [](Register Predicate) {
    return 1 << (Predicate - ZGPU::PredRCRegClass.getRegister(0));
  };

  TempOps T = chooseTemp(*Opts, *MRI);
  DebugLoc Loc = MI.getDebugLoc();
  MachineBasicBlock *Current = MI.getParent(), *Rest = insertBlockAfter(*Current);
  moveRest(MI, *Rest);
  BlockEnd(*Current, *TII, Loc).add(T.move(), T.Temp).addImm(0).addImm(Mod::ComponentX);
  SmallSet<Register, MaxMoves> Collected;
  for (auto [Dst, Src] : Moves) {
    if (!Collected.insert(Src).second)
      continue;
    MachineBasicBlock *Continue = insertBlockAfter(*Current), *Set = insertBlockAfter(*Current);
    BlockEnd(*Current, *TII, Loc)
        .add(ZGPU::BRANCH)
        .addReg(Src)
        .addMBB(Continue)
        .addImm(BranchIfFalse);
    BlockEnd(*Set, *TII, Loc)
        .add(T.orImm(), T.Temp)
        .addReg(T.Temp)
        .addImm(GetMask(Src))
        .addImm(Mod::ComponentX);
    Current->addSuccessor(Set);
    Current->addSuccessor(Continue);
    Set->addSuccessor(Continue);
    Current = Continue;
  }
  for (auto [Dst, Src] : Moves)
    BlockEnd(*Current, *TII, Loc)
        .add(T.andImm(), Dst)
        .addReg(T.Temp)
        .addImm(GetMask(Src))
        .addImm(Mod::ComponentX);
  Current->addSuccessor(Rest);
  return Split;
}

//===----------------------------------------------------------------------===//
// Spills
//===----------------------------------------------------------------------===//

/// The value of a predicate in a block that a branch on it has led to, when that is certain.
static std::optional<bool> getKnownValue(const MachineInstr &Spill, Register Predicate,
                                         const ZGPUInstrInfo &TII) {
  constexpr unsigned FarAway = 10;
  const MachineBasicBlock &MBB = *Spill.getParent();
  if (MBB.pred_size() != 1 || MBB.size() > FarAway)
    return std::nullopt;
  for (const MachineInstr &Before :
       make_range(MBB.begin(), MachineBasicBlock::const_iterator(Spill)))
    if (Before.modifiesRegister(Predicate) || Before.getOpcode() == ZGPU::PREDSPILLSTORE)
      return std::nullopt;
  // The branch must be the only one, and on this predicate.
  MachineBasicBlock &From = **MBB.pred_begin();
  auto Branch = From.getFirstTerminator();
  if (Branch == From.end() || !FLOWInstrInfo::isConditionalBranch(*Branch) ||
      !Branch->getOperand(0).isReg() || Branch->getOperand(0).getReg() != Predicate ||
      From.succ_size() != 2)
    return std::nullopt;
  const bool IsTarget = FLOWInstrInfo::getBranchTargetMBB(*Branch) == &MBB;
  switch (Branch->getOpcode()) {
  case ZGPU::BRANCH:
    break;
  case ZGPU::BRAA: // with another one: both are true where it leads to
    if (!IsTarget)
      return std::nullopt;
    break;
  case ZGPU::BRAO: // neither is true behind it
    if (IsTarget)
      return std::nullopt;
    break;
  default:
    return std::nullopt;
  }
  const bool IsInverted = ZGPUInstrInfo::getSrcModifier(*Branch, 0) & Negate;
  return IsTarget != IsInverted;
}

ZGPURegRewriter::Outcome ZGPURegRewriter::lowerPredicateSpill(MachineInstr &MI) {
  bool IsLoad = MI.getOpcode() == ZGPU::PREDSPILLLOAD;
  Register Predicate = MI.getOperand(IsLoad ? 0 : 2).getReg();
  const MachineOperand Base = MI.getOperand(IsLoad ? 1 : 0), Offset = MI.getOperand(IsLoad ? 2 : 1);
  DebugLoc Loc = MI.getDebugLoc();

  std::optional<unsigned> Bit;
  if (ReservedTemp && Base.isFI()) {
    auto Slot = PredSpillSlotMap.find(Base.getIndex());
    if (Slot != PredSpillSlotMap.end())
      Bit = Slot->second;
    else if (PredSpillSlotMap.size() < BitsOfTemp)
      Bit = PredSpillSlotMap[Base.getIndex()] = PredSpillSlotMap.size();
  }

  if (!Bit) {
    const bool IsFull = TempIsFull || !NeedsHalfTemp;
    TempOps T{IsFull ? ZGPU::HW_TREG32 : ZGPU::HW_TREG16, IsFull};
    constexpr uint64_t Modifiers = Mod::SpillReload | Mod::ComponentX;
    if (IsLoad) {
      build(MI, T.pick(ZGPU::FLOADp, ZGPU::HFLOADp), T.Temp)
          .add(Base)
          .add(Offset)
          .addImm(1)
          .addImm(Modifiers);
      build(MI, T.andImm(), T.Temp).addReg(T.Temp).addImm(1).addImm(0);
      build(MI, T.compare(), Predicate).addReg(T.Temp).addImm(1).addImm(CompareEqual).addImm(0);
      return Erase;
    }
    Diamond D = splitByPredicate(MI, Predicate, *TII);
    for (MachineBasicBlock *MBB : {D.False, D.True}) {
      BlockEnd End(*MBB, *TII, Loc);
      End.add(T.move(), T.Temp).addImm(MBB == D.True).addImm(0);
      End.add(T.pick(ZGPU::FSTOREp, ZGPU::HFSTOREp))
          .add(Base)
          .add(Offset)
          .addReg(T.Temp)
          .addReg(ZGPU::HW_NULL0)
          .addReg(ZGPU::HW_NULL1)
          .addReg(ZGPU::HW_NULL2)
          .addImm(1)
          .addImm(Modifiers);
    }
    BlockEnd(*D.False, *TII, Loc).add(ZGPU::JUMP).addMBB(D.Join).addImm(0);
    return Split;
  }

  TempUsed = true;
  TempOps T{ReservedTemp, TempIsFull};
  if (IsLoad) {
    build(MI, T.pick(ZGPU::GETBITri, ZGPU::HGETBITri), Predicate)
        .addReg(ReservedTemp)
        .addImm(*Bit)
        .addImm(0);
    return Erase;
  }

  // Sets or clears the bit at a place in a block.
  auto WriteBit = [&](MachineBasicBlock &MBB, MachineBasicBlock::iterator At, bool Value) {
    int Mask = Value ? 1 << *Bit : ~(1 << *Bit);
    bool FitsImmediate = Mask >= -512 && Mask <= 511;
    Register Large = TempIsFull ? ZGPU::HW_TREG32 : ZGPU::HW_TREG16;
    if (!FitsImmediate)
      BuildMI(MBB, At, Loc, TII->get(T.move()), Large).addImm(Mask).addImm(0);
    unsigned Opcode =
        FitsImmediate ? (Value ? T.orImm() : T.andImm()) : (Value ? T.orReg() : T.andReg());
    MachineInstrBuilder Write =
        BuildMI(MBB, At, Loc, TII->get(Opcode), ReservedTemp).addReg(ReservedTemp);
    if (FitsImmediate)
      Write.addImm(Mask);
    else
      Write.addReg(Large);
    Write.addImm(0);
  };
  if (std::optional<bool> Known = getKnownValue(MI, Predicate, *TII)) {
    WriteBit(*MI.getParent(), MI, *Known);
    return Erase;
  }
  Diamond D = splitByPredicate(MI, Predicate, *TII);
  WriteBit(*D.False, D.False->end(), false);
  BlockEnd(*D.False, *TII, Loc).add(ZGPU::JUMP).addMBB(D.Join).addImm(0);
  WriteBit(*D.True, D.True->end(), true);
  return Split;
}

} // namespace zgpu
