/*
 * Walks a function once and lets one rule per opcode replace each instruction by something
 * cheaper. runOnFunction first sets the flags that the rules read, then feeds the instructions to
 * visit, which asks optimize for a replacement. The builder's callback notes in Made what a rule
 * inserts, and visit queues that, so results are optimized in turn before the walk moves on.
 * Replaced instructions wait in Dead until the walk is over; the rematerializer runs last.
 */
#include "Backend/Preparation/Arithmetic/ZGPUOptimize.h"
#include "Backend/Preparation/Arithmetic/ZGPURematerializer.h"
#include "Backend/Preparation/Passes.h"
#include "Backend/Preparation/ZGPUBreakComplexExprUtils.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/Analysis/InstructionSimplify.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

static cl::opt<bool> EnableDivOpt("enable-div-opt", cl::init(true), cl::Hidden,
                                  cl::desc("Enable integer divide by a constant optimization"));

/// Kernels with exactly these many samples, all in one block, have no registers to spare for the
/// products.
bool ZGPUOptimize::keepsUnsignedDivisions(const Function &F) const {
  if (!EnableDivOpt)
    return true;
  if (!IsKernel || getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_ALIAS_TP))
    return false;
  Type *Word = Type::getInt32Ty(F.getContext());
  Type *Pair = FixedVectorType::get(Word, 2), *Row = FixedVectorType::get(Word, 4);
  // Looks the declaration up by its full name without adding one, so only samples with exactly
  // these types count. Its users come from the whole module, hence the test for the block below.
  const Function *Sample = F.getParent()->getFunction(
      Intrinsic::getName(Intrinsic::zgpu_isample, {Row, Pair, Pair, Word}));
  if (!Sample || (F.size() != 1 && F.size() != 4))
    return false;
  const BasicBlock &Block = F.size() == 1 ? F.front() : *std::next(F.begin());
  return count_if(Sample->users(), [&](const User *U) {
           auto *I = dyn_cast<Instruction>(U);
           return I && I->getParent() == &Block;
         }) == (F.size() == 1 ? 9 : 18);
}

Value *ZGPUOptimize::optimize(Instruction &I, Builder &B) {
  switch (I.getOpcode()) {
  case Instruction::Add:
  case Instruction::Xor: // LLVM's form of (1 << n) - 1
    return optimizeAdd(I, B);
  case Instruction::Mul:
    return optimizeMul(I, B);
  case Instruction::Shl:
    return optimizeShl(I, B);
  case Instruction::Select:
    return optimizeSelect(I, B);
  case Instruction::UDiv:
    return SkipsUnsignedDivisions ? nullptr : optimizeUDiv(I, B);
  case Instruction::SDiv:
    return EnableDivOpt ? optimizeSDiv(I, B) : nullptr;
  // Remainders follow the option alone, even in a kernel whose unsigned divisions are kept.
  case Instruction::URem:
    return EnableDivOpt ? optimizeURem(I, B) : nullptr;
  case Instruction::SRem:
    return EnableDivOpt ? optimizeSRem(I, B) : nullptr;
  // Yields a value that exists already or a constant, so nothing is inserted among the phis.
  case Instruction::PHI:
    return SimplifyInstruction(&I, I.getModule()->getDataLayout());
  case Instruction::SIToFP:
  case Instruction::UIToFP:
    return optimizeIToFP(I, B);
  case Instruction::FDiv:
    return optimizeFDiv(I, B);
  case Instruction::FAdd:
    return optimizeFAdd(I, B);
  case Instruction::FSub:
    return optimizeFSub(I, B);
  case Instruction::GetElementPtr:
    return optimizeGEP(I, B);
  case Instruction::Call:
    return optimizeIntrinsicCall(I, B);
  case Instruction::ExtractElement:
    return optimizeExtractElement(I, B);
  case Instruction::InsertElement:
    return optimizeInsertElement(I, B);
  default:
    return nullptr;
  }
}

bool ZGPUOptimize::visit(Instruction &I, Builder &B) {
  if (I.getOpcode() == Instruction::FMul) {
    CombineResult Result;
    if (combineFMul(I, &Result))
      Dead.push_back(&I);
    return Result.Changed;
  }
  Made.clear();
  B.SetInsertPoint(&I);
  // B lives through the whole walk, so flags left by an earlier instruction or rule have to be
  // overwritten.
  B.setFastMathFlags(isa<FPMathOperator>(I) ? I.getFastMathFlags() : FastMathFlags());
  Value *New = optimize(I, B);
  if (!New)
    return false;
  if (New == &I)
    Made.push_back(&I);
  else {
    I.replaceAllUsesWith(New);
    // Not erased yet: the loop in runOnFunction still stands on an instruction of this block, and
    // Worklist holds plain pointers.
    Dead.push_back(&I);
  }
  // The last entry is taken first, so the reversed order visits operands before their users.
  Worklist.append(Made.rbegin(), Made.rend());
  return true;
}

bool ZGPUOptimize::runOnFunction(Function &F) {
  IsKernel = isKernelModule(F.getParent());
  constexpr unsigned ManyBlocks = 21;
  KeepsFloatDivisions = isOwnGraphicsModule(F.getParent()) && F.size() >= ManyBlocks &&
                        !getTargetFeatureFlag(ChipFlag::ZF_REWRITES_DIVISIONS_IN_LARGE_FUNCTIONS);
  SkipsUnsignedDivisions = keepsUnsignedDivisions(F);
  IRBuilder<ConstantFolder, IRBuilderCallbackInserter> B(
      F.getContext(), ConstantFolder(),
      IRBuilderCallbackInserter([&](Instruction *New) { Made.push_back(New); }));
  bool Changed = false;
  for (BasicBlock &BB : F)
    for (Instruction &I : BB) {
      // B inserts in front of the visited instruction, where the loop over the block has already
      // passed; only the worklist reaches new instructions.
      Worklist.push_back(&I);
      while (!Worklist.empty())
        Changed |= visit(*Worklist.pop_back_val(), B);
    }
  // A handle is null when its instruction went as an unused operand of an earlier one.
  for (WeakVH &Replaced : Dead)
    if (auto *I = dyn_cast_or_null<Instruction>(Replaced))
      RecursivelyDeleteTriviallyDeadInstructions(I);
  Dead.clear();
  // The call stands on the left so that it runs even when Changed is true.
  return ZGPURematerializer().run(F) || Changed;
}

char ZGPUOptimize::ID = 0;

static PassEntry<ZGPUOptimize> Entry("ZGPUOptimize", "Optimize Corvid BC instructions");

FunctionPass *createZGPUOptimizePass() { return new ZGPUOptimize; }

} // namespace zgpu
