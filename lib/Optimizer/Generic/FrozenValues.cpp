//===- FrozenValues.cpp - Floats that no integer can hold, and quotients --===//
//
//   %i = fptoui float %x to i32   =>   %i = fptoui float %x to i32
//                                      %f = freeze i32 %i
//
// `uint(-15.0)` has any value in a shader, and many that make noise ask for it. So has the smallest
// integer divided by -1, a quotient with 0, and the fifth element of a vector. LLVM takes them for
// undefined, and with a branch on it all that the shader writes, as soon as the operands turn out
// to be constant. So these values are frozen while functions are inlined and loops are unrolled.
// Behind that they thaw, since nothing looks for them below a `freeze`. LLVM's combiner may move a
// `freeze` to the operands, so our front ends don't rely on it for quotients: they never divide by
// 0, nor the smallest integer by -1 (Frontend/Builder/BinaryOperators.cpp). Others' IR may.
//
// A vector without a fifth element stays as it is when somebody writes that. LLVM would lose it
// all, so a `select` keeps the old one meanwhile.
//
//===----------------------------------------------------------------------===//

#include "Foundation/IRExtensions.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/IR/ValueHandle.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// Is there a result whatever is divided by V?
static bool isSafeDivisor(const Value *V, bool IsSigned) {
  auto *Known = dyn_cast<Constant>(V);
  auto *Vector = dyn_cast<FixedVectorType>(V->getType());
  auto IsSafe = [&](const Constant *Element) {
    auto *Number = dyn_cast_or_null<ConstantInt>(Element);
    return Number && !Number->isZero() && !(IsSigned && Number->isMinusOne());
  };
  if (!Known || !Vector)
    return IsSafe(Known);
  return all_of(seq(0u, Vector->getNumElements()),
                [&](unsigned I) { return IsSafe(Known->getAggregateElement(I)); });
}

static bool isConversion(const Value *V) { return isa<FPToSIInst, FPToUIInst>(V); }

/// A vector may not have this element.
static bool isChosenElement(const Instruction &I) {
  auto *Element = dyn_cast<ExtractElementInst>(&I);
  return Element && !isa<Constant>(Element->getIndexOperand());
}

static bool isDivision(const Value *V) {
  auto *I = dyn_cast<Instruction>(V);
  return I && I->isIntDivRem();
}

static bool mayBeUndefined(const Instruction &I) {
  const bool IsSigned = I.getOpcode() == Instruction::SDiv || I.getOpcode() == Instruction::SRem;
  return isConversion(&I) || (isDivision(&I) && !isSafeDivisor(I.getOperand(1), IsSigned));
}

/// What a quotient is divided by. The front end takes 1 in the place of 0.
static const Value *getDivisor(const Value *Quotient) {
  const Value *Divisor = cast<Instruction>(Quotient)->getOperand(1);
  match(Divisor, m_Select(m_Value(), m_One(), m_Value(Divisor)));
  return Divisor;
}

/// Is V divided by a variable that nobody has written on some way, or by what is computed of it?
/// The combiner computes what reads a PHI on each way.
static bool mayMissDivisor(const Value *V) {
  constexpr unsigned MostValues = 16;
  if (!isDivision(V))
    return false;
  SmallSetVector<const Value *, MostValues> Seen;
  Seen.insert(getDivisor(V));
  for (unsigned I = 0; I != Seen.size() && I != MostValues; ++I) {
    if (isa<UndefValue>(Seen[I]))
      return true;
    auto *Computed = dyn_cast<Instruction>(Seen[I]);
    if (Computed && (isa<PHINode, SelectInst>(Computed) || Computed->isCast() ||
                     Computed->isBinaryOp() || Computed->isUnaryOp()))
      Seen.insert(Computed->op_begin(), Computed->op_end());
  }
  return false;
}

