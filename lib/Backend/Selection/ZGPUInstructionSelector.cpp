//===- ZGPUInstructionSelector.cpp - Selects a function block by block ----===//
//
// The pass drives one ZGPUFastISel through a function:
//
//   1. a machine block for each block that can be reached
//   2. the blocks from the entry on, each from its last instruction to its first
//   3. PHIs, when all incoming values have their registers
//   4. registers that were replaced, arguments, what must stay alive to the end
//
// Because a block is selected from below, an instruction is known to be dead when its
// turn comes and nobody has asked for its registers.
//
//===----------------------------------------------------------------------===//

#include "Analysis/UniformityAnalysis.h"
#include "Backend/Selection/Passes.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUFrameLowering.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

static cl::opt<bool> ISelDCE("zgpu-isel-dce", cl::Hidden, cl::init(true));

namespace {

class ZGPUInstructionSelector : public MachineFunctionPass {
public:
  static char ID;
  ZGPUInstructionSelector() : MachineFunctionPass(ID) {}

  StringRef getPassName() const override { return "ZGPU Instruction selection"; }

  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<UniformityOnDemand>();
    MachineFunctionPass::getAnalysisUsage(AU);
  }

  bool runOnMachineFunction(MachineFunction &MF) override;

private:
  void selectBlock(const BasicBlock &B, bool IsEntry, FunctionLoweringInfo &FuncInfo,
                   ZGPUFastISel &Selector);

  bool SkipDeadCode = false;
  bool LowersCalls = false; ///< the module keeps calls, and its functions have arguments
};

} // namespace

//===----------------------------------------------------------------------===//
// Blocks
//===----------------------------------------------------------------------===//

/// Does B end in a branch on a vote of the wave?
static bool endsInWaveBranch(const BasicBlock &B) {
  auto *Branch = dyn_cast<BranchInst>(B.getTerminator());
  if (!Branch || !Branch->isConditional())
    return false;
  unsigned ID = getIntrinsicID(Branch->getCondition());
  return ID == Intrinsic::zgpu_ball || ID == Intrinsic::zgpu_bany || ID == Intrinsic::zgpu_getone;
}

/// Later passes may neither merge such a block with another one nor move its code.
static bool mustKeepBlock(const BasicBlock &B) {
  const Instruction *Terminator = B.getTerminator();
  if (isa<BranchInst>(Terminator) && Terminator->getMetadata(ModuleName::PreserveCfg))
    return true;
  auto *Phi = dyn_cast<PHINode>(&B.front());
  return endsInWaveBranch(B) ||
         (Phi && Phi->getNumIncomingValues() == 2 && endsInWaveBranch(*Phi->getIncomingBlock(1)));
}

static void createBlocks(MachineFunction &MF, FunctionLoweringInfo &FuncInfo) {
  const Function &F = MF.getFunction();
  SmallPtrSet<const BasicBlock *, 32> Reachable;
  for (const BasicBlock *B : depth_first(&F))
    Reachable.insert(B);
  for (const BasicBlock &B : F) {
    if (!Reachable.count(&B))
      continue;
    MachineBasicBlock *MBB = MF.CreateMachineBasicBlock(&B);
    FuncInfo.MBBMap[&B] = MBB;
    MF.push_back(MBB);
    if (mustKeepBlock(B) || B.hasAddressTaken())
      MBB->setHasAddressTaken();
  }
}

/// The block that begins with the function's arguments: the first one behind the preamble.
static const BasicBlock *getArgumentBlock(const Function &F) {
  if (!isKernelModule(F.getParent()))
    if (const CallInst *End = findPreambleBeginEnd(const_cast<Function &>(F)).second)
      return End->getParent()->getTerminator()->getSuccessor(0);
  return &F.getEntryBlock();
}

void ZGPUInstructionSelector::selectBlock(const BasicBlock &B, bool IsEntry,
                                          FunctionLoweringInfo &FuncInfo, ZGPUFastISel &Selector) {
  FuncInfo.VisitedBBs.insert(&B);
  FuncInfo.MBB = FuncInfo.MBBMap[&B];
  FuncInfo.InsertPt = FuncInfo.MBB->getFirstNonPHI();
  Selector.startNewBlock();
  if (IsEntry) {
    if (LowersCalls)
      Selector.selectFunctionEntry(*FuncInfo.Fn);
    FuncInfo.InsertPt = FuncInfo.MBB->end();
    Selector.setLastLocalValue(FuncInfo.MBB->empty() ? nullptr : &FuncInfo.MBB->back());
  }

  for (const Instruction &I : reverse(B)) {
    if (isa<PHINode>(I))
      break;
    bool IsDead = SkipDeadCode && !I.mayWriteToMemory() && !I.isTerminator() &&
                  !isa<DbgInfoIntrinsic>(I) && !Selector.lookUpRegForValue(&I) && !leavesBlock(I);
    if (IsDead)
      continue;
    Selector.recomputeInsertPt();
    if (!Selector.SelectInstruction(I))
      assert(false && "Instruction selection failed");
  }
}

