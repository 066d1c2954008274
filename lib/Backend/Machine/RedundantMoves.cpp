//===- RedundantMoves.cpp - Clean-ups of allocated code, block by block ---===//
//
// The allocator often leaves a move behind that brings nothing new:
//
//   r1 = r2                       r1 = r2
//   ...  (neither is written)  =>  ...
//   r1 = r2
//
// And it strews accesses to private memory over a block that could become one access
// if they stood together.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/ZGPURegRewriter.h"
#include "Backend/Target/Description/LDSTInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Redundant moves
//===----------------------------------------------------------------------===//

namespace {

/// What a register holds, as far as the block tells.
struct HeldValue {
  enum Kinds { Immediate, Copy, Unknown } Kind = Unknown;
  unsigned Version = 0; ///< writes of the register so far
  const MachineOperand *Value = nullptr;
  Register Source; ///< of a copy, with the version that it had then
  unsigned SourceVersion = 0;
  MachineBasicBlock *Since = nullptr; ///< where it was written

  bool holdsSameAs(const HeldValue &Other) const {
    if (Kind != Other.Kind || Kind == Unknown)
      return false;
    return Kind == Copy ? Source == Other.Source && SourceVersion == Other.SourceVersion
                        : Value->isIdenticalTo(*Other.Value);
  }
};

/// Moves whose result may be there already.
static bool isMoveOfValue(const MachineInstr &MI) {
  switch (MI.getOpcode()) {
  case TargetOpcode::COPY:
  case ZGPU::FMOVri:
  case ZGPU::FMOVrr:
  case ZGPU::HFMOVri:
  case ZGPU::HFMOVrr:
  case ZGPU::HIMOVri:
  case ZGPU::HIMOVrr:
  case ZGPU::IMOVA1r:
  case ZGPU::IMOVri:
  case ZGPU::IMOVrr:
    return true;
  default:
    return false;
  }
}

/// A move is redundant when an earlier one has written the same register, or has moved the value
/// the other way. Many functions have no two such moves.
static bool hasRepeatedMoves(const MachineFunction &MF) {
  SmallDenseMap<unsigned, unsigned, 32> Sources; // by result; 0 for a number
  for (const MachineBasicBlock &MBB : MF)
    for (const MachineInstr &MI : MBB) {
      if (!isMoveOfValue(MI))
        continue;
      const unsigned Source = MI.getOperand(1).isReg() ? unsigned(MI.getOperand(1).getReg()) : 0;
      for (const MachineOperand &MO : MI.operands())
        if (MO.isReg() && MO.isDef() && MO.getReg() &&
            (!Sources.insert({MO.getReg(), Source}).second ||
             (Source && Sources.lookup(Source) == MO.getReg())))
          return true;
    }
  return false;
}

/// Registers that such moves read or write, and all that overlap them.
class MovedRegs {
public:
  explicit MovedRegs(const MachineFunction &MF) {
    const TargetRegisterInfo &TRI = *MF.getSubtarget().getRegisterInfo();
    Regs.resize(TRI.getNumRegs());
    for (const MachineBasicBlock &MBB : MF)
      for (const MachineInstr &MI : MBB)
        if (isMoveOfValue(MI))
          for (const MachineOperand &MO : MI.operands())
            if (MO.isReg() && MO.getReg() && !ZGPU::isConstReg(MO.getReg()))
              for (MCRegAliasIterator R(MO.getReg(), &TRI, /*IncludeSelf=*/true); R.isValid(); ++R)
                Regs.set(*R);
  }
  bool contains(Register Reg) const { return ZGPU::isConstReg(Reg) || Regs.test(Reg); }

private:
  BitVector Regs;
};

class BlockWalk {
public:
  BlockWalk(const TargetRegisterInfo &TRI, const MovedRegs &MovedOnes)
      : TRI(&TRI), MovedOnes(&MovedOnes) {}

  /// Goes on to a block that only this one leads to. In between, other fibers may write what all of
  /// them share.
  void leaveBlock() {
    for (auto &[Reg, Value] : Held)
      if (!ZGPURegisterInfo::isGeneralPurposeRegisterClass(
              ZGPURegisterInfo::getPhysRegClass(Reg)) &&
          !ZGPU::isConstReg(Reg)) {
        const unsigned Version = Value.Version + 1;
        Value = HeldValue();
        Value.Version = Version;
      }
  }