/// The question about Divisor again, now about Settled. No deeper than what the front end asks.
static Value *askAgain(Value *Question, const Value *Divisor, Value *Settled, IRBuilder<> &Builder,
                       unsigned Levels = 2) {
  if (auto *Compare = dyn_cast<ICmpInst>(Question); Compare && Compare->getOperand(0) == Divisor)
    return Builder.CreateICmp(Compare->getPredicate(), Settled, Compare->getOperand(1));
  auto *Both = dyn_cast<BinaryOperator>(Question);
  if (!Both || !Both->isBitwiseLogicOp() || !Levels)
    return Question;
  return Builder.CreateBinOp(Both->getOpcode(),
                             askAgain(Both->getOperand(0), Divisor, Settled, Builder, Levels - 1),
                             askAgain(Both->getOperand(1), Divisor, Settled, Builder, Levels - 1));
}

/// A variable without a value could be 0 when it is divided by, though it wasn't when the front end
/// compared it. So both see the same one.
static bool settleDivisor(Value *Quotient) {
  if (!mayMissDivisor(Quotient))
    return false;
  auto *Choice = dyn_cast<SelectInst>(cast<Instruction>(Quotient)->getOperand(1));
  Value *Divisor;
  if (!Choice || !match(Choice, m_Select(m_Value(), m_One(), m_Value(Divisor))) ||
      isa<FreezeInst>(Divisor))
    return false;
  IRBuilder<> Builder(Choice);
  Value *Settled = Builder.CreateFreeze(Divisor);
  Choice->setCondition(askAgain(Choice->getCondition(), Divisor, Settled, Builder));
  Choice->setFalseValue(Settled);
  return true;
}

static bool isFrozenForCombiner(const Value *V) { return isConversion(V) || mayMissDivisor(V); }

/// LLVM takes no sum or product of floats for undefined, since it may be no number. Frozen by the
/// combiner, which freezes what an element is computed from, a product can't be part of a sum.
static bool isFloatArithmetic(const Value *V) {
  auto *I = dyn_cast<FPMathOperator>(V);
  return I && isa<UnaryOperator, BinaryOperator>(V) && !I->hasNoNaNs() && !I->hasNoInfs();
}

bool thawValue(Instruction &I, bool ForCombiner) {
  auto *Frozen = dyn_cast<FreezeInst>(&I);
  if (!Frozen)
    return false;
  Value *V = Frozen->getOperand(0);
  if (auto *Known = dyn_cast<Constant>(V))
    V = fillUndefined(*Known, *Constant::getNullValue(V->getType()->getScalarType()));
  else if (!(isa<ExtractElementInst>(V) || isDivision(V) || isConversion(V) ||
             isFloatArithmetic(V)) ||
           (ForCombiner && isFrozenForCombiner(V)))
    return false;
  Frozen->replaceAllUsesWith(V);
  Frozen->eraseFromParent();
  return true;
}

/// The combiner knows how exact `float(int(x))` is.
static bool isOnlyRounded(const Instruction &I) {
  return isConversion(&I) &&
         all_of(I.users(), [](const User *U) { return isa<SIToFPInst, UIToFPInst>(U); });
}

static bool isChosenWrite(const Value &V) {
  return isa<InsertElementInst>(V) && !isa<Constant>(cast<Instruction>(V).getOperand(2));
}

/// Without the `freeze` it would be a comparison of the shader's own, which must stay: behind it
/// the index is limited to the last element.
static bool isGuard(const SelectInst &Choice) {
  auto *Write = dyn_cast<InsertElementInst>(Choice.getTrueValue());
  if (!Write || !isChosenWrite(*Write) || Choice.getFalseValue() != Write->getOperand(0))
    return false;
  const auto Index = m_Specific(Write->getOperand(2));
  ICmpInst::Predicate Predicate;
  return match(Choice.getCondition(), m_ICmp(Predicate, m_Freeze(Index), m_ConstantInt())) &&
         Predicate == ICmpInst::ICMP_ULT;
}