//===----------------------------------------------------------------------===//
// The function
//===----------------------------------------------------------------------===//

void applyRegisterFixups(FunctionLoweringInfo &FuncInfo) {
  MachineRegisterInfo &MRI = *FuncInfo.RegInfo;
  for (auto [From, To] : FuncInfo.RegFixups) {
    for (auto Next = FuncInfo.RegFixups.find(To); Next != FuncInfo.RegFixups.end();
         Next = FuncInfo.RegFixups.find(To))
      To = Next->second;
    MRI.replaceRegWith(From, To);
  }
  FuncInfo.RegFixups.clear();
}

static bool hasCalls(const MachineFunction &MF) {
  for (const MachineBasicBlock &MBB : MF)
    for (const MachineInstr &MI : MBB)
      if ((MI.isCall() && !MI.isReturn()) || MI.isStackAligningInlineAsm())
        return true;
  return false;
}

bool ZGPUInstructionSelector::runOnMachineFunction(MachineFunction &MF) {
  const Function &F = MF.getFunction();
  const Module &M = *F.getParent();
  const ZGPUTargetMachine &ZTM = getTargetMachine(MF);
  const bool IsForeign = isForeignModule(&M);
  SkipDeadCode = ISelDCE && !isGraphicsModule(&M);
  LowersCalls = !isGraphicsModule(&M) && !isLegacyGraphicsModule(&M) &&
                (!IsForeign || M.getModuleFlag(ModuleName::UseLibCalls));

  if (IsForeign || isOwnGraphicsModule(&M)) {
    // A word of the frame that the hardware keeps for itself.
    createFixedSlot(MF, 4, 0);
    MF.getInfo<ZGPUMachineFunctionInfo>()->EntryFrameBytes = 4;
  }
  ZTM.Constants.setupConstRegLimit(MF);

  FunctionLoweringInfo FuncInfo;
  FuncInfo.Fn = &F;
  FuncInfo.MF = &MF;
  FuncInfo.RegInfo = &MF.getRegInfo();
  FuncInfo.TLI = MF.getSubtarget().getTargetLowering();
  FuncInfo.CanLowerReturn = true;
  FuncInfo.BPI = nullptr; // LLVM leaves it open

  // The simple pipeline runs the pass without a pass manager.
  std::unique_ptr<UniformityOnDemand> OwnAnalysis;
  UniformityOnDemand *Uniformity = getResolver() ? &getAnalysis<UniformityOnDemand>() : nullptr;
  if (!Uniformity) {
    OwnAnalysis = std::make_unique<UniformityOnDemand>();
    OwnAnalysis->runOnFunction(const_cast<Function &>(F));
    Uniformity = OwnAnalysis.get();
  }

  ZGPUFastISel Selector(FuncInfo, nullptr, Uniformity, /*OwnMapMode=*/true);
  createBlocks(MF, FuncInfo);
  const BasicBlock *ArgumentBlock = getArgumentBlock(F);
  for (const BasicBlock *B : ReversePostOrderTraversal<const Function *>(&F))
    selectBlock(*B, B == ArgumentBlock, FuncInfo, Selector);
  if (LowersCalls && !MF.getFrameInfo().hasCalls())
    MF.getFrameInfo().setHasCalls(hasCalls(MF));

  const bool Forward = isKernelModule(&M);
  for (const BasicBlock &B : F)
    if (FuncInfo.MBBMap.count(&B)) {
      bool Complete = Selector.selectPHINodes(B, Forward);
      assert(Complete && "a value that comes into a PHI has no register");
    }
  applyRegisterFixups(FuncInfo);
  Selector.finishFunction();
  MF.getRegInfo().EmitLiveInCopies(&MF.front(), *MF.getSubtarget().getRegisterInfo(),
                                   *MF.getSubtarget().getInstrInfo());
  MF.getRegInfo().freezeReservedRegs(MF);
  Selector.checkResults();
  return false;
}

char ZGPUInstructionSelector::ID = 0;

static PassEntry<ZGPUInstructionSelector> Entry("ZGPUInstructionSelector",
                                                "ZGPU Instruction selection");

MachineFunctionPass *createZGPUISel() { return new ZGPUInstructionSelector; }

} // namespace zgpu
