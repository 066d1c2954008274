//===- ZGPUMachineSink.cpp - Where a value is needed ----------------------===//
//
// A value that only one side of a branch reads is computed there: the other side
// saves the time, and a register is taken for less long. Where only the PHIs of a
// block with several ways in read it, the value gets a block of its own on the way.
//
// The condition of a kill goes the other way. Fibers that end early cost nothing
// more, so the kill and what it depends on move up to the block with its inputs:
//
//   a:  x = ...                         a:  x = ...; t = sample x; kill t < 0
//   ...                           =>    ...
//   z:  t = sample x; kill t < 0        z:
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Machine/KillFlags.h"
#include "Backend/Machine/Passes.h"
#include "Backend/Target/Description/TEXInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/BitVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/Statistic.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachinePostDominators.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

#define DEBUG_TYPE "machine-sink"

using namespace llvm;

namespace zgpu {

STATISTIC(NumSunk, "Number of machine instructions sunk");
STATISTIC(NumSplit, "Number of critical edges split");
STATISTIC(NumCoalesces, "Number of copies coalesced");

namespace {

/// The kill of a block with what it depends on there.
struct KillChain {
  MachineBasicBlock *KillMBB = nullptr;
  MachineBasicBlock *SinkTargetMBB = nullptr; ///< the block with all inputs
  SetVector<MachineInstr *> KillChainToSink;
  SmallPtrSet<const MachineInstr *, 8> Inputs;
  SmallSet<Register, 8> TextureRegs;
};

class ZGPUMachineSink : public MachineFunctionPass {
public:
  static char ID;
  ZGPUMachineSink() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Machine code sinking"; }

  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<MachineDominatorTree>();
    AU.addRequired<MachineLoopInfo>();
    AU.addPreserved<MachineDominatorTree>();
    AU.addPreserved<MachineLoopInfo>();
    MachineFunctionPass::getAnalysisUsage(AU);
  }

  bool runOnMachineFunction(MachineFunction &MF) override;

private:
  void revisit(const MachineBasicBlock &MBB) { ToVisit.set(MBB.getNumber()); }
  void revisitSources(const MachineInstr &MI);
  bool coalesceCopy(MachineInstr &Copy);
  bool sink(MachineInstr &MI, bool &SawStore);
  bool canSink(const MachineInstr &MI) const;
  bool isExit(const MachineBasicBlock &From) const;
  MachineBasicBlock *findTarget(const MachineInstr &MI) const;
  bool isOnlyReadBelow(Register Reg, const MachineBasicBlock &Target,
                       const MachineBasicBlock &From) const;
  bool canMoveOperands(const MachineInstr &MI) const;
  bool needsMoreRegisters(const MachineInstr &MI) const;
  bool isWorthABlock(const MachineInstr &MI) const;
  MachineBasicBlock *findEdge(const MachineInstr &MI) const;
  bool splitEdges();

  bool hoistKill(MachineInstr &Kill);
  bool collectChain(MachineInstr &Kill, KillChain &Chain) const;
  bool addTexture(MachineInstr &Texture, KillChain &Chain) const;
  bool hasFreeWay(const KillChain &Chain) const;

  bool isMarker(const MachineBasicBlock &MBB) const {
    return !MBB.empty() &&
           (MBB.front().getOpcode() == ZGPU::SHPS || MBB.front().getOpcode() == ZGPU::SHPE);
  }

  MachineRegisterInfo *MRI = nullptr;
  Optional<KillFlagCleaner> Kills;
  MachineDominatorTree *DT = nullptr;
  MachineLoopInfo *Loops = nullptr;
  bool IsKernelModule = false;
  bool IsPressureHigh = false;
  /// By number, the blocks in which a move may have become possible since they were last seen.
  /// Without it, each round would go through a large function as a whole.
  BitVector ToVisit;
  /// Edges that get a block after this round. The next one moves the values there.
  SetVector<std::pair<MachineBasicBlock *, MachineBasicBlock *>> EdgesToSplit;
};

} // namespace

