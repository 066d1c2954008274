#include "Optimizer/Generic/LLVMNumbering.h"
#include "Optimizer/Generic/GpuAA.h"
#include "Optimizer/Generic/GpuTTI.h"
#include "Optimizer/Generic/Marks.h"
#include "Optimizer/Generic/Passes.h"
#include "Optimizer/Generic/UniformReads.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/BasicAliasAnalysis.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/MemoryDependenceAnalysis.h"
#include "llvm/Analysis/OptimizationRemarkEmitter.h"
#include "llvm/Analysis/PhiValues.h"
#include "llvm/Analysis/ScopedNoAliasAA.h"
#include "llvm/Analysis/TargetLibraryInfo.h"
#include "llvm/Analysis/TypeBasedAliasAnalysis.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PassInstrumentation.h"
#include "llvm/IR/ValueHandle.h"
#include "llvm/Transforms/Scalar/GVN.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

namespace {

/// GpuAA in the form that the new pass manager wants.
struct GpuAAAnalysis : AnalysisInfoMixin<GpuAAAnalysis> {
  using Result = GpuAA;
  static AnalysisKey Key;
  Result run(Function &F, FunctionAnalysisManager &) { return GpuAA(*F.getParent()); }
};
AnalysisKey GpuAAAnalysis::Key;

/// LLVM's own analysis for the first Most questions. Behind them any two places may be the same.
/// Each load asks about the writes of up to 200 blocks, which is too much when an array stands for
/// the registers of another machine and a switch has a case for each of its instructions. Long
/// shaders of games ask 30,000 questions.
class BoundedAA : public BasicAAResult {
public:
  explicit BoundedAA(BasicAAResult &&Whole) : BasicAAResult(std::move(Whole)) {}
  AliasResult alias(const MemoryLocation &A, const MemoryLocation &B, AAQueryInfo &Query) {
    return NumAnswers++ < Most ? BasicAAResult::alias(A, B, Query)
                               : AliasResult(AliasResult::MayAlias);
  }
  void setAAResults(AAResults *) {} ///< what it asks itself about parts of a pointer doesn't count

private:
  static constexpr unsigned Most = 100'000;
  unsigned NumAnswers = 0;
};

struct BoundedAAAnalysis : AnalysisInfoMixin<BoundedAAAnalysis> {
  using Result = BoundedAA;
  static AnalysisKey Key;
  Result run(Function &F, FunctionAnalysisManager &Analyses) {
    return Result(BasicAA().run(F, Analyses));
  }
};
AnalysisKey BoundedAAAnalysis::Key;

} // namespace

LLVMNumbering::LLVMNumbering() {
  Analyses.registerPass([] {
    AAManager AA;
    AA.registerFunctionAnalysis<BoundedAAAnalysis>();
    AA.registerFunctionAnalysis<ScopedNoAliasAA>();
    AA.registerFunctionAnalysis<TypeBasedAA>();
    AA.registerFunctionAnalysis<GpuAAAnalysis>();
    return AA;
  });
  Analyses.registerPass([] {
    TargetLibraryInfoImpl NoLibrary;
    NoLibrary.disableAllFunctions();
    return TargetLibraryAnalysis(NoLibrary);
  });
  Analyses.registerPass([] {
    return TargetIRAnalysis([](const Function &F) {
      return TargetTransformInfo(GpuTTI(F.getParent()->getDataLayout()));
    });
  });
  Analyses.registerPass([] { return PassInstrumentationAnalysis(); });
  Analyses.registerPass([] { return AssumptionAnalysis(); });
  Analyses.registerPass([] { return BoundedAAAnalysis(); });
  Analyses.registerPass([] { return DominatorTreeAnalysis(); });
  Analyses.registerPass([] { return GpuAAAnalysis(); });
  Analyses.registerPass([] { return LoopAnalysis(); });
  Analyses.registerPass([] { return MemoryDependenceAnalysis(); });
  Analyses.registerPass([] { return OptimizationRemarkEmitterAnalysis(); });
  Analyses.registerPass([] { return PhiValuesAnalysis(); });
  Analyses.registerPass([] { return ScopedNoAliasAA(); });
  Analyses.registerPass([] { return TypeBasedAA(); });
}

/// What nobody has written to a variable is 0 then. LLVM would take it for undefined, and so what
/// is computed of it.
static SmallVector<Instruction *, 8> clearVariables(Function &F) {
  SmallVector<AllocaInst *, 8> Variables;
  for (Instruction &I : F.getEntryBlock())
    if (auto *Variable = dyn_cast<AllocaInst>(&I); Variable && !Variable->isArrayAllocation())
      Variables.push_back(Variable);
  SmallVector<Instruction *, 8> Clears;
  const DataLayout &DL = F.getParent()->getDataLayout();
  for (AllocaInst *Variable : Variables) {
    IRBuilder<> Builder(Variable->getNextNode());
    Clears.push_back(Builder.CreateMemSet(Variable, Builder.getInt8(0),
                                          DL.getTypeAllocSize(Variable->getAllocatedType()),
                                          Variable->getAlign()));
  }
  return Clears;
}

