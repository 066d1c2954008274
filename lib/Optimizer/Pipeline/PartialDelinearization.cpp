//===- PartialDelinearization.cpp - No light is computed in the shade -----===//
//
// `colour = shadow * light()` computes the light for nothing where the shadow map says 0. When that
// is much, it moves behind a test:
//
//   %shadow = fsample(..., compared)             %shadow = fsample(..., compared)
//   ... 80 instructions for %light ...           br (%shadow == 0.0), %dst, %skip
//   %p = fmul %shadow, %light              =>  zero_skip:
//                                                ... 80 instructions for %light ...
//                                                %q = fmul %shadow, %light
//                                              zero_skip_dst:
//                                                %p = phi [0.0, ...], [%q, %zero_skip]
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Analysis/UniformityAnalysis.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/Passes.h"
#include "Optimizer/Support/FastMath.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

static cl::opt<bool> Disable("disable-partial-delinearization", cl::Hidden, cl::init(false),
                             cl::desc("Disable Partial Delinearization pass"));
static cl::opt<unsigned> MinInstructions("min-branch-instructions", cl::Hidden, cl::init(50),
                                         cl::desc("Minimum number of instructions to branch on"));

namespace zgpu {

/// Each product costs a walk through its block.
static constexpr unsigned MostRuns = 16;

namespace {

/// Products with one factor, one behind the other.
struct Run {
  Value *Factor = nullptr;
  SmallVector<Instruction *, 4> Products;
};

class PartialDelinearization : public FunctionPass {
public:
  static char ID;
  PartialDelinearization() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Partial Delinearization Pass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<LazyUniformityAnalysis>();
  }
  bool runOnFunction(Function &F) override;

private:
  void followSample(CallInst &Sample);
  Run findRun(Instruction &First) const;
  SmallVector<Instruction *, 64> collectWork(const Run &R);

  /// Instructions that multiply, and the factor that is often 0.
  DenseMap<Instruction *, Value *> Products;
};

} // namespace

//===----------------------------------------------------------------------===//
// Products that are often 0
//===----------------------------------------------------------------------===//

static bool isCompared(const CallInst &Sample) {
  constexpr uint64_t ComparesDepth = 1 << 11;
  auto *Attributes = dyn_cast<ConstantInt>(Sample.getArgOperand(0));
  return Attributes && Attributes->getZExtValue() & ComparesDepth;
}

/// The other factor when I multiplies with V, and 0 times infinity may be 0; else null.
static Value *getOtherFactor(Instruction &I, const Value *V) {
  if (V->getType()->isVectorTy())
    return nullptr;
  if ((I.getOpcode() != Instruction::FMul && getIntrinsicID(&I) != Intrinsic::zgpu_mad) ||
      !ignoresNaNs(I) || (I.getOperand(0) == V) == (I.getOperand(1) == V))
    return nullptr;
  return I.getOperand(I.getOperand(0) == V);
}

void PartialDelinearization::followSample(CallInst &Sample) {
  SmallVector<Value *, 8> Worklist = {&Sample};
  SmallPtrSet<Value *, 16> Seen = {&Sample};
  auto Follow = [&](Instruction *I) {
    if (Seen.insert(I).second)
      Worklist.push_back(I);
  };
  while (!Worklist.empty()) {
    Value *V = Worklist.pop_back_val();
    // Somebody who compares it may have a branch of his own.
    const bool MayTest = none_of(V->users(), [](const User *U) { return isa<CmpInst>(U); });
    for (User *U : V->users()) {
      auto *I = cast<Instruction>(U);
      if (isa<ExtractElementInst>(I) || isa<CastInst>(I))
        Follow(I);
      else if (I->getOpcode() == Instruction::FAdd || I->getOpcode() == Instruction::FMul) {
        // Sums and products of several samples are often 0, too.
        auto IsProduct = [&](Value *Operand) {
          return isa<Instruction>(Operand) && Products.count(cast<Instruction>(Operand));
        };
        if (IsProduct(I->getOperand(0)) && IsProduct(I->getOperand(1))) {
          Follow(I);
          continue;
        }
      }
      if (Value *Other = MayTest ? getOtherFactor(*I, V) : nullptr;
          isa_and_nonnull<Instruction>(Other))
        Products[I] = V;
    }
  }
}

Run PartialDelinearization::findRun(Instruction &First) const {
  Run R;
  R.Factor = Products.lookup(&First);
  auto IsNext = [&](Instruction *I) {
    return I && R.Factor && Products.lookup(I) == R.Factor &&
           !is_contained(R.Products, getOtherFactor(*I, R.Factor));
  };
  for (Instruction *I = &First; IsNext(I); I = I->getNextNode())
    R.Products.push_back(I);
  return R;
}

//===----------------------------------------------------------------------===//
// The work behind them
//===----------------------------------------------------------------------===//

static bool mayMove(const Instruction &I, bool IsUniform, bool IsBeforeWrite) {
  if (isa<PHINode, AllocaInst>(I) || I.mayHaveSideEffects() ||
      (IsBeforeWrite && I.mayReadFromMemory()))
    return false;
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_global_fget_reg:
  case Intrinsic::zgpu_global_iget_reg:
  case Intrinsic::zgpu_global_vec_get_reg:
  case Intrinsic::zgpu_interpolate:
    return false; // they want to stand in the first block
  default:
    return IsUniform || (!isDerivativeIntrinsicCall(&I) && !isSubgroupIntrinsicCall(&I));
  }
}

