//===- ZGPUMemoryVectorizer.cpp - Reads a vector at once ------------------===//
//
// Kernels and shaders of other languages load components one by one that want to lie in a row:
//
//   %4 = ILOADg %1, 0, 1, 1
//   %5 = ILOADg %1, 4, 1, 1        =>    %4, %5, $hw_null0, $hw_null0 = VLOADg %1, 0, 2, 1
//
// Our own shaders may fetch single components of a texel. Four of them become one fetch, on chips
// that can do that:
//
//   %4 = UISAMOi %0, ..., component 0
//   %5 = UISAMOi %1, ..., component 1    =>    %8, %9, %10, %11 = UISAMOi %0, %0, %0, %0, ...
//   ...                                        where %0 to %3 are the same sum
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/ZGPUVectorize.h"
#include "Backend/Target/BackendSwitches.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Backend/Vectors/Passes.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

// Works on virtual registers, in one of two ways per function. Outside graphics modules it goes
// through the registers, finds the heads of hinted groups and replaces their loads with vector
// loads, then renews the hints so that the results are still meant to lie in a row. In graphics
// modules it looks for four fetches directly behind one another and builds one fetch with four
// results. Both ways check a whole row or window before they change it, so a refusal leaves that
// code as it was.
static constexpr unsigned MostComponents = 4;

namespace {

class ZGPUMemoryVectorizer : public MachineFunctionPass {
public:
  static char ID;
  ZGPUMemoryVectorizer() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "ZGPU Memory Vectorizing"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    // Instructions are replaced inside their blocks and no edge changes, so analyses of the
    // control flow stay valid.
    preserveCFG(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }

  bool runOnMachineFunction(MachineFunction &Function) override {
    MF = &Function;
    MRI = &MF->getRegInfo();
    TM = &getTargetMachine(*MF);
    const Module *M = MF->getFunction().getParent();
    if (hasComputeRegisters(M) || isLegacyGraphicsModule(M))
      return false;
    if (!isGraphicsModule(M))
      return mergeLoads();
    // mergeFetches stands last in the chain: with the switch or the chip flag off it doesn't run,
    // and the function is reported as unchanged.
    return BackendSwitch::MergeComponentFetches &&
           getTargetFeatureFlag(ChipFlag::ZF_MERGES_COMPONENT_FETCHES) && mergeFetches();
  }

private:
  bool mergeLoads();
  bool mergeGroup(Register First);
  bool mergeRow(Register First, unsigned Count);
  bool mergeFetches();
  bool mergeWindow(ArrayRef<MachineInstr *> Fetches);
  bool isComponent(const MachineInstr &First, const MachineInstr &Fetch, unsigned Component) const;

  MachineFunction *MF = nullptr;
  MachineRegisterInfo *MRI = nullptr;
  const ZGPUTargetMachine *TM = nullptr;
};

} // namespace

//===----------------------------------------------------------------------===//
// Loads
//===----------------------------------------------------------------------===//

bool ZGPUMemoryVectorizer::mergeLoads() {
  bool Changed = false;
  // A group is handled once, when the loop reaches its head; for the other members mergeGroup
  // returns at once. E is read before the loop, so registers made during merging are not visited.
  for (unsigned I = 0, E = MRI->getNumVirtRegs(); I != E; ++I)
    Changed |= mergeGroup(Register::index2VirtReg(I));
  return Changed;
}

/// May memory be another one behind MI?
static bool changesMemory(const MachineInstr &MI) {
  // Calls and inline assembly count whatever they do. Fences, synchronization and atomics count
  // too, because a load that moves above one of them could read a value from before it.
  return MI.isCall() || MI.isInlineAsm() || MI.mayStore() || ZGPUInstrInfo::isFence(MI) ||
         ZGPUInstrInfo::isSyncInstruction(MI) || ZGPUInstrInfo::isAtomicInstruction(MI) ||
         LDSTInstrInfo::isStore(MI);
}