/// Are there as many values at the start of some block as make a large function run out of
/// registers?
static bool hasHighPressure(const MachineFunction &MF) {
  constexpr unsigned ManyValues = 140, ManyBlocks = 379;
  if (MF.size() <= ManyBlocks)
    return false;
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  std::vector<unsigned> LiveIns(MF.getNumBlockIDs()), LastSeen(MF.getNumBlockIDs());
  SmallVector<const MachineBasicBlock *, 16> Work;
  for (unsigned I = 0; I < MRI.getNumVirtRegs(); ++I) {
    const Register Reg = Register::index2VirtReg(I);
    const MachineInstr *Definition = MRI.getVRegDef(Reg);
    if (!Definition)
      continue;
    for (const MachineOperand &Use : MRI.use_nodbg_operands(Reg)) {
      const MachineInstr &Reader = *Use.getParent();
      if (Reader.isPHI()) // it reads at the end of the block that it comes from
        Work.push_back(Reader.getOperand(Reader.getOperandNo(&Use) + 1).getMBB());
      else
        Work.push_back(Reader.getParent());
      while (!Work.empty()) {
        const MachineBasicBlock *MBB = Work.pop_back_val();
        if (MBB == Definition->getParent() || LastSeen[MBB->getNumber()] == I + 1)
          continue;
        LastSeen[MBB->getNumber()] = I + 1;
        if (++LiveIns[MBB->getNumber()] >= ManyValues)
          return true;
        Work.append(MBB->pred_begin(), MBB->pred_end());
      }
    }
  }
  return false;
}

bool ZGPUMachineSink::runOnMachineFunction(MachineFunction &MF) {
  MRI = &MF.getRegInfo();
  Kills.emplace(*MRI);
  DT = &getAnalysis<MachineDominatorTree>();
  Loops = &getAnalysis<MachineLoopInfo>();
  IsKernelModule = isKernelModule(MF.getFunction().getParent());
  IsPressureHigh =
      getTargetFeatureFlag(ChipFlag::ZF_LIMITS_SINKING_BY_PRESSURE) && hasHighPressure(MF);

  ToVisit.clear();
  ToVisit.resize(MF.getNumBlockIDs(), true);

  bool Changed = false;
  for (bool Again = true; Again; Changed |= Again) {
    Again = false;
    for (MachineBasicBlock &MBB : MF) {
      if (!ToVisit.test(MBB.getNumber()))
        continue;
      ToVisit.reset(MBB.getNumber());
      if (!DT->getNode(&MBB) || MBB.succ_size() == 1)
        continue;
      bool SawStore = false;
      for (MachineInstr &MI : make_early_inc_range(reverse(MBB))) {
        if (MI.isDebugInstr())
          continue;
        if (MI.isCopy() && coalesceCopy(MI)) {
          Again = true;
          continue;
        }
        if (ZGPUInstrInfo::isKill(MI)) {
          if (hoistKill(MI)) {
            ToVisit.set();
            Again = true;
            break; // others have gone with it
          }
          revisit(MBB); // what is in its way can be in any block
          SawStore = true;
          continue;
        }
        if (MBB.succ_empty()) // nobody reads anything further down
          continue;
        SawStore |= ZGPUInstrInfo::isSyncInstruction(MI) || ZGPUInstrInfo::isAtomicInstruction(MI);
        Again |= sink(MI, SawStore);
      }
    }
    Again |= splitEdges();
    ToVisit.resize(MF.getNumBlockIDs()); // a new block has one successor, so nothing leaves it
  }
  Kills.reset();
  return Changed;
}

/// What computes the sources of MI can follow it.
void ZGPUMachineSink::revisitSources(const MachineInstr &MI) {
  for (const MachineOperand &MO : MI.uses())
    if (MO.isReg() && MO.getReg().isVirtual())
      if (const MachineInstr *Definition = MRI->getVRegDef(MO.getReg()))
        revisit(*Definition->getParent());
}