  /// Returns whether a move was removed.
  bool run(MachineBasicBlock &MBB) {
    Block = &MBB;
    bool Changed = false;
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      if (ZGPUInstrInfo::isMoveToAddrReg(MI) || ZGPUInstrInfo::isMovRelativeDst(MI)) {
        Held.clear(); // any register may be written through the address register
        continue;
      }
      if (!isRedundant(MI))
        continue;
      if (!MI.getOperand(0).isDead())
        liveOn(MI.getOperand(0).getReg());
      MI.eraseFromParent();
      Changed = true;
    }
    return Changed;
  }

private:
  HeldValue getMovedValue(const MachineInstr &MI) {
    HeldValue Moved;
    if (!isMoveOfValue(MI))
      return Moved;
    if (const MachineOperand &Source = MI.getOperand(1); Source.isReg()) {
      Moved.Kind = HeldValue::Copy;
      Moved.Source = Source.getReg();
      Moved.SourceVersion = Held[Moved.Source].Version;
    } else {
      Moved.Kind = HeldValue::Immediate;
      Moved.Value = &Source;
    }
    if (Moved.Kind == HeldValue::Copy && ZGPU::HWRCRegClass.contains(Moved.Source))
      return HeldValue(); // the hardware changes it by itself
    // Modifiers change the value on its way.
    constexpr uint64_t Plain = Mod::Components.mask() | Mod::Uniformity.mask();
    if (Moved.Kind != HeldValue::Unknown && !MI.isCopy() &&
        ZGPUInstrInfo::getInstrModifiers(MI) & ~Plain)
      Moved = HeldValue();
    return Moved;
  }

  /// Reg is needed behind what killed it, or a part of it.
  void liveOn(Register Reg) {
    for (MCRegAliasIterator Other(Reg, TRI, /*IncludeSelf=*/true); Other.isValid(); ++Other)
      if (auto Kill = LastKill.find(*Other); Kill != LastKill.end())
        Kill->second->setIsKill(false);
  }

  /// Reg has its value in all blocks from First to this one.
  void keepSince(const MachineBasicBlock *First, Register Reg) {
    const bool IsFull =
        ZGPURegisterInfo::isFullPrecisionRegisterClass(ZGPURegisterInfo::getPhysRegClass(Reg));
    for (MachineBasicBlock *MBB = Block; MBB != First; MBB = MBB->getPrevNode()) {
      if (MBB->isLiveIn(Reg))
        continue;
      MBB->addLiveIn(Reg);
      for (MCRegAliasIterator Part(Reg, TRI, /*IncludeSelf=*/false); IsFull && Part.isValid();
           ++Part)
        MBB->addLiveIn(*Part);
      MBB->sortUniqueLiveIns();
    }
  }

  /// Has the source of a move got its value from Reg, which still has it?
  bool isMovedBack(const HeldValue &Moved, Register Reg) {
    if (Moved.Kind != HeldValue::Copy || isClobbered(Moved.Source) || isClobbered(Reg) ||
        ZGPURegisterInfo::getPhysRegClass(Moved.Source) != ZGPURegisterInfo::getPhysRegClass(Reg))
      return false; // another precision isn't the same value
    const HeldValue Source = Held.lookup(Moved.Source);
    return Source.Kind == HeldValue::Copy && Source.Source == Reg &&
           Source.SourceVersion == Held.lookup(Reg).Version;
  }

  /// Follows the operands of MI. Returns true when its result is there already.
  bool isRedundant(MachineInstr &MI) {
    const HeldValue Moved = getMovedValue(MI);
    for (MachineOperand &MO : MI.operands()) {
      if (MO.isRegMask()) {
        Clobbered.resize(TRI->getNumRegs());
        Clobbered.setBitsNotInMask(MO.getRegMask());
      } else if (!MO.isReg() || !MO.getReg() || !MovedOnes->contains(MO.getReg())) {
        continue;
      } else if (MO.isDef()) {
        Register Reg = MO.getReg();
        auto Old = Held.find(Reg);
        if (!MO.isDead() && Old != Held.end() &&
            (Old->second.holdsSameAs(Moved) || isMovedBack(Moved, Reg))) {
          if (!isClobbered(Reg)) {
            keepSince(Old->second.holdsSameAs(Moved) ? Old->second.Since
                                                     : Held.lookup(Moved.Source).Since,
                      Reg);
            return true;
          }
          Clobbered.reset(Reg);
        }
        recordRegValue(Reg, MO.isDead() ? HeldValue() : Moved);
      } else if (MO.isKill()) {
        LastKill[MO.getReg()] = &MO;
      }
    }
    return false;
  }

  void replaceValue(unsigned Reg, HeldValue New) {
    const auto [Old, IsNew] = Held.try_emplace(Reg);
    New.Version = IsNew ? 0 : Old->second.Version + 1;
    New.Since = Block;
    Old->second = New;
  }

