//===- PhysRegLiveness.cpp - Which physical registers are alive -----------===//

#include "Backend/Machine/PhysRegLiveness.h"
#include "Backend/Machine/InstrQueries.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/IR/Module.h"
#include <deque>

using namespace llvm;

namespace zgpu {

namespace {
/// The registers that share storage with each one, itself first.
class Overlaps {
public:
  explicit Overlaps(const MCRegisterInfo &RI) : Begin(ZGPU::NUM_TABLE_REGS + 1) {
    for (unsigned Reg = 0; Reg != ZGPU::NUM_TABLE_REGS; ++Reg) {
      Begin[Reg] = List.size();
      if (!Reg)
        continue;
      List.push_back(Reg);
      for (MCRegAliasIterator A(Reg, &RI, /*IncludeSelf=*/false); A.isValid(); ++A)
        List.push_back(*A);
    }
    Begin[ZGPU::NUM_TABLE_REGS] = List.size();
  }
  ArrayRef<MCPhysReg> operator[](unsigned Reg) const {
    return {&List[Begin[Reg]], &List[Begin[Reg + 1]]};
  }

private:
  std::vector<unsigned> Begin;
  std::vector<MCPhysReg> List;
};
} // namespace

static ArrayRef<MCPhysReg> getOverlaps(unsigned Reg, const MCRegisterInfo &RI) {
  static const Overlaps Table(RI);
  return Table[Reg];
}

PhysRegLiveness::PhysRegLiveness(MachineFunction &MF, bool Iterate, bool AlsoDead)
    : ZTM(static_cast<const ZGPUTargetMachine &>(MF.getTarget())), ZRI(*ZTM.getRegisterInfo()),
      SetsDead(!Iterate || AlsoDead) {
  for (MachineBasicBlock &MBB : MF)
    if (any_of(MBB, [](const MachineInstr &MI) { return MI.getOpcode() == ZGPU::END; }))
      ExitBlock = &MBB;
  if (!Iterate) {
    for (MachineBasicBlock &MBB : MF)
      updateBlock(MBB, false);
    return;
  }

  Blocks.resize(MF.getNumBlockIDs());
  std::deque<MachineBasicBlock *> Work;
  for (MachineBasicBlock &MBB : MF)
    MBB.clearLiveIns();
  for (MachineBasicBlock *MBB : post_order(&MF)) {
    Blocks[MBB->getNumber()].LiveIns.resize(ZGPU::NUM_TABLE_REGS);
    Work.push_back(MBB);
  }
  BitVector IsWaiting(MF.getNumBlockIDs(), true);
  while (!Work.empty()) {
    MachineBasicBlock *MBB = Work.front();
    Work.pop_front();
    IsWaiting.reset(MBB->getNumber());
    if (!updateBlock(*MBB, true))
      continue;
    for (MachineBasicBlock *Pred : MBB->predecessors())
      if (!Blocks[Pred->getNumber()].LiveIns.empty() && !IsWaiting.test(Pred->getNumber())) {
        IsWaiting.set(Pred->getNumber());
        Work.push_back(Pred);
      }
  }
  for (MachineBasicBlock &MBB : MF)
    MBB.sortUniqueLiveIns();
}

bool PhysRegLiveness::isTracked(unsigned Reg) const {
  return Reg && !ZGPU::isConstReg(Reg) && (Reg < ZGPU::HW_A0 || Reg > ZGPU::HW_WIID) &&
         !ZGPURegisterInfo::isNullRegister(Reg);
}

bool PhysRegLiveness::isAnyLive(unsigned Reg, const BitVector &Live) const {
  return any_of(getOverlaps(Reg, ZRI), [&](MCPhysReg Other) { return Live.test(Other); });
}

/// Does the instruction reach a register through a0?
static bool usesRelativeAddressing(const MachineInstr &MI, unsigned OpIdx) {
  return OpIdx + 1 < MI.getNumOperands() && MI.getOperand(OpIdx + 1).isReg() &&
         MI.getOperand(OpIdx + 1).getReg() == ZGPU::HW_A0;
}

void PhysRegLiveness::visitDefinition(MachineInstr &MI, unsigned OpIdx, BitVector &Live,
                                      bool SetDead) const {
  MachineOperand &MO = MI.getOperand(OpIdx);
  // A fetch writes the components in its mask only, and a write through a0 changes one register of
  // many.
  bool IsMasked = ZGPUInstrInfo::getLatencyInstrClass(MI) == ZGPU::ZIC_TEX && OpIdx < 4 &&
                  !(ZGPUInstrInfo::getInstrModifiers(MI) >> OpIdx & 1);
  if (IsMasked || usesRelativeAddressing(MI, OpIdx))
    return;
  unsigned Reg = MO.getReg(),
           Count = ZGPUInstrInfo::isSingleDefALU(MI) ? ZGPUInstrInfo::getDestRptVal(MI) : 0;
  if (SetDead) {
    bool IsRead = false;
    for (unsigned K = 0; K <= Count; ++K)
      IsRead |= isAnyLive(Reg + K, Live);
    MO.setIsDead(!IsRead);
  }
  for (unsigned K = 0; K <= Count; ++K)
    for (MCPhysReg Other : getOverlaps(Reg + K, ZRI))
      Live.reset(Other);
}

/// Does the source at an operand go on to the next register with each repetition?
static bool advancesWithRepeat(const MachineInstr &MI, unsigned OpIdx) {
  for (unsigned Source = 0; Source < 3; ++Source) {
    ZGPUTDOprnd Operand = ZGPUInstrInfo::getSrcOprnd(MI, Source);
    if (!Operand.isAbsent() && Operand.First <= OpIdx && OpIdx < Operand.End)
      return ZGPUInstrInfo::getSrcRptFlag(MI, Source);
  }
  return false;
}

void PhysRegLiveness::visitUse(MachineInstr &MI, unsigned OpIdx, BitVector &Live) const {
  MachineOperand &MO = MI.getOperand(OpIdx);
  unsigned Reg = MO.getReg(), Count = 0;
  if (ZGPUInstrInfo::isSingleDefALU(MI) && advancesWithRepeat(MI, OpIdx))
    Count = ZGPUInstrInfo::getDestRptVal(MI);
  if (usesRelativeAddressing(MI, OpIdx))
    if (unsigned Range = ZGPUInstrInfo::getInstrModifiers(MI) >> 37 & 0x7F)
      Count += Range - 1;

  bool IsKill = true;
  for (unsigned K = 0; K <= Count; ++K) {
    IsKill &= !isAnyLive(Reg + K, Live);
    Live.set(Reg + K);
    if (ZGPURegisterInfo::isFullPrecisionRegisterClass(ZRI.getPhysRegClass(Reg + K)))
      for (MCPhysReg Other : getOverlaps(Reg + K, ZRI))
        Live.set(Other);
  }
  MO.setIsKill(IsKill);
}

bool PhysRegLiveness::updateBlock(MachineBasicBlock &MBB, bool Iterate) {
  BitVector Live(ZGPU::NUM_TABLE_REGS);
  for (MachineBasicBlock *Succ : MBB.successors())
    for (const auto &LiveIn : Succ->liveins())
      Live.set(LiveIn.PhysReg);

  bool CHSHSeen = false;
  for (MachineInstr &MI : reverse(MBB)) {
    if (MI.isDebugInstr())
      continue;
    if (&MBB == ExitBlock) {
      CHSHSeen |= MI.getOpcode() == ZGPU::CHSH;
      if (MI.getOpcode() == ZGPU::END) {
        markSymbolRegsLive(*MBB.getParent()->getFunction().getParent(), Live, CHSHSeen);
        continue;
      }
    }
    for (bool VisitDefs : {true, false})
      for (unsigned I = 0; I < MI.getNumOperands(); ++I) {
        MachineOperand &MO = MI.getOperand(I);
        if (!MO.isReg() || MO.isDef() != VisitDefs)
          continue;
        assert((!MO.getReg() || Register::isPhysicalRegister(MO.getReg())) &&
               "Found a virtual register");
        if (!isTracked(MO.getReg())) {
          if (MO.isUse())
            MO.setIsKill(false);
        } else if (VisitDefs) {
          visitDefinition(MI, I, Live, SetsDead);
        } else if (!MO.isUndef()) {
          visitUse(MI, I, Live);
        }
      }
  }
  if (!Iterate)
    return false;

  BlockState &State = Blocks[MBB.getNumber()];
  Live.reset(State.LiveIns);
  if (Live.none())
    return !std::exchange(State.WasVisited, true);
  State.WasVisited = true;
  State.LiveIns |= Live;
  for (unsigned Reg : Live.set_bits())
    MBB.addLiveIn(Reg);
  return true;
}

/// The outputs of the shader are read after its end.
void PhysRegLiveness::markSymbolRegsLive(Module &M, BitVector &Live, bool CHSHSeen) const {
  M.getOrInsertNamedMetadata(ModuleName::SymbolsUnsigned);
  unsigned Type = getShaderLangElement0(&M);
  auto IsOutput = [&](unsigned Kind) {
    switch (Kind) {
    case 5:
    case 19:
    case 20:
      return true;
    case 3:
    case 9:
      return Type == ShaderType::Vertex || Type == ShaderType::Geometry ||
             (isShaderLangElement1Equal15(&M) && Type == ShaderType::TessellationEvaluation);
    case 4:
      return CHSHSeen && Type != ShaderType::Fragment;
    default:
      return false;
    }
  };
  for (const ZGPUSymbolRegInfo &Symbol : make_range(ZTM.symbolRegs_begin(), ZTM.symbolRegs_end()))
    if (IsOutput(Symbol.category) && Symbol.hwReg && Symbol.hwReg < ZGPU::NUM_TABLE_REGS)
      for (unsigned I = 0; I < Symbol.numComponents && Symbol.hwReg + I < ZGPU::NUM_TABLE_REGS; ++I)
        Live.set(Symbol.hwReg + I);
}

void recomputeLiveIns(MachineFunction &MF) {
  // A block is visited again as long as more is alive behind it, so its last flags are right.
  PhysRegLiveness(MF, /*Iterate=*/true, /*AlsoDead=*/true);
}

} // namespace zgpu