/// A copy whose source nobody else reads isn't needed, unless one of its registers has a place.
bool ZGPUMachineSink::coalesceCopy(MachineInstr &Copy) {
  const Register Dst = Copy.getOperand(0).getReg(), Src = Copy.getOperand(1).getReg();
  if (!Dst.isVirtual() || !Src.isVirtual() || !MRI->hasOneNonDBGUse(Src) ||
      MRI->getRegClass(Dst) != MRI->getRegClass(Src))
    return false;
  MachineFunction &MF = *Copy.getMF();
  for (Register Reg : {Dst, Src})
    if (ZGPURI::isBindingHint(ZGPURI::getRegAllocationHint(MF, Reg).first) ||
        ZGPURI::hasRegAliasHint(MF, Reg))
      return false;
  const MachineInstr *Definition = MRI->getVRegDef(Src);
  if (!Definition || Definition->isCopy() || Definition->isSubregToReg())
    return false;
  revisitSources(Copy);
  for (const MachineInstr &Reader : MRI->use_nodbg_instructions(Dst))
    revisit(*Reader.getParent());
  ZGPURI::copyRegAllocationHintIfCompatible(MF, Dst, Src);
  MRI->replaceRegWith(Dst, Src);
  MRI->clearKillFlags(Src);
  Copy.eraseFromParent();
  ++NumCoalesces;
  return true;
}

//===----------------------------------------------------------------------===//
// Down to the reader
//===----------------------------------------------------------------------===//

bool ZGPUMachineSink::canSink(const MachineInstr &MI) const {
  if (MI.isConvergent() || MI.isPHI() || MI.isInsertSubreg() || MI.isSubregToReg() ||
      MI.isRegSequence() || ZGPUInstrInfo::isPseudoInstruction(MI) ||
      (ZGPUInstrInfo::isTextureInstruction(MI) && TEXInstrInfo::usesDerivatives(MI)) ||
      ZGPUInstrInfo::isFADDMUL2Form(MI.getOpcode()) ||
      ZGPUInstrInfo::isFADDDIV2Form(MI.getOpcode()))
    return false;
  const auto Class = ZGPUInstrInfo::getInstrClass(MI);
  if (Class == ZGPU::ZIC_ALU3 && IsKernelModule)
    return false;
  if (Class != ZGPU::ZIC_ALU2 && Class != ZGPU::ZIC_ALU3)
    return true;
  if (IsPressureHigh && needsMoreRegisters(MI))
    return false;
  // Constants live for long anyway.
  return count_if(MI.uses(), [&](const MachineOperand &MO) {
           const MachineInstr *Definition =
               MO.isReg() && MO.getReg().isVirtual() ? MRI->getVRegDef(MO.getReg()) : nullptr;
           switch (Definition ? Definition->getOpcode() : 0) {
           case ZGPU::IFAKEMOVri:
           case ZGPU::IFAKEMOV2ri:
           case ZGPU::IFAKEMOV3ri:
           case ZGPU::IFAKEMOV4ri:
             return true;
           }
           return false;
         }) <= 1;
}

bool ZGPUMachineSink::isOnlyReadBelow(Register Reg, const MachineBasicBlock &Target,
                                      const MachineBasicBlock &From) const {
  return all_of(MRI->use_nodbg_operands(Reg), [&](const MachineOperand &Use) {
    const MachineInstr &Reader = *Use.getParent();
    // A PHI reads at the end of the block that it comes from.
    const MachineBasicBlock *Place = Reader.isPHI()
                                         ? Reader.getOperand(Reader.getOperandNo(&Use) + 1).getMBB()
                                         : Reader.getParent();
    return Place != &From && DT->dominates(&Target, Place);
  });
}