/// Merges the loads of a group of registers that begins with First. A group that must stay together
/// is one row. Others fall into rows of components that somebody reads.
bool ZGPUMemoryVectorizer::mergeGroup(Register First) {
  const auto [Type, Word] = ZGPURI::getRegAllocationHint(*MF, First);
  const ZGPURI::VecRegHint Hint{Word};
  const unsigned Count = Hint.getNumRegs();
  if (Hint.VecHeadDistance() || Count < 2)
    return false;
  const MachineInstr *Head = MRI->getUniqueVRegDef(First);
  // Of other groups some members may be gone.
  if (!Head || !ZGPUInstrInfo::isMemoryReadInstruction(*Head))
    return false;
  // Debug uses don't count, so debug information has no influence on which loads are merged.
  auto IsRead = [&](unsigned I) { return !MRI->use_nodbg_empty(First + I); };
  if (Type == ZGPURI::RegMustVec)
    return Count <= MostComponents && all_of(seq(0u, Count), IsRead) && mergeRow(First, Count);
  bool Changed = false;
  // A row ends at an unread component or after four. With six components that are all read, the
  // rows are 0 to 3 and 4 to 5. With four of which component 1 is unread, 0 and 1 stay single and
  // 2 to 3 become a row. Rows of one are left alone.
  for (unsigned Begin = 0, End; Type == ZGPURI::RegMayVec && Begin < Count; Begin = End) {
    End = Begin + 1;
    while (IsRead(Begin) && End < Count && End - Begin < MostComponents && IsRead(End))
      ++End;
    Changed |= End - Begin > 1 && mergeRow(First + Begin, End - Begin);
  }
  return Changed;
}

bool ZGPUMemoryVectorizer::mergeRow(Register First, unsigned Count) {
  const MachineInstr *Head = MRI->getUniqueVRegDef(First);
  SmallVector<MachineInstr *, MostComponents> Loads;
  // Round 0 checks the head against itself, so a load that can't be vectorized at all is refused
  // as well. Without a unique head the loop doesn't start, and Loads stays empty.
  for (unsigned I = 0; Head && I != Count; ++I) {
    MachineInstr *Load = MRI->getUniqueVRegDef(First + I);
    if (!Load || !ZGPUVectorize::canVectorizeLoad(*Head, *Load, I))
      return false;
    Loads.push_back(Load);
  }
  if (Loads.empty())
    return false;

  unsigned Seen = 0;
  MachineInstr *Place = nullptr;
  // The loads may stand in another order than their components, so Place becomes whichever comes
  // first in the block. The later ones move up to it, which is wrong if memory changes in between.
  // Behind the last load a store does no harm, so the walk ends there.
  for (MachineInstr &MI : *Loads[0]->getParent()) {
    if (is_contained(Loads, &MI)) {
      Place = Place ? Place : &MI;
      if (++Seen == Count)
        break;
    } else if (Place && changesMemory(MI)) {
      return false;
    }
  }

  ZGPUVectorize::makeVectorLoad(Loads, *Place);
  const ZGPURI::VecRegHint Hint{ZGPURI::getRegAllocationHint(*MF, First).second};
  // The old hint describes the whole group, so it is cleared from the group's head and not from
  // First. For a row at component 2 of four, that is four registers from First - 2. The new hint
  // has to come after this, or it would be cleared too.
  ZGPURI::clearRegAllocationHintRange(*MF, First - Hint.VecHeadDistance(), Hint.getNumRegs());
  ZGPURI::setVectorRegHints(*MF, First, ZGPURI::RegMustVec, Count);
  return true;
}

//===----------------------------------------------------------------------===//
// Fetches of single components
//===----------------------------------------------------------------------===//

// Operands of a fetch: four results, five coordinates, four scalars, then what it reads and how.
static constexpr unsigned CoordinateIndex = 4, ScalarsEnd = 13, ComponentIndex = 15;

bool ZGPUMemoryVectorizer::mergeFetches() {
  bool Changed = false;
  for (MachineBasicBlock &MBB : *MF) {
    SmallVector<MachineInstr *, MostComponents> Window;
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      // Any other instruction ends the window, so nothing can stand between the four fetches.
      // Windows don't overlap: of eight fetches in a row, 0 to 3 and 4 to 7 are tried.
      if (MI.getOpcode() != ZGPU::UISAMOi) {
        Window.clear();
        continue;
      }
      Window.push_back(&MI);
      if (Window.size() != MostComponents)
        continue;
      Changed |= mergeWindow(Window);
      Window.clear();
    }
  }
  return Changed;
}

