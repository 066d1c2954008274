//===- ShortChoices.cpp - A row of choices waits less ---------------------===//
//
// Shaders count what is lit, weaken what isn't, and look for what is nearest:
//
//   if (lit) sum += 1.0;      select lit, (sum + 1.0), sum  =>  sum + (select lit, 1.0, 0.0)
//   if (far) light *= 0.5;    select far, (light * 0.5), light  =>  light * (select far, 0.5, 1.0)
//   if (d < best) best = d;   select (d < best), d, best  =>  min(d, best)
//
// In a row of them, each then waits for one operation of the one before. LLVM's combiner does the
// same for sums of variables. A minimum takes the other value for a NaN, as such a choice does when
// `best` is a number. It is one when the search begins with one.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Scalar/Passes.h"
#include "Optimizer/Support/CallBuilder.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// Null when Choice isn't one of these.
static Value *chooseNumber(SelectInst &Choice) {
  for (unsigned N : {1, 2}) {
    auto *Sum = dyn_cast<BinaryOperator>(Choice.getOperand(N));
    Constant *Number;
    if (!Sum || !Sum->hasOneUse() ||
        !match(Sum, m_BinOp(m_Specific(Choice.getOperand(3 - N)), m_Constant(Number))) ||
        (Sum->getOpcode() != Instruction::FAdd && Sum->getOpcode() != Instruction::FMul))
      continue;
    Constant *None = Sum->getOpcode() == Instruction::FAdd && Sum->hasNoSignedZeros()
                         ? ConstantFP::getNullValue(Sum->getType())
                         : ConstantExpr::getBinOpIdentity(Sum->getOpcode(), Sum->getType());
    Constant *Ways[] = {None, None};
    Ways[N - 1] = Number;
    Sum->moveBefore(&Choice);
    Sum->setOperand(1, IRBuilder<>(Sum).CreateSelect(Choice.getCondition(), Ways[0], Ways[1]));
    Sum->setHasNoNaNs(false); // it was computed, but not always read
    Sum->setHasNoInfs(false);
    return Sum;
  }
  return nullptr;
}

/// `d < best ? d : best`, with the parts in their places; null when Choice is something else.
struct Search {
  Value *Found = nullptr, *Best = nullptr;
  Intrinsic::ID Kind = Intrinsic::zgpu_min;

  explicit Search(SelectInst &Choice) {
    auto *Comparison = dyn_cast<FCmpInst>(Choice.getCondition());
    if (!Comparison || Comparison->isEquality())
      return;
    FCmpInst::Predicate Order = Comparison->getPredicate();
    Value *Taken = Choice.getTrueValue(), *Kept = Choice.getFalseValue();
    if (FCmpInst::isUnordered(Order)) {
      Order = FCmpInst::getInversePredicate(Order);
      std::swap(Taken, Kept);
    }
    if (Comparison->getOperand(0) == Kept)
      Order = FCmpInst::getSwappedPredicate(Order);
    const bool IsLess = Order == FCmpInst::FCMP_OLT || Order == FCmpInst::FCMP_OLE;
    const bool IsGreater = Order == FCmpInst::FCMP_OGT || Order == FCmpInst::FCMP_OGE;
    if ((!IsLess && !IsGreater) || !is_contained(Comparison->operands(), Taken) ||
        !is_contained(Comparison->operands(), Kept))
      return;
    Found = Taken;
    Best = Kept;
    Kind = IsLess ? Intrinsic::zgpu_min : Intrinsic::zgpu_max;
  }
};

using Values = SmallPtrSet<Value *, 16>;

/// Is V never a NaN? What has been asked about already is none if nothing else is.
static bool isNumber(Value *V, const Values &Numbers, Values &Asked) {
  constexpr unsigned Most = 32;
  const APFloat *Number;
  if (match(V, m_APFloat(Number)))
    return !Number->isNaN();
  if (Numbers.count(V) || !Asked.insert(V).second)
    return true;
  if (Asked.size() > Most)
    return false;
  auto IsNumber = [&](Value *Way) { return isNumber(Way, Numbers, Asked); };
  if (auto *Phi = dyn_cast<PHINode>(V))
    return all_of(Phi->incoming_values(), IsNumber);
  auto *Choice = dyn_cast<SelectInst>(V);
  if (!Choice)
    return false;
  const Search S(*Choice);
  return S.Best ? IsNumber(S.Best)
                : IsNumber(Choice->getTrueValue()) && IsNumber(Choice->getFalseValue());
}

static Value *takeNearest(SelectInst &Choice, Values &Numbers) {
  const Search S(Choice);
  if (!S.Found || Choice.getType()->isVectorTy())
    return nullptr;
  // What comes from memory says nothing about the sign of a zero, but its comparison does.
  auto *Computed = dyn_cast<FPMathOperator>(S.Found);
  if (Computed ? !Computed->hasNoSignedZeros()
               : !cast<FCmpInst>(Choice.getCondition())->hasAllowReassoc())
    return nullptr;
  Values Asked;
  if (!isNumber(S.Best, Numbers, Asked))
    return nullptr;
  IRBuilder<> B(&Choice);
  Value *Nearest = createCall(B, S.Kind, {Choice.getType()}, {S.Found, S.Best});
  Numbers.insert(Nearest);
  return Nearest;
}

namespace {

class ShortChoices : public FunctionPass {
public:
  static char ID;
  ShortChoices() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Choices that wait less"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }

  bool runOnFunction(Function &F) override {
    bool Changed = false;
    Values Numbers;
    for (Instruction &I : make_early_inc_range(instructions(F))) {
      auto *Choice = dyn_cast<SelectInst>(&I);
      Value *New = Choice ? chooseNumber(*Choice) : nullptr;
      if (Choice && !New)
        New = takeNearest(*Choice, Numbers);
      if (!New)
        continue;
      Choice->replaceAllUsesWith(New);
      Choice->eraseFromParent();
      Changed = true;
    }
    return Changed;
  }
};

} // namespace

char ShortChoices::ID = 0;
static PassEntry<ShortChoices> Entry("short-choices", "Choices that wait less");

FunctionPass *createShortChoicesPass() { return new ShortChoices; }

} // namespace zgpu