/// Would its sources take more room on the way than its results do?
bool ZGPUMachineSink::needsMoreRegisters(const MachineInstr &MI) const {
  const TargetRegisterInfo &TRI = *MRI->getTargetRegisterInfo();
  int Bytes = 0;
  for (const MachineOperand &MO : MI.operands())
    if (MO.isReg() && MO.getReg().isVirtual()) {
      int Size = TRI.getSpillSize(*MRI->getRegClass(MO.getReg()));
      Bytes += MO.isDef() ? -Size : Size;
    }
  return Bytes > 0;
}

/// Do the registers of MI mean the same in another block?
bool ZGPUMachineSink::canMoveOperands(const MachineInstr &MI) const {
  bool HasResult = false;
  for (const MachineOperand &MO : MI.operands()) {
    if (!MO.isReg() || !MO.getReg())
      continue;
    const Register Reg = MO.getReg();
    if (Reg.isPhysical()) {
      // Constants and the null registers are the same everywhere.
      if (!ZGPU::isConstReg(Reg) && !ZGPURegisterInfo::isNullRegister(Reg))
        return false;
    } else if (ZGPURegisterInfo::isUGPRRegisterClass(MRI->getRegClass(Reg))) {
      return false; // all fibers share it, and the other side of a branch may write it anew
    } else if (MO.isDef()) {
      HasResult = true;
    }
  }
  return HasResult;
}

/// Does From end a loop or go on in it? A loop ends once. Until then, what takes long is on its way
/// while the condition is computed.
bool ZGPUMachineSink::isExit(const MachineBasicBlock &From) const {
  const MachineLoop *Loop = Loops->getLoopFor(&From);
  return Loop && Loop->isLoopExiting(&From);
}

/// The successor to which MI can go, or null.
MachineBasicBlock *ZGPUMachineSink::findTarget(const MachineInstr &MI) const {
  const MachineBasicBlock &From = *MI.getParent();
  const bool StaysInLoop = ZGPUInstrInfo::isTextureInstruction(MI) && isExit(From);
  for (MachineBasicBlock *Target : From.successors()) {
    // With one way in, the value is computed no more often than before.
    if (Target->pred_size() != 1 || isMarker(*Target) ||
        Loops->getLoopDepth(Target) > Loops->getLoopDepth(&From) ||
        (StaysInLoop && Loops->getLoopFor(Target) == Loops->getLoopFor(&From)))
      continue;
    if (all_of(MI.defs(), [&](const MachineOperand &MO) {
          return MO.getReg().isPhysical() || isOnlyReadBelow(MO.getReg(), *Target, From);
        }))
      return Target;
  }
  return nullptr;
}

/// A block costs a jump. A move alone isn't worth it, unless what it reads can follow.
bool ZGPUMachineSink::isWorthABlock(const MachineInstr &MI) const {
  if (!MI.isCopy() && ZGPUInstrInfo::getInstrClass(MI) != ZGPU::ZIC_MOV)
    return true;
  return any_of(MI.uses(), [&](const MachineOperand &MO) {
    return MO.isReg() && MO.getReg().isVirtual() && MRI->hasOneNonDBGUse(MO.getReg()) &&
           MRI->getVRegDef(MO.getReg())->getParent() == MI.getParent();
  });
}

/// The successor whose PHIs alone read MI, all of them on the way from its block; else null.
MachineBasicBlock *ZGPUMachineSink::findEdge(const MachineInstr &MI) const {
  const MachineBasicBlock *From = MI.getParent();
  MachineBasicBlock *Target = nullptr;
  for (const MachineOperand &Result : MI.defs()) {
    if (!Result.getReg().isVirtual())
      continue;
    for (const MachineOperand &Use : MRI->use_nodbg_operands(Result.getReg())) {
      const MachineInstr &Reader = *Use.getParent();
      if (!Reader.isPHI() || Reader.getOperand(Reader.getOperandNo(&Use) + 1).getMBB() != From ||
          (Target && Target != Reader.getParent()))
        return nullptr;
      Target = const_cast<MachineBasicBlock *>(Reader.getParent());
    }
  }
  // The way back to the head of a loop is taken nearly always.
  if (!Target || isMarker(*Target) || isMarker(*From) ||
      (Loops->isLoopHeader(Target) && Loops->getLoopFor(Target)->contains(From)))
    return nullptr;
  return Target;
}

