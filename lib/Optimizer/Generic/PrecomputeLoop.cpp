//===- PrecomputeLoop.cpp - Tables for what a counter determines ----------===//
//
// An integer that a loop computes from its counter and constants only has known values:
//
//   %a = mul i32 %i, %i                  @tx = private constant [100 x i32] [...]
//   %b = urem i32 %a, 17             =>  %txgep = getelementptr @tx, 0, %i
//   store %b                             store (load %txgep)
//
// An expression gets a table when
//   1. its loop counts from a constant to a constant by constant steps, at most 1,024 numbers;
//   2. it has that one counter, and operations that can't fail;
//   3. its operations cost more than a load.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/IR/ValueHandle.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace llvm::PatternMatch;

static cl::opt<bool> Disable("disable-pcle", cl::Hidden, cl::init(false),
                             cl::desc("Disable Precomputing Loop Expressions"));

namespace zgpu {

/// A load from a table costs as much as so many additions.
static constexpr unsigned WorthOfTable = 8;
static constexpr int64_t LongestTable = 1024;
/// All tables of a function together.
static constexpr int64_t MostElements = 4096;
/// Longer expressions are left alone: each value of the counter would compute all of it.
static constexpr unsigned LongestExpression = 64;

namespace {

/// What a counter goes through: Start, Start + Step, ... below Bound.
struct Range {
  int64_t Start, Bound, Step;
};

/// An expression and all that it computes, operands first. The counter isn't among them.
struct Expression {
  PHINode *Counter = nullptr;
  SmallVector<BinaryOperator *, 16> Operations;
  unsigned Cost = 0;
};

class PrecomputeLoop : public FunctionPass {
public:
  static char ID;
  PrecomputeLoop() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Precomputing Loop Expressions"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveLoopForms(AU);
    AU.addRequired<LoopInfoWrapperPass>();
  }
  bool runOnFunction(Function &F) override;

private:
  SmallVector<WeakVH, 8> findExpressions() const;
  Optional<Expression> analyse(BinaryOperator &Root) const;

  SmallMapVector<PHINode *, Range, 4> Counters;
};

} // namespace

//===----------------------------------------------------------------------===//
// Counters
//===----------------------------------------------------------------------===//

static Optional<std::pair<PHINode *, Range>> findCounter(const Loop &L) {
  BasicBlock *Header = L.getHeader(), *Latch = L.getLoopLatch(), *Before = L.getLoopPreheader();
  auto *Branch = Latch ? dyn_cast<BranchInst>(Latch->getTerminator()) : nullptr;
  CmpInst::Predicate Predicate;
  Value *Next, *Counter;
  const APInt *Bound, *Step, *Start;
  if (!Before || !Branch || !Branch->isConditional() || Branch->getSuccessor(0) != Header ||
      !match(Branch->getCondition(), m_ICmp(Predicate, m_Value(Next), m_APInt(Bound))) ||
      (Predicate != CmpInst::ICMP_SLT && Predicate != CmpInst::ICMP_ULT) ||
      !match(Next, m_c_Add(m_Value(Counter), m_APInt(Step))) || Bound->getBitWidth() > 32)
    return None;
  auto *Phi = dyn_cast<PHINode>(Counter);
  if (!Phi || Phi->getParent() != Header || Phi->getIncomingValueForBlock(Latch) != Next ||
      !match(Phi->getIncomingValueForBlock(Before), m_APInt(Start)))
    return None;
  const Range R = {Start->getSExtValue(), Bound->getSExtValue(), Step->getSExtValue()};
  // The last addition mustn't wrap, nor a number count as a large one without a sign.
  if (R.Step <= 0 || R.Bound <= R.Start || R.Bound - R.Start > LongestTable ||
      R.Bound - 1 + R.Step > maxIntN(Bound->getBitWidth()) ||
      (Predicate == CmpInst::ICMP_ULT && R.Start < 0))
    return None;
  return std::make_pair(Phi, R);
}

//===----------------------------------------------------------------------===//
// Expressions
//===----------------------------------------------------------------------===//

/// 0 for operations that no table holds.
static unsigned getCost(const Value &V) {
  auto *I = dyn_cast<BinaryOperator>(&V);
  if (!I || !I->getType()->isIntegerTy() || I->getType()->getIntegerBitWidth() > 32)
    return 0;
  switch (I->getOpcode()) {
  case Instruction::Add:
  case Instruction::Sub:
  case Instruction::Shl:
  case Instruction::AShr:
  case Instruction::And:
  case Instruction::Or:
  case Instruction::Xor:
    return 1;
  case Instruction::Mul:
  case Instruction::UDiv:
  case Instruction::SDiv:
  case Instruction::URem:
  case Instruction::SRem:
    return 3;
  default:
    return 0;
  }
}

/// None unless Root depends on one counter only and costs more than a table.
Optional<Expression> PrecomputeLoop::analyse(BinaryOperator &Root) const {
  Expression E;
  SmallPtrSet<Value *, 16> Seen;
  SmallVector<std::pair<BinaryOperator *, unsigned>, 16> Path = {{&Root, 0}};
  Seen.insert(&Root);
  while (!Path.empty()) {
    auto &[I, Operand] = Path.back();
    if (Operand == 2) {
      E.Operations.push_back(I);
      E.Cost += getCost(*I);
      Path.pop_back();
      continue;
    }
    Value *V = I->getOperand(Operand++);
    if (isa<ConstantInt>(V) || !Seen.insert(V).second)
      continue;
    if (auto *Phi = dyn_cast<PHINode>(V); Phi && Counters.count(Phi) && !E.Counter)
      E.Counter = Phi;
    else if (getCost(*V) && Seen.size() <= LongestExpression)
      Path.push_back({cast<BinaryOperator>(V), 0});
    else
      return None;
  }
  if (!E.Counter || E.Cost < WorthOfTable)
    return None;
  return E;
}