  void recordRegValue(Register Reg, const HeldValue &New) {
    replaceValue(Reg, New);
    for (MCRegAliasIterator Other(Reg, TRI, /*IncludeSelf=*/false); Other.isValid(); ++Other)
      replaceValue(*Other, HeldValue());
  }

  bool isClobbered(unsigned Reg) const { return !Clobbered.empty() && Clobbered.test(Reg); }

  const TargetRegisterInfo *TRI;
  const MovedRegs *MovedOnes; ///< the others hold nothing that a move could
  DenseMap<unsigned, HeldValue> Held;
  BitVector Clobbered; ///< by calls; empty before the first one
  DenseMap<unsigned, MachineOperand *> LastKill;
  MachineBasicBlock *Block = nullptr;
};

} // namespace

void removeRedundantMoves(MachineFunction &MF) {
  if (!hasRepeatedMoves(MF))
    return;
  const MovedRegs MovedOnes(MF);
  const BlockWalk Nothing(*MF.getSubtarget().getRegisterInfo(), MovedOnes);
  BlockWalk Walk = Nothing;
  for (MachineBasicBlock &MBB : MF) {
    const bool GoesOn = MBB.pred_size() == 1 && *MBB.pred_begin() == MBB.getPrevNode();
    std::optional<BlockWalk> Start;
    if (GoesOn) {
      Walk.leaveBlock();
      Start = Walk;
    } else {
      Walk = Nothing;
    }
    // A move less can make another one redundant.
    while (Walk.run(MBB))
      Walk = Start ? *Start : Nothing;
  }
}

//===----------------------------------------------------------------------===//
// Accesses to private memory
//===----------------------------------------------------------------------===//

namespace {

/// A load or store of a stack slot.
struct PrivateAccess {
  Register FirstData;
  unsigned NumData = 0;

  explicit PrivateAccess(const MachineInstr &MI) {
    unsigned Opcode = MI.getOpcode();
    bool IsLoad = Opcode == ZGPU::FLOADp || Opcode == ZGPU::ILOADp;
    bool IsStore = Opcode == ZGPU::FSTOREp || Opcode == ZGPU::ISTOREp;
    if ((!IsLoad && !IsStore) || !MI.getOperand(IsLoad ? 1 : 0).isFI())
      return;
    FirstData = MI.getOperand(IsLoad ? 0 : 2).getReg();
    // Instructions that aren't rewritten yet may need the temporary registers, too.
    if (FirstData != ZGPU::HW_TREG32 && FirstData != ZGPU::HW_TREG16)
      NumData = LDSTInstrInfo::getNumComponents(MI);
  }

  explicit operator bool() const { return NumData; }
  bool touchesData(const MachineInstr &MI) const {
    return any_of(MI.operands(), [&](const MachineOperand &MO) {
      return MO.isReg() && MO.getReg() >= FirstData && MO.getReg() < FirstData + NumData;
    });
  }
};

} // namespace

/// The next access of the same kind that MI can move to; null when something stands between.
static MachineInstr *findPartner(MachineInstr &MI, const PrivateAccess &Access, bool Forward) {
  auto Step = [&](MachineInstr *I) { return Forward ? I->getNextNode() : I->getPrevNode(); };
  for (MachineInstr *I = Step(&MI); I; I = Step(I)) {
    if (I->getOpcode() == MI.getOpcode())
      return I;
    if (Access.touchesData(*I) || I->modifiesRegister(ZGPU::HW_SP) || I->isCall() ||
        I->isTerminator() || ZGPUInstrInfo::mayAccessPrivateMemory(*I) ||
        ZGPUInstrInfo::isRelativeAddressing(*I)) // may reach any register
      return nullptr;
  }
  return nullptr;
}

void clusterPrivateAccesses(MachineFunction &MF) {
  for (MachineBasicBlock &MBB : MF) {
    SmallPtrSet<MachineInstr *, 16> Moved;
    for (bool Forward : {true, false}) {
      SmallVector<MachineInstr *, 16> Candidates;
      for (MachineInstr &MI : MBB)
        if (PrivateAccess(MI))
          Candidates.push_back(&MI);
      if (!Forward)
        std::reverse(Candidates.begin(), Candidates.end());
      for (MachineInstr *MI : Candidates) {
        if (Moved.count(MI))
          continue;
        MachineInstr *Partner = findPartner(*MI, PrivateAccess(*MI), Forward);
        if (!Partner || Partner == (Forward ? MI->getNextNode() : MI->getPrevNode()))
          continue;
        auto Place = Forward ? Partner->getIterator() : std::next(Partner->getIterator());
        MBB.splice(Place, &MBB, MI->getIterator());
        Moved.insert(MI);
      }
    }
  }
}

} // namespace zgpu