bool ZGPUMachineSink::splitEdges() {
  bool Changed = false;
  for (auto [From, To] : EdgesToSplit) {
    revisit(*From);
    if (From->isSuccessor(To) && From->SplitCriticalEdge(To, *this)) {
      ++NumSplit;
      Changed = true;
    }
  }
  EdgesToSplit.clear();
  return Changed;
}

bool ZGPUMachineSink::sink(MachineInstr &MI, bool &SawStore) {
  const bool IsSafe = MI.isSafeToMove(/*AA=*/nullptr, SawStore); // notes stores, too
  if (!IsSafe || !canSink(MI) || !canMoveOperands(MI))
    return false;
  MachineBasicBlock *Target = findTarget(MI);
  if (!Target) {
    if (MachineBasicBlock *To = findEdge(MI); To && To->pred_size() > 1 && isWorthABlock(MI))
      EdgesToSplit.insert({MI.getParent(), To});
    return false;
  }
  revisitSources(MI);
  revisit(*MI.getParent());
  revisit(*Target);
  SmallVector<MachineInstr *, 2> DebugValues;
  MI.collectDebugValues(DebugValues);
  auto Place = Target->getFirstNonPHI();
  Target->splice(Place, MI.getParent(), MI.getIterator());
  for (MachineInstr *Value : DebugValues)
    Target->splice(Place, Value->getParent(), Value->getIterator());
  ++NumSunk;
  Kills->clearUses(MI);
  return true;
}

//===----------------------------------------------------------------------===//
// Kills go up
//===----------------------------------------------------------------------===//

static bool isALU(const MachineInstr &MI) {
  const auto Class = ZGPUInstrInfo::getInstrClass(MI);
  return Class == ZGPU::ZIC_MOV || Class == ZGPU::ZIC_ALU2 || Class == ZGPU::ZIC_ALU3;
}

static bool isExtension(const MachineInstr &MI) {
  switch (MI.getOpcode()) {
  case ZGPU::EXTENDREGUSE:
  case ZGPU::EXTENDREGUSE2:
  case ZGPU::EXTENDREGUSE3:
  case ZGPU::EXTENDREGUSE4:
    return true;
  default:
    return false;
  }
}

/// A texture instruction takes the address register that is set right before it along, and what
/// keeps its registers together behind it.
bool ZGPUMachineSink::addTexture(MachineInstr &Texture, KillChain &Chain) const {
  if (MachineInstr *Before = Texture.getPrevNode();
      Before && ZGPUInstrInfo::usesA1Register(Texture)) {
    if (Before->getOpcode() != ZGPU::IMOVA1i)
      return false;
    Chain.KillChainToSink.insert(Before);
    Chain.TextureRegs.insert(Before->getOperand(0).getReg());
  }
  for (MachineInstr *I = Texture.getNextNode(); I && isExtension(*I); I = I->getNextNode()) {
    for (unsigned N = 0; N + 1 < I->getNumExplicitOperands(); ++N)
      if (!I->getOperand(N).isReg() || !Chain.TextureRegs.count(I->getOperand(N).getReg()))
        return false;
    Chain.KillChainToSink.insert(I);
  }
  return true;
}