/// The same for vectors that are written element by element, or that a PHI doesn't get on some way.
static bool clearElements(Function &F) {
  bool Changed = false;
  for (Instruction &I : instructions(F)) {
    if (!isa<PHINode, InsertElementInst>(I) || !I.getType()->isVectorTy())
      continue;
    Constant *Zero = Constant::getNullValue(I.getType()->getScalarType());
    for (Use &Operand : I.operands()) {
      auto *Known = dyn_cast<Constant>(Operand);
      if (!Known || Known->getType() != I.getType())
        continue;
      Operand.set(fillUndefined(*Known, *Zero));
      Changed |= Operand != Known;
    }
  }
  return Changed;
}

/// With the casts that they needed.
static void removeClears(ArrayRef<Instruction *> Clears) {
  for (Instruction *Clear : Clears) {
    Value *Pointer = Clear->getOperand(0);
    Clear->eraseFromParent();
    RecursivelyDeleteTriviallyDeadInstructions(Pointer);
  }
}

/// What stands behind a loop computes its addresses of elements itself. When a loop with `a[i] ==
/// x` is unrolled, an `a[i] = y` behind it would choose among addresses, and a variable with such a
/// reader stays in memory. A number can be chosen.
static bool repeatAddresses(Function &F, const LoopInfo &Loops) {
  bool Changed = false;
  SmallVector<GetElementPtrInst *, 16> Addresses;
  for (Instruction &I : instructions(F))
    if (auto *Address = dyn_cast<GetElementPtrInst>(&I);
        Address && isa<AllocaInst>(Address->getPointerOperand()) &&
        !Address->hasAllConstantIndices() && Loops.getLoopFor(Address->getParent()))
      Addresses.push_back(Address);
  for (GetElementPtrInst *Address : Addresses)
    for (Use &U : make_early_inc_range(Address->uses()))
      if (auto *Reader = cast<Instruction>(U.getUser());
          !isa<PHINode>(Reader) && !Loops.getLoopFor(Address->getParent())->contains(Reader)) {
        U = Address->clone();
        cast<Instruction>(U)->insertBefore(Reader);
        Changed = true;
      }
  return Changed;
}

/// Behind `if (i == x)` LLVM would put x in the place of a counter. When the loop is unrolled,
/// `a[i]` is a variable, but `a[x]` isn't. So these comparisons read copies of counters.
static SmallVector<WeakVH, 8> copyCounters(const LoopInfo &Loops) {
  SmallVector<WeakVH, 8> Copies;
  for (const Loop *L : Loops.getLoopsInPreorder())
    for (PHINode &Counter : L->getHeader()->phis())
      for (Use &U : make_early_inc_range(Counter.uses())) {
        auto *Comparison = dyn_cast<ICmpInst>(U.getUser());
        if (!Comparison || !Comparison->isEquality() ||
            isa<Constant>(Comparison->getOperand(1 - U.getOperandNo())))
          continue;
        U = IRBuilder<>(Comparison).CreateUnaryIntrinsic(Intrinsic::ssa_copy, &Counter);
        Copies.push_back(U.get());
      }
  return Copies;
}

static void removeCopies(ArrayRef<WeakVH> Copies) {
  for (const WeakVH &Handle : Copies)
    if (auto *Copy = cast_or_null<Instruction>(Handle)) { // equal ones may be gone
      Copy->replaceAllUsesWith(Copy->getOperand(0));
      Copy->eraseFromParent();
    }
}

bool LLVMNumbering::run(Function &F) {
  const std::vector<Marks> Kept = collectMarks(F);
  bool Changed = turnUniformsToValues(F);
  const SmallVector<Instruction *, 8> Clears = clearVariables(F);
  Changed |= clearElements(F);
  const SmallVector<WeakVH, 8> Copies = copyCounters(Analyses.getResult<LoopAnalysis>(F));
  GVNPass Numbering(GVNOptions().setPRE(false).setLoadPRE(false));
  Changed |= !Numbering.run(F, Analyses).areAllPreserved();
  Changed |= repeatAddresses(F, Analyses.getResult<LoopAnalysis>(F));
  Analyses.clear(); // other passes will change the function before the next run
  removeCopies(Copies);
  removeClears(Clears);
  turnValuesToUniforms(F);
  restoreMarks(Kept);
  return Changed;
}

} // namespace zgpu