/// Does Fetch read this component of what First reads, and no other?
bool ZGPUMemoryVectorizer::isComponent(const MachineInstr &First, const MachineInstr &Fetch,
                                       unsigned Component) const {
  constexpr unsigned AttributeKind = 2;
  constexpr BitField Kind{19, 2};
  if (TEXInstrInfo::isISAMInst(Fetch) &&
      Kind.get(TEXInstrInfo::getSamplerAttrs(Fetch)) == AttributeKind)
    return false;
  auto IsReg = [&](unsigned Index, Register Reg) {
    return Fetch.getOperand(Index).isReg() && Fetch.getOperand(Index).getReg() == Reg;
  };
  if (!Fetch.getOperand(0).getReg().isVirtual() ||
      !Fetch.getOperand(CoordinateIndex).getReg().isVirtual() || !IsReg(1, ZGPU::HW_NULL0) ||
      !IsReg(2, ZGPU::HW_NULL1) || !IsReg(3, ZGPU::HW_NULL2))
    return false;
  for (unsigned I = CoordinateIndex + 1; I != ScalarsEnd; ++I)
    if (!IsReg(I, ZGPU::HW_NULL3))
      return false;
  // The remaining operands must be equal immediates, except for the component, which counts up
  // from First's. If First has 0 there, the third fetch needs 2.
  for (unsigned I = ScalarsEnd; I != Fetch.getNumExplicitOperands(); ++I) {
    const MachineOperand &A = First.getOperand(I), &B = Fetch.getOperand(I);
    if (!A.isImm() || !B.isImm() ||
        B.getImm() != A.getImm() + (I == ComponentIndex ? Component : 0))
      return false;
  }
  return true;
}

bool ZGPUMemoryVectorizer::mergeWindow(ArrayRef<MachineInstr *> Fetches) {
  MachineInstr &First = *Fetches[0];
  const MachineInstr *FirstSum = nullptr;
  for (unsigned I = 0; I != MostComponents; ++I) {
    if (!isComponent(First, *Fetches[I], I))
      return false;
    const MachineInstr *Sum =
        MRI->getUniqueVRegDef(Fetches[I]->getOperand(CoordinateIndex).getReg());
    // The coordinates are different registers, so their sums are compared instead. Virtual sources
    // are required because a physical register could be written between two sums, and equal
    // operands would then not mean equal values.
    if (!Sum || Sum->getOpcode() != ZGPU::IADDrr || !Sum->getOperand(1).getReg().isVirtual() ||
        !Sum->getOperand(2).getReg().isVirtual())
      return false;
    FirstSum = FirstSum ? FirstSum : Sum;
    // Operands are compared place by place, so a + b and b + a don't match.
    for (unsigned Source : {1, 2, 3})
      if (!Sum->getOperand(Source).isIdenticalTo(FirstSum->getOperand(Source)))
        return false;
  }

  const TargetRegisterClass *RC = MRI->getRegClass(First.getOperand(0).getReg());
  Register Results[MostComponents];
  for (Register &Result : Results)
    Result = MRI->createVirtualRegister(RC);
  ZGPURI::setVectorRegHints(*MF, Results[0], ZGPURI::RegMustVec, MostComponents);
  auto New = BuildMI(*First.getParent(), First, First.getDebugLoc(), First.getDesc());
  for (Register Result : Results)
    New.addDef(Result);
  // All have the same value, and a single register is always in a row.
  const Register Coordinate = First.getOperand(CoordinateIndex).getReg();
  // The new fetch reads First's coordinate four times, and a kill flag left on one of its uses
  // could end its life too early.
  MRI->clearKillFlags(Coordinate);
  for (unsigned I = 0; I != MostComponents; ++I)
    New.addReg(Coordinate);
  for (unsigned I = CoordinateIndex + MostComponents; I != ScalarsEnd; ++I)
    New.addReg(ZGPU::HW_NULL0);
  for (unsigned I = ScalarsEnd; I != First.getNumExplicitOperands(); ++I)
    New.add(First.getOperand(I));
  ZGPUInstrInfo::setInstrModifiers(*New,
                                   ZGPUInstrInfo::getInstrModifiers(*New) | Mod::AllComponents);
  // The old fetch must go before its register is replaced: replaceRegWith renames definitions too,
  // and Results[I] would then be defined twice. First is Fetches[0], so it must not be used once
  // this loop has begun.
  for (unsigned I = 0; I != MostComponents; ++I) {
    const Register Old = Fetches[I]->getOperand(0).getReg();
    Fetches[I]->eraseFromParent();
    MRI->replaceRegWith(Old, Results[I]);
  }
  return true;
}

char ZGPUMemoryVectorizer::ID = 0;

static PassEntry<ZGPUMemoryVectorizer> Entry("zgpu-memory-vectorizer", "ZGPU Memory Vectorizing",
                                             /*CFGOnly=*/false);

FunctionPass *createZGPUMemoryVectorizerPass() { return new ZGPUMemoryVectorizer; }

} // namespace zgpu