static bool isFree(const Instruction &I) {
  return isa<ExtractElementInst, InsertElementInst, BitCastInst>(I) || isCreateMapCall(&I);
}

/// All that is only done for the products of R, in order. Empty when it is too little.
SmallVector<Instruction *, 64> PartialDelinearization::collectWork(const Run &R) {
  const bool IsUniform = !getAnalysis<LazyUniformityAnalysis>().isNotUniform(R.Factor);
  SmallPtrSet<const User *, 32> Region(R.Products.begin(), R.Products.end());
  // The addend of a mad is wanted in any case.
  auto IsAddend = [&](const Use &U) -> bool {
    return U.getOperandNo() == 2 && getIntrinsicID(U.getUser()) == Intrinsic::zgpu_mad &&
           is_contained(R.Products, U.getUser());
  };
  SmallVector<Instruction *, 64> Work;
  unsigned Count = 0;
  bool IsBeforeWrite = false;
  BasicBlock &Block = *R.Products.front()->getParent();
  for (auto I = R.Products.front()->getReverseIterator(); ++I != Block.rend();) {
    if (&*I != R.Factor && !I->use_empty() && mayMove(*I, IsUniform, IsBeforeWrite) &&
        all_of(I->uses(),
               [&](const Use &U) { return Region.contains(U.getUser()) && !IsAddend(U); })) {
      Region.insert(&*I);
      Work.push_back(&*I);
      Count += !isFree(*I);
    } else
      IsBeforeWrite |= I->mayWriteToMemory();
  }
  if (Count < MinInstructions)
    Work.clear();
  std::reverse(Work.begin(), Work.end());
  return Work;
}

/// Returns the block with everything behind the products.
static BasicBlock *makeBranch(const Run &R, ArrayRef<Instruction *> Work) {
  Instruction *First = R.Products.front();
  BasicBlock *Head = First->getParent();
  BasicBlock *Next = Head->splitBasicBlock(First, "zero_skip_dst");
  BasicBlock *Skip = BasicBlock::Create(Head->getContext(), "zero_skip", Head->getParent(), Next);

  Instruction *End = BranchInst::Create(Next, Skip);
  for (Instruction *I : Work)
    I->moveBefore(End);
  for (Instruction *Product : R.Products) {
    IRBuilder<> Builder(&Next->front());
    PHINode *Result = Builder.CreatePHI(Product->getType(), 2);
    Result->addIncoming(ConstantFP::get(Product->getType(), 0.0), Head);
    if (Product->getOpcode() == Instruction::FMul) {
      Product->replaceAllUsesWith(Result);
      Product->moveBefore(End);
      Result->addIncoming(Product, Skip);
      continue;
    }
    // The product of a mad, and its sum where the old one was.
    Builder.setFastMathFlags(Product->getFastMathFlags());
    Builder.SetInsertPoint(Product);
    Product->replaceAllUsesWith(Builder.CreateFAdd(Result, Product->getOperand(2)));
    Builder.SetInsertPoint(End);
    Result->addIncoming(Builder.CreateFMul(Product->getOperand(0), Product->getOperand(1)), Skip);
    Product->eraseFromParent();
  }

  Head->getTerminator()->eraseFromParent();
  IRBuilder<> Builder(Head);
  Value *IsZero = Builder.CreateFCmpOEQ(R.Factor, ConstantFP::get(R.Factor->getType(), 0.0));
  Builder.CreateCondBr(IsZero, Next, Skip);
  return Next;
}

bool PartialDelinearization::runOnFunction(Function &F) {
  if (Disable)
    return false;
  Products.clear();
  for (Function &Declaration : *F.getParent())
    if (getIntrinsicID(Declaration) == Intrinsic::zgpu_fsample)
      for (User *U : Declaration.users())
        if (auto *Sample = cast<CallInst>(U); Sample->getFunction() == &F && isCompared(*Sample))
          followSample(*Sample);
  if (Products.empty())
    return false;

  SmallVector<BasicBlock *, 32> Blocks;
  for (BasicBlock &Block : F)
    Blocks.push_back(&Block);
  unsigned Tried = 0;
  bool Changed = false;
  for (BasicBlock *Block : Blocks)
    for (auto I = Block->begin(); I != Block->end() && Tried < MostRuns;) {
      const Run R = findRun(*I);
      if (R.Products.empty()) {
        ++I;
        continue;
      }
      ++Tried;
      const auto Work = collectWork(R);
      if (Work.empty()) {
        I = std::next(R.Products.back()->getIterator());
        continue;
      }
      for (Instruction *Product : R.Products)
        Products.erase(Product);
      Block = makeBranch(R, Work);
      I = Block->begin();
      Changed = true;
    }
  return Changed;
}

char PartialDelinearization::ID = 0;
static PassEntry<PartialDelinearization> Entry("PartialDelinearization",
                                               "Partial Delinearization Pass");

FunctionPass *createPartialDelinearizationPass() { return new PartialDelinearization(); }

} // namespace zgpu