/// Everything that is computed from counters and read by something else, the last ones first.
SmallVector<WeakVH, 8> PrecomputeLoop::findExpressions() const {
  SmallSetVector<Value *, 32> Computed;
  for (const auto &[Phi, R] : Counters)
    Computed.insert(Phi);
  auto IsKnown = [&](const Use &Operand) {
    return isa<ConstantInt>(Operand) || Computed.count(Operand);
  };
  for (unsigned Next = 0; Next != Computed.size(); ++Next) // a user joins behind its last operand
    for (User *U : Computed[Next]->users())
      if (getCost(*U) && all_of(U->operands(), IsKnown))
        Computed.insert(U);
  SmallVector<WeakVH, 8> Found;
  for (Value *V : reverse(Computed))
    if (isa<BinaryOperator>(V) && any_of(V->users(), [&](User *U) { return !Computed.count(U); }))
      Found.push_back(V);
  return Found;
}

//===----------------------------------------------------------------------===//
// Tables
//===----------------------------------------------------------------------===//

/// The GPU's result in the width of the operation. What the program mustn't do gives some number.
static APInt compute(unsigned Opcode, const APInt &A, const APInt &B) {
  const unsigned Shift = B.getZExtValue() & (A.getBitWidth() == 32 ? 31 : 15);
  const bool Overflows = A.isMinSignedValue() && B.isAllOnes();
  switch (Opcode) {
  case Instruction::Add:
    return A + B;
  case Instruction::Sub:
    return A - B;
  case Instruction::Mul:
    return A * B;
  case Instruction::And:
    return A & B;
  case Instruction::Or:
    return A | B;
  case Instruction::Xor:
    return A ^ B;
  case Instruction::Shl:
    return A.shl(std::min(Shift, A.getBitWidth()));
  case Instruction::AShr:
    return A.ashr(std::min(Shift, A.getBitWidth()));
  case Instruction::UDiv:
    return B.isZero() ? B : A.udiv(B);
  case Instruction::URem:
    return B.isZero() ? A : A.urem(B);
  case Instruction::SDiv:
    return B.isZero() ? B : Overflows ? A : A.sdiv(B);
  default:
    return B.isZero() ? A : Overflows ? APInt(A.getBitWidth(), 0) : A.srem(B);
  }
}

static Constant *buildTable(const Expression &E, const Range &R) {
  Type *Element = E.Operations.back()->getType();
  SmallVector<Constant *, 64> Elements(R.Bound - R.Start, ConstantInt::get(Element, 0));
  DenseMap<const Value *, APInt> Known;
  auto GetValue = [&](const Value *V) {
    auto *Number = dyn_cast<ConstantInt>(V);
    return Number ? Number->getValue() : Known.lookup(V);
  };
  for (int64_t V = R.Start; V < R.Bound; V += R.Step) {
    Known[E.Counter] = APInt(E.Counter->getType()->getIntegerBitWidth(), V, /*isSigned=*/true);
    for (const BinaryOperator *I : E.Operations)
      Known[I] = compute(I->getOpcode(), GetValue(I->getOperand(0)), GetValue(I->getOperand(1)));
    Elements[V - R.Start] = ConstantInt::get(Element, Known[E.Operations.back()]);
  }
  return ConstantArray::get(ArrayType::get(Element, Elements.size()), Elements);
}

static Value *readTable(const Expression &E, const Range &R) {
  BinaryOperator *Root = E.Operations.back();
  Constant *Values = buildTable(E, R);
  auto *Table = new GlobalVariable(*Root->getModule(), Values->getType(), /*isConstant=*/true,
                                   GlobalValue::PrivateLinkage, Values, "tx");
  IRBuilder<> Builder(Root);
  Value *Index = Builder.CreateSExt(E.Counter, Builder.getInt32Ty());
  if (R.Start)
    Index = Builder.CreateSub(Index, Builder.getInt32(R.Start));
  Value *Address =
      Builder.CreateGEP(Values->getType(), Table, {Builder.getInt32(0), Index}, "txgep");
  return Builder.CreateLoad(Root->getType(), Address, "txld");
}

bool PrecomputeLoop::runOnFunction(Function &F) {
  LoopInfo &Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  Counters.clear();
  if (Disable || Loops.empty())
    return false;
  for (const Loop *L : Loops.getLoopsInPreorder())
    if (auto Counter = findCounter(*L))
      Counters.insert(*Counter);
  if (Counters.empty())
    return false;

  int64_t Room = MostElements;
  for (WeakVH &Handle : findExpressions()) {
    auto *Root = cast_or_null<BinaryOperator>(Handle); // null when it only served another one
    Optional<Expression> E = Root ? analyse(*Root) : None;
    if (!E)
      continue;
    const Range &R = Counters.find(E->Counter)->second;
    if (R.Bound - R.Start > Room)
      continue;
    Room -= R.Bound - R.Start;
    Root->replaceAllUsesWith(readTable(*E, R));
    RecursivelyDeleteTriviallyDeadInstructions(Root);
  }
  return Room != MostElements;
}

char PrecomputeLoop::ID = 0;
static PassEntry<PrecomputeLoop> Entry("precompute-loop-expr", "Precomputing Loop Expressions");

FunctionPass *createPrecomputeLoopPass() { return new PrecomputeLoop(); }

} // namespace zgpu