/// Only for functions that are called: nobody else's indices become constant that early, and the
/// comparison hinders jump threading.
static bool guardWrite(Instruction &I) {
  auto *Vector = dyn_cast<FixedVectorType>(I.getType());
  if (!Vector || !isChosenWrite(I) || I.getFunction()->use_empty() ||
      all_of(I.users(), [](const User *U) {
        auto *Choice = dyn_cast<SelectInst>(U);
        return Choice && isGuard(*Choice);
      }))
    return false;
  Value *Index = I.getOperand(2);
  if (!isUIntN(Index->getType()->getIntegerBitWidth(), Vector->getNumElements()))
    return false;
  IRBuilder<> Builder(I.getNextNode());
  Value *Exists = Builder.CreateICmpULT(
      Builder.CreateFreeze(Index), ConstantInt::get(Index->getType(), Vector->getNumElements()));
  Value *Guard = Builder.CreateSelect(Exists, &I, I.getOperand(0));
  I.replaceUsesWithIf(Guard, [&](const Use &U) { return U.getUser() != Guard; });
  return true;
}

bool freezeValue(Instruction &I, bool WithElements) {
  if (WithElements && guardWrite(I))
    return true;
  if (!(mayBeUndefined(I) || (WithElements && isChosenElement(I))) ||
      all_of(I.users(), [](const User *U) { return isa<FreezeInst>(U); }))
    return false;
  // The combiner freezes what is divided in the place of the quotient. LLVM then takes this one for
  // superfluous, though the smallest integer divided by -1 still is undefined to it.
  if (isDivision(&I))
    for (Use &Operand : I.operands())
      if (auto *Inner = dyn_cast<FreezeInst>(Operand))
        Operand.set(Inner->getOperand(0));
  auto *Frozen = new FreezeInst(&I, "", I.getNextNode());
  I.replaceUsesWithIf(Frozen, [&](const Use &U) { return U.getUser() != Frozen; });
  return true;
}

static void removeGuard(SelectInst &Guard) {
  Value *Exists = Guard.getCondition();
  Guard.replaceAllUsesWith(Guard.getTrueValue());
  Guard.eraseFromParent();
  RecursivelyDeleteTriviallyDeadInstructions(Exists);
}

static bool thawValues(Function &F, bool ForCombiner) {
  // Guards go before anything thaws: they are known by their `freeze`.
  SmallVector<SelectInst *, 4> Guards;
  SmallVector<WeakVH, 16> Frozen;
  for (Instruction &I : instructions(F))
    if (isa<FreezeInst>(I))
      Frozen.push_back(&I);
    else if (auto *Choice = dyn_cast<SelectInst>(&I); Choice && ForCombiner && isGuard(*Choice))
      Guards.push_back(Choice);
  for (SelectInst *Guard : Guards)
    removeGuard(*Guard);
  bool Changed = !Guards.empty();
  for (Value *V : Frozen) {
    if (!V)
      continue;
    Changed |= settleDivisor(cast<FreezeInst>(V)->getOperand(0));
    Changed |= thawValue(*cast<Instruction>(V), ForCombiner);
  }
  return Changed;
}

namespace {

enum class Step { Freeze, FreezeForCombiner, ThawForCombiner, Thaw };

class FrozenValues : public FunctionPass {
public:
  static char ID;
  explicit FrozenValues(Step What = Step::Freeze) : FunctionPass(ID), What(What) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override {
    if (What == Step::ThawForCombiner || What == Step::Thaw)
      return thawValues(F, /*ForCombiner=*/What == Step::ThawForCombiner);
    bool Changed = false;
    for (Instruction &I : make_early_inc_range(instructions(F)))
      if (What == Step::Freeze)
        Changed |= freezeValue(I);
      else
        Changed |=
            settleDivisor(&I) || (isFrozenForCombiner(&I) && !isOnlyRounded(I) && freezeValue(I));
    return Changed;
  }

private:
  const Step What;
};

} // namespace

char FrozenValues::ID = 0;
static PassEntry<FrozenValues> Entry("frozen-values", "What has no result has some value");

FunctionPass *createFreezeValuesPass() { return new FrozenValues; }
FunctionPass *createFreezeForCombinerPass() { return new FrozenValues(Step::FreezeForCombiner); }
FunctionPass *createThawValuesPass(bool ForCombiner) {
  return new FrozenValues(ForCombiner ? Step::ThawForCombiner : Step::Thaw);
}

} // namespace zgpu
