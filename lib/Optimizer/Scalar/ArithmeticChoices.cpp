//===- ArithmeticChoices.cpp - Sums that choose between two values --------===//
//
// Many authors avoid branches, and so choose by arithmetic:
//
//   mix(x, y, step(edge, t))                          =>   t < edge ? x : y
//   x * float(t < edge) + y * (1.0 - float(t < edge))  =>   t < edge ? x : y
//
// A sum is such a choice when the condition, once known, leaves one value of it that is there
// already. To find out, it is computed twice, with 1 and with 0 for the condition. That forgets
// what infinity times 0 is, so all of it must allow that. The result is y itself, where x + (y - x)
// would be rounded twice. It follows from the expression alone, so what is `invariant` may change,
// too: all shaders with the same text get the same bits.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Scalar/Expressions.h"
#include "Optimizer/Scalar/Passes.h"
#include "Optimizer/Support/FastMath.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// How many operations a choice may have on the way to its condition.
static constexpr unsigned Deepest = 4;

static bool isArithmetic(const Instruction &I) {
  return (isSum(I) || I.getOpcode() == Instruction::FMul) && ignoresNaNs(I);
}

/// The condition that V turns into the number 1 or 0; null when V is something else.
static Value *getCondition(Value *V, bool &IsOpposite) {
  Value *Condition;
  IsOpposite = match(V, m_Select(m_Value(Condition), m_AnyZeroFP(), m_FPOne()));
  return IsOpposite || match(V, m_Select(m_Value(Condition), m_FPOne(), m_AnyZeroFP())) ||
                 (match(V, m_UIToFP(m_Value(Condition))) && Condition->getType()->isIntegerTy(1))
             ? Condition
             : nullptr;
}

static Value *multiply(Value *A, Value *B) {
  if (match(A, m_FPOne()) || match(B, m_AnyZeroFP()))
    return B;
  return match(B, m_FPOne()) || match(A, m_AnyZeroFP()) ? A : nullptr;
}

static Value *add(Value *A, Value *B) {
  for (auto [X, Y] : {std::pair(A, B), std::pair(B, A)}) {
    Value *Sum; // x + (sum - x)
    if (match(X, m_AnyZeroFP()))
      return Y;
    if (match(Y, m_FSub(m_Value(Sum), m_Specific(X))))
      return Sum;
  }
  return nullptr;
}

static Value *subtract(Value *A, Value *B) {
  if (match(B, m_AnyZeroFP()))
    return A;
  return A == B || (match(A, m_FPOne()) && match(B, m_FPOne()))
             ? ConstantFP::getNullValue(A->getType())
             : nullptr;
}

/// What V is when Condition is Truth; null when that would have to be computed.
static Value *getKnown(Value *V, const Value *Condition, bool Truth, unsigned Depth = 0) {
  auto *I = dyn_cast<Instruction>(V);
  if (!I || Depth > Deepest)
    return V;
  if (auto *Choice = dyn_cast<SelectInst>(I))
    return Choice->getCondition() != Condition ? V
           : Truth                             ? Choice->getTrueValue()
                                               : Choice->getFalseValue();
  if (isa<UIToFPInst>(I))
    return I->getOperand(0) == Condition ? ConstantFP::get(I->getType(), Truth) : V;
  if (!isArithmetic(*I))
    return V;
  SmallVector<Value *, 3> Known;
  for (Value *Operand : make_range(I->op_begin(), I->op_begin() + (isMultiplyAdd(*I) ? 3 : 2))) {
    Known.push_back(getKnown(Operand, Condition, Truth, Depth + 1));
    if (!Known.back())
      return nullptr;
  }
  if (std::equal(Known.begin(), Known.end(), I->op_begin()))
    return V;
  if (isMultiplyAdd(*I)) {
    Value *Product = multiply(Known[0], Known[1]);
    return Product ? add(Product, Known[2]) : nullptr;
  }
  return I->getOpcode() == Instruction::FMul   ? multiply(Known[0], Known[1])
         : I->getOpcode() == Instruction::FAdd ? add(Known[0], Known[1])
                                               : subtract(Known[0], Known[1]);
}

/// step(a, x) * step(x, b) is 1 where both are.
static Value *joinConditions(Instruction &Product) {
  bool IsOpposite[2];
  Value *Conditions[2];
  for (unsigned N : {0, 1})
    if (!(Conditions[N] = getCondition(Product.getOperand(N), IsOpposite[N])))
      return nullptr;
  IRBuilder<> B(&Product);
  for (unsigned N : {0, 1})
    if (IsOpposite[N])
      Conditions[N] = B.CreateNot(Conditions[N]);
  Type *Ty = Product.getType();
  return B.CreateSelect(B.CreateLogicalAnd(Conditions[0], Conditions[1]), ConstantFP::get(Ty, 1),
                        ConstantFP::getNullValue(Ty));
}

static Value *choose(Instruction &Sum, Value *Condition) {
  Value *Yes = getKnown(&Sum, Condition, true);
  Value *No = Yes ? getKnown(&Sum, Condition, false) : nullptr;
  return No && Yes != &Sum ? IRBuilder<>(&Sum).CreateSelect(Condition, Yes, No) : nullptr;
}

namespace {

class ArithmeticChoices : public FunctionPass {
public:
  static char ID;
  ArithmeticChoices() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Choices by arithmetic"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;

private:
  /// A condition that V depends on as a number, and through how many operations.
  DenseMap<const Value *, std::pair<Value *, unsigned>> Conditions;

  void findCondition(Instruction &I);
};

} // namespace

void ArithmeticChoices::findCondition(Instruction &I) {
  bool IsOpposite;
  if (Value *Condition = getCondition(&I, IsOpposite)) {
    Conditions[&I] = {Condition, 0};
  } else if (!Conditions.empty() && isArithmetic(I)) {
    for (const Value *Operand : I.operand_values())
      if (auto Known = Conditions.find(Operand);
          Known != Conditions.end() && Known->second.second != Deepest) {
        const auto [Condition, Depth] = Known->second;
        Conditions[&I] = {Condition, Depth + 1};
        return;
      }
  }
}

bool ArithmeticChoices::runOnFunction(Function &F) {
  SmallVector<WeakVH, 8> Replaced;
  Conditions.clear();
  for (Instruction &I : instructions(F)) {
    findCondition(I);
    if (I.getType()->isVectorTy() || !isArithmetic(I) || !Conditions.count(&I))
      continue;
    Value *Choice = isSum(I) ? choose(I, Conditions[&I].first) : joinConditions(I);
    if (!Choice)
      continue;
    if (auto *New = dyn_cast<Instruction>(Choice)) {
      New->copyFastMathFlags(&I);
      New->copyMetadata(I);
      findCondition(*New);
    }
    I.replaceAllUsesWith(Choice);
    Replaced.push_back(&I);
  }
  for (WeakVH &I : Replaced)
    if (I)
      RecursivelyDeleteTriviallyDeadInstructions(I);
  return !Replaced.empty();
}

char ArithmeticChoices::ID = 0;
static PassEntry<ArithmeticChoices> Entry("arithmetic-choices", "Choices by arithmetic");

FunctionPass *createArithmeticChoicesPass() { return new ArithmeticChoices; }

} // namespace zgpu