bool ZGPUMachineSink::collectChain(MachineInstr &Kill, KillChain &Chain) const {
  Chain.KillMBB = Kill.getParent();
  Chain.KillChainToSink.insert(&Kill);
  for (unsigned N = 0; N < Chain.KillChainToSink.size(); ++N) {
    MachineInstr &MI = *Chain.KillChainToSink[N];
    const bool IsTexture = ZGPUInstrInfo::isTextureInstruction(MI);
    if (isExtension(MI) || MI.getOpcode() == ZGPU::IMOVA1i)
      continue;
    if (&MI != &Kill && !IsTexture && !isALU(MI))
      return false;
    for (const MachineOperand &MO : MI.uses()) {
      if (!MO.isReg() || !MO.getReg() || (IsTexture && MO.getReg() == ZGPU::HW_A1))
        continue;
      const Register Reg = MO.getReg();
      if (Reg.isPhysical()) {
        if (!ZGPURegisterInfo::isNullRegister(Reg) && !ZGPU::isConstReg(Reg))
          return false;
        continue;
      }
      if (IsTexture)
        Chain.TextureRegs.insert(Reg);
      MachineInstr *Definition = MRI->getVRegDef(Reg);
      if (!Definition || isMarker(*Definition->getParent()))
        continue;
      if (Definition->getParent() == Chain.KillMBB) {
        Chain.KillChainToSink.insert(Definition);
        continue;
      }
      if (Chain.SinkTargetMBB && Chain.SinkTargetMBB != Definition->getParent())
        return false;
      Chain.SinkTargetMBB = Definition->getParent();
      Chain.Inputs.insert(Definition);
    }
    if (IsTexture && !addTexture(MI, Chain))
      return false;
  }
  return Chain.SinkTargetMBB && !Loops->getLoopFor(Chain.SinkTargetMBB);
}

/// Every fiber must come from the inputs to the kill, and nothing in between may be seen outside,
/// nor ask who is still there.
bool ZGPUMachineSink::hasFreeWay(const KillChain &Chain) const {
  MachineBasicBlock *Top = Chain.SinkTargetMBB;
  if (!DT->dominates(Top, Chain.KillMBB))
    return false;
  PostDomTreeBase<MachineBasicBlock> PostDominators;
  PostDominators.recalculate(*Top->getParent());
  if (!PostDominators.dominates(Chain.KillMBB, Top))
    return false;

  SetVector<MachineBasicBlock *> OnPathMBBs;
  OnPathMBBs.insert(Top);
  for (unsigned N = 0; N < OnPathMBBs.size(); ++N)
    if (OnPathMBBs[N] != Chain.KillMBB)
      OnPathMBBs.insert(OnPathMBBs[N]->succ_begin(), OnPathMBBs[N]->succ_end());
  return none_of(OnPathMBBs, [&](const MachineBasicBlock *MBB) {
    return any_of(*MBB, [](const MachineInstr &MI) {
      return ZGPUInstrInfo::isStoreInstruction(MI) || ZGPUInstrInfo::isImageWriteInstruction(MI) ||
             ZGPUInstrInfo::isAtomicInstruction(MI) || asksActiveFibers(MI) || MI.isCall();
    });
  });
}

bool ZGPUMachineSink::hoistKill(MachineInstr &Kill) {
  KillChain Chain;
  if (!collectChain(Kill, Chain) || !hasFreeWay(Chain))
    return false;
  MachineBasicBlock &Target = *Chain.SinkTargetMBB;
  // What stands for registers that the hardware has filled stays in front of all that runs.
  auto Place = Target.getFirstNonPHI();
  for (auto I = Place; I != Target.end(); ++I)
    if (Chain.Inputs.count(&*I) || isSymbolMove(*I))
      Place = std::next(I);
  for (MachineInstr &MI : make_early_inc_range(*Chain.KillMBB)) {
    if (!Chain.KillChainToSink.count(&MI))
      continue;
    Target.splice(Place, Chain.KillMBB, MI.getIterator());
    ++NumSunk;
    for (MachineOperand &MO : MI.operands())
      if (MO.isReg() && MO.getReg().isVirtual())
        MRI->clearKillFlags(MO.getReg());
  }
  return true;
}

char ZGPUMachineSink::ID = 0;

static PassEntry<ZGPUMachineSink> Entry("zgpu-machine-sink", "Machine code sinking");

FunctionPass *createZGPUMachineSink() { return new ZGPUMachineSink; }

} // namespace zgpu
