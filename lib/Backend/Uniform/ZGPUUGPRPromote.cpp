/*
 * Takes one function through the whole promotion and wraps that in a machine function pass. The
 * scan over the instructions comes first: it may rule the function out, and it fills the numbers
 * and the indexed registers for what follows. Levels and common blocks are worked out next, then
 * candidates are collected, narrowed down and rewritten. Steps hand their results on in members of
 * the object, so the order in promoteFunction matters.
 */
#include "Backend/Uniform/ZGPUUGPRPromote.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Uniform/Passes.h"
#include "Backend/Uniform/PromotionOptions.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"

using namespace llvm;

namespace zgpu {

namespace PromotionOption {
// Each OPTION entry of the .def file becomes the definition of a hidden command line option.
#define OPTION(Type, Name, Option, Help, Default)                                                  \
  cl::opt<Type> Name(Option, cl::Hidden, cl::desc(Help), cl::init(Default));
#include "Backend/Uniform/PromotionOptions.def"
} // namespace PromotionOption

/// A shader with fewer instructions is small.
static constexpr unsigned SmallShader = 160;

// Only the presence of the module flag counts: getModuleFlag gives null without one, and its value
// isn't looked at.
ZGPUUGPRPromote::ZGPUUGPRPromote(MachineFunction &MF, const MachineLoopInfo *Loops,
                                 MachineDominatorTree &Dominators)
    : MF(MF), MRI(MF.getRegInfo()), TM(getTargetMachine(MF)), ZII(*TM.getInstrInfo()), Loops(Loops),
      Dominators(Dominators),
      IsAggressive(MF.getFunction().getParent()->getModuleFlag(ModuleName::PromotesAggressively)) {}

void ZGPUUGPRPromote::promoteFunction() {
  if (!numberInstructions())
    return;
  constexpr unsigned DeepNest = 3;
  const unsigned DeepestLoop = getDeepestLoop();
  const bool IsSmall = Numbers.size() < SmallShader;
  // 100 instructions with loops three deep stop here; 160 with the same loops go on.
  if (IsSmall && DeepestLoop >= DeepNest)
    return;
  // With the module flag a shader of any size counts as small from here on.
  IsSmallShader = IsAggressive || (IsSmall && isOwnGraphicsModule(MF.getFunction().getParent()));
  if (!TM.getCompileOptions().EnableEarlyPreamble)
    Preamble = getPreamble(MF);

  // Levels keeps a reference to Indexed, so the scan must have filled it before.
  Levels = std::make_unique<UniformityLevels>(MF, Loops, DeepestLoop, Indexed);
  Levels->compute(Dominators);
  findCommonBlocks();
  collectCandidates();
  selectCandidates();
  promoteCandidates();
  foldPromotedMoves();
  if (MF.size() > 1)
    extendOverOtherWays();
}

bool ZGPUUGPRPromote::numberInstructions() {
  ReadsTwoConstants =
      PromotionOption::Default && getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_SCALAR_ALU);
  for (const MachineBasicBlock &MBB : MF)
    for (const MachineInstr &MI : MBB) {
      if (ZGPUInstrInfo::isMOVS(MI) || MI.getOpcode() == ZGPU::READ_REG ||
          MI.getOpcode() == ZGPU::WRITE_REG)
        return false;
      // Numbers start at 0 and follow the layout, as the size is read before the insertion.
      Numbers.try_emplace(&MI, Numbers.size());
      if (LDSTInstrInfo::isConstantMemoryForm(MI) && !isInPreamble(MBB))
        ReadsTwoConstants = false;
      if (ZGPUInstrInfo::isMovRelativeDst(MI))
        noteIndexedRegs(MI);
    }
  return true;
}

/// The move may write any register of a row.
void ZGPUUGPRPromote::noteIndexedRegs(const MachineInstr &Move) {
  const Register First = Move.getOperand(0).getReg();
  if (!First.isVirtual())
    return;
  // A range in the modifiers wins. Without one the hint decides: in a fixed vector a tail distance
  // of 2 gives 3 registers, otherwise First counts alone.
  unsigned Count = Mod::RelativeRange.get(ZGPUInstrInfo::getInstrModifiers(Move));
  if (!Count) {
    const auto [Type, Word] = ZGPURI::getRegAllocationHint(MF, First);
    Count = ZGPURI::isMustVecHint(Type) ? ZGPURI::VecRegHint{Word}.VecTailDistance() + 1 : 1;
  }
  for (unsigned I = 0; I != Count; ++I)
    Indexed.insert(Register(First + I));
}

unsigned ZGPUUGPRPromote::getDeepestLoop() const {
  unsigned Deepest = 0;
  if (Loops)
    for (const MachineBasicBlock &MBB : MF)
      Deepest = std::max(Deepest, Loops->getLoopDepth(&MBB));
  return Deepest;
}

// What dominates all exits lies on every path to one. If 0 branches to 1 and 2 and both go to 3,
// the list is 3, 0; if 1 and 2 return themselves, it is just 0. Without a reachable exit it stays
// empty.
void ZGPUUGPRPromote::findCommonBlocks() {
  MachineBasicBlock *Last = nullptr;
  for (MachineBasicBlock &MBB : MF)
    if (MBB.succ_empty() && Dominators.isReachableFromEntry(&MBB))
      Last = Last ? Dominators.findNearestCommonDominator(Last, &MBB) : &MBB;
  for (const MachineDomTreeNode *Node = Last ? Dominators.getNode(Last) : nullptr; Node;
       Node = Node->getIDom())
    if (!Loops || !Loops->getLoopFor(Node->getBlock()))
      CommonBlocks.push_back(Node->getBlock());
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

namespace {

class Promotion : public MachineFunctionPass {
public:
  static char ID;
  Promotion() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "ZGPU uGPR Propagate, Promote and Fold"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<MachineLoopInfo>();
    AU.addRequired<MachineDominatorTree>();
    MachineFunctionPass::getAnalysisUsage(AU);
  }

  bool runOnMachineFunction(MachineFunction &MF) override {
    if (getTargetMachine(MF).getCompileOptions().DisableOptForLargeShader ||
        isKernelModule(MF.getFunction().getParent()))
      return true;
    assert(getTargetFeatureFlag(ChipFlag::ZF_ENABLE_UGPR_PROMOTE) &&
           "UGPR Promotion is not enabled");
    // UniformityLevels expects block numbers in layout order, so this has to come first.
    MF.RenumberBlocks();
    ZGPUUGPRPromote(MF, MF.size() > 1 ? &getAnalysis<MachineLoopInfo>() : nullptr,
                    getAnalysis<MachineDominatorTree>())
        .promoteFunction();
    return true;
  }
};

} // namespace

// LLVM tells passes apart by the address of ID; the value doesn't matter.
char Promotion::ID = 0;

static PassEntry<Promotion> Entry("zgpu-ugpr-promote", "ZGPU uGPR Propagate, Promote and Fold");

FunctionPass *createZGPUUGPRPromotePass() { return new Promotion; }

} // namespace zgpu
