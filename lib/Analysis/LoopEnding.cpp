#include "Analysis/LoopEnding.h"
#include "Analysis/GpuPredicates.h"
#include "Analysis/LoopRounds.h"
#include "Analysis/UniformityAnalysis.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/KnownBits.h"
#include <cmath>
#include <limits>
#include <type_traits>

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// A loop of so many rounds keeps nobody there for long.
static constexpr unsigned MostRounds = 1 << 16;

/// All that read the same place of a buffer at once get the same.
static bool readsBuffer(const Instruction &I) {
  return isa<LoadInst>(I) && !I.isVolatile() && accessesNamedBuffer(&I);
}

/// Has it the same value in all rounds? Inputs and uniforms are still read from variables.
static bool isSteady(const Value *V, const Loop &L, unsigned Depth = 0) {
  auto *I = dyn_cast<Instruction>(V);
  if (!I || !L.contains(I))
    return true;
  if (Depth == 8 || isa<PHINode>(I) || I->mayHaveSideEffects())
    return false;
  if (auto *Load = dyn_cast<LoadInst>(I)) {
    auto IsChangedBy = [&, Variable = getUnderlyingObject(Load->getPointerOperand()),
                        IsInBuffer = readsBuffer(*Load)](const Instruction &Other) {
      if (IsInBuffer)
        return writesGlobalMemory(&Other) &&
               getAccessedPlace(Other).getSpace() == Load->getPointerAddressSpace();
      auto *Store = dyn_cast<StoreInst>(&Other);
      return Store && getUnderlyingObject(Store->getPointerOperand()) == Variable;
    };
    if (any_of(L.blocks(), [&](const BasicBlock *B) { return any_of(*B, IsChangedBy); }))
      return false;
  }
  return all_of(I->operands(), [&](const Value *Op) { return isSteady(Op, L, Depth + 1); });
}

/// The PHI at the loop's head from which V is computed, with nothing else that changes.
static const PHINode *findCounter(const Value *V, const Loop &L) {
  for (unsigned Depth = 0; Depth < 8; ++Depth) {
    if (auto *Phi = dyn_cast<PHINode>(V))
      return Phi->getParent() == L.getHeader() ? Phi : nullptr;
    auto *I = dyn_cast<Instruction>(V);
    if (!I || !isa<BinaryOperator, CastInst, FreezeInst>(I))
      return nullptr;
    const Value *const First = I->getOperand(0);
    const Value *const Last = I->getOperand(I->getNumOperands() - 1);
    if (First != Last && !isSteady(First, L) && !isSteady(Last, L))
      return nullptr;
    V = isSteady(First, L) ? Last : First;
  }
  return nullptr;
}

/// Does V change in each round by itself? It may do so in a narrow type, and may double.
static bool countsAlone(const Value *V, const Loop &L) {
  const PHINode *const Counter = findCounter(V, L);
  return Counter && all_of(Counter->blocks(), [&](const BasicBlock *From) {
           const Value *const Next = Counter->getIncomingValueForBlock(From);
           return !L.contains(From) || (Next != Counter && findCounter(Next, L) == Counter);
         });
}

/// May V differ between those who are in L? They are in the same round of each loop around it, so
/// its counter doesn't when its start and its steps don't.
static bool differs(const Value *V, const Loop &L, LazyUniformityAnalysis &Known) {
  constexpr unsigned MostSteps = 32;
  auto IsAround = [&](const BasicBlock *Header) {
    const Loop *Around = L.getParentLoop();
    while (Around && Around->getHeader() != Header)
      Around = Around->getParentLoop();
    return Around != nullptr;
  };
  SmallSetVector<const Value *, 8> Seen;
  Seen.insert(V);
  for (unsigned N = 0; N != Seen.size(); ++N) {
    if (!Known.isNotUniform(Seen[N]))
      continue;
    auto *I = dyn_cast<Instruction>(Seen[N]);
    if (N == MostSteps || !I ||
        (!isa<BinaryOperator, CastInst, FreezeInst, PHINode>(I) && !readsBuffer(*I)) ||
        (isa<PHINode>(I) && !IsAround(I->getParent())))
      return true;
    Seen.insert(I->op_begin(), I->op_end());
  }
  return false;
}

/// A comparison that ends a loop by itself, which may only go on when the answer is GoesOn.
struct LoopEnd {
  const CmpInst *Compare;
  bool GoesOn;
};

/// May the loop go on when operand I of its End is Count, and the other one Limit?
template <class Number>
static bool goesOn(const LoopEnd &End, unsigned I, const Number &Count, const Number &Limit) {
  using Comparison = std::conditional_t<std::is_same_v<Number, APFloat>, FCmpInst, ICmpInst>;
  const CmpInst::Predicate Predicate = End.Compare->getPredicate();
  return End.GoesOn == (I == 0 ? Comparison::compare(Count, Limit, Predicate)
                               : Comparison::compare(Limit, Count, Predicate));
}

/// Does the loop go on above the limit, and end below it?
static bool goesDown(const LoopEnd &End, unsigned I) {
  return isa<FCmpInst>(End.Compare) ? goesOn(End, I, APFloat(2.f), APFloat(1.f))
                                    : goesOn(End, I, APInt(32, 2), APInt(32, 1));
}

/// What a float counter does in each round: an opcode and its other operand.
using FloatStep = std::pair<unsigned, const Value *>;

static APFloat change(const APFloat &Count, unsigned Op, const APFloat &By) {
  switch (Op) {
  case Instruction::FAdd:
    return Count + By;
  case Instruction::FSub:
    return Count - By;
  case Instruction::FMul:
    return Count * By;
  default:
    return Count / By;
  }
}

/// What V is when it's computed from numbers alone, which nobody has folded yet; else null.
static Constant *fold(const Value *V, const DataLayout &Layout, unsigned Depth = 0) {
  if (auto *Number = dyn_cast<Constant>(V))
    return const_cast<Constant *>(Number);
  auto *I = dyn_cast<Instruction>(V);
  if (!I || Depth == 8 || !isa<CastInst, BinaryOperator, FreezeInst>(I))
    return nullptr;
  if (isa<FreezeInst>(I))
    return fold(I->getOperand(0), Layout, Depth + 1);
  SmallVector<Constant *, 2> Numbers;
  for (const Value *Op : I->operands())
    if (!Numbers.emplace_back(fold(Op, Layout, Depth + 1)))
      return nullptr;
  return ConstantFoldInstOperands(const_cast<Instruction *>(I), Numbers, Layout);
}

static const Value *foldIfKnown(const Value *V, const Loop &L) {
  const Constant *const Number = fold(V, L.getHeader()->getModule()->getDataLayout());
  return Number ? Number : V;
}

static bool isSum(unsigned Op) { return Op == Instruction::FAdd || Op == Instruction::FSub; }

static constexpr double Endless = std::numeric_limits<double>::infinity();

/// How many steps bring a float from Count to Limit, if it goes there?
static double countSums(const APFloat &Count, const APFloat &Limit, double Step) {
  const double From = Count.convertToDouble(), To = Limit.convertToDouble();
  const int Digits = APFloat::semanticsPrecision(Count.getSemantics());
  const double Smallest = std::numeric_limits<double>::min(); // 0 has no exponent
  const double Largest = std::max({std::abs(From), std::abs(To), Smallest});
  const double Distance = std::ldexp(1, std::ilogb(Largest) + 1 - Digits); // to the next float
  return std::abs(Step) > Distance / 2 ? (To - From) / Step : Endless;
}

/// How many products do? Floats close to 0 may stay as they are when they should get smaller.
static double countProducts(const APFloat &Count, const APFloat &Limit, double Factor) {
  const double Smallest = APFloat::getSmallestNormalized(Count.getSemantics()).convertToDouble();
  const double From = std::abs(Count.convertToDouble()), To = std::abs(Limit.convertToDouble());
  if (!(Factor > 0) || (Factor < 1 && Factor > 0.5 && To < Smallest))
    return Endless;
  return std::log2(std::max(To, Smallest) / From) / std::log2(Factor);
}

/// After how many rounds does End give another answer, when its operand I is Count in the first
/// one, and changes in each?
static double countRounds(const LoopEnd &End, unsigned I, const APFloat &Count,
                          const APFloat &Limit, unsigned Op, const APFloat &By) {
  if (!goesOn(End, I, Count, Limit))
    return 0;
  if (!Count.isFinite() || !Limit.isFinite() || !By.isFinite())
    return Endless;
  double Step = By.convertToDouble();
  APFloat Last = APFloat::getInf(By.getSemantics(), By.isNegative() != (Op == Instruction::FSub));
  if (!isSum(Op)) {
    Step = Op == Instruction::FMul ? Step : 1 / Step;
    Last = Step > 1 ? APFloat::getInf(By.getSemantics(), Count.isNegative())
                    : APFloat::getZero(By.getSemantics(), Count.isNegative());
  }
  if (Step == 0 || goesOn(End, I, Last, Limit))
    return Endless; // it goes away from its limit
  if (isSum(Op))
    return countSums(Count, Limit, Op == Instruction::FSub ? -Step : Step);
  return Count.isZero() ? Endless : countProducts(Count, Limit, Step);
}

/// Is operand I of End a float that changes by the same in each round, up to a steady limit, and
/// the same for all?
static bool isFloatCounter(const LoopEnd &End, unsigned I, const Loop &L,
                           LazyUniformityAnalysis &Known, bool TrustsNumbers) {
  const Value *const Limit = foldIfKnown(End.Compare->getOperand(1 - I), L);
  auto *Counter = dyn_cast<PHINode>(End.Compare->getOperand(I));
  auto *Last = dyn_cast<BinaryOperator>(End.Compare->getOperand(I));
  if (Last) // it's compared behind its step
    Counter = dyn_cast<PHINode>(Last->getOperand(isa<PHINode>(Last->getOperand(1))));
  if (!Counter || Counter->getParent() != L.getHeader())
    return false;
  SmallVector<const Value *, 4> Starts;
  SmallSetVector<FloatStep, 4> Steps;
  for (const BasicBlock *From : Counter->blocks()) {
    const Value *Value = Counter->getIncomingValueForBlock(From);
    if (!L.contains(From)) {
      Starts.push_back(foldIfKnown(Value, L));
      continue;
    }
    auto *Next = dyn_cast<BinaryOperator>(Value);
    if (!Next || !is_contained(Next->operands(), Counter) || (Last && Next != Last))
      return false;
    const bool IsFirst = Next->getOperand(0) == Counter;
    if (Next->getOpcode() == Instruction::FRem || !(IsFirst || Next->isCommutative()))
      return false; // it comes back to where it was
    Steps.insert({Next->getOpcode(), foldIfKnown(Next->getOperand(IsFirst), L)});
  }
  const APFloat *From, *To;
  const bool HasKnownEnds =
      Starts.size() == 1 && match(Starts[0], m_APFloat(From)) && match(Limit, m_APFloat(To));
  SmallVector<const Value *, 4> Ends(Starts);
  Ends.push_back(Limit);
  auto Differs = [&](const Value *V) { return differs(V, L, Known); };
  auto IsNotZero = [](const Value *V) { return match(V, m_NonZeroFP()); };
  const bool MayMultiply = TrustsNumbers || HasKnownEnds || // no product comes from 0, or passes it
                           (goesDown(End, I) ? IsNotZero(Limit) : all_of(Starts, IsNotZero));
  auto MayCount = [&](const FloatStep &Step) {
    const APFloat *By;
    if (!isSum(Step.first) && !MayMultiply)
      return false;
    if (!match(Step.second, m_APFloat(By))) // it's taken for more than 0
      return TrustsNumbers && !Differs(Step.second) && isSteady(Step.second, L) &&
             (!isSum(Step.first) || goesDown(End, I) == (Step.first == Instruction::FSub));
    if (HasKnownEnds)
      return countRounds(End, I, Last ? change(*From, Step.first, *By) : *From, *To, Step.first,
                         *By) <= MostRounds;
    APFloat Most(By->getSemantics(), 1); // what only run time knows isn't taken for more
    for (const Value *V : Ends)
      if (isSum(Step.first) && match(V, m_APFloat(To)))
        Most = maxnum(Most, abs(*To));
    const APFloat Next = change(Most, Step.first, *By);
    const double Size = Most.convertToDouble(), Way = Next.convertToDouble() - Size;
    return std::abs(Way) * MostRounds >= Size && !goesOn(End, I, Next, Most);
  };
  return none_of(Ends, Differs) && all_of(Steps, MayCount) && isSteady(Limit, L);
}

/// What a loop asks when it goes on if Condition is GoesOn: perhaps for the opposite, or by a bool
/// variable.
static Value *findQuestion(Value *Condition, bool &GoesOn) {
  for (;;) {
    Value *Asked;
    ICmpInst::Predicate Predicate;
    if (match(Condition, m_Not(m_Value(Asked))))
      GoesOn = !GoesOn;
    else if (match(Condition, m_ICmp(Predicate, m_ZExt(m_Value(Asked)), m_Zero())) &&
             Asked->getType()->isIntegerTy(1) && ICmpInst::isEquality(Predicate))
      GoesOn = GoesOn == (Predicate == ICmpInst::ICMP_NE);
    else
      return Condition;
    Condition = Asked;
  }
}

/// Finds the comparisons of which each ends the loop by itself, when it goes on if Condition is
/// GoesOn. What many conditions share is Seen once.
static void findEnds(Value *Condition, bool GoesOn, SmallPtrSetImpl<Value *> &Seen,
                     SmallVectorImpl<LoopEnd> &Ends) {
  Condition = findQuestion(Condition, GoesOn);
  if (!Seen.insert(Condition).second)
    return;
  Value *A, *B;
  if (GoesOn ? match(Condition, m_LogicalAnd(m_Value(A), m_Value(B)))
             : match(Condition, m_LogicalOr(m_Value(A), m_Value(B)))) {
    findEnds(A, GoesOn, Seen, Ends);
    findEnds(B, GoesOn, Seen, Ends);
  } else if (auto *Compare = dyn_cast<CmpInst>(Condition)) {
    Ends.push_back({Compare, GoesOn});
  }
}

/// Is operand I of a comparison that each round makes, and that ends the loop by itself, one that
/// IsCounter says?
static bool anyEnd(const Loop &L, const DominatorTree &Tree,
                   function_ref<bool(const LoopEnd &, unsigned I)> IsCounter) {
  SmallVector<BasicBlock *, 4> Exiting, Latches;
  L.getExitingBlocks(Exiting);
  L.getLoopLatches(Latches);
  return any_of(Exiting, [&](const BasicBlock *Block) {
    auto *Branch = dyn_cast<BranchInst>(Block->getTerminator());
    const bool IsInEachRound =
        all_of(Latches, [&](const BasicBlock *Latch) { return Tree.dominates(Block, Latch); });
    if (!Branch || !IsInEachRound)
      return false;
    SmallPtrSet<Value *, 4> Seen;
    SmallVector<LoopEnd, 2> Ends;
    findEnds(Branch->getCondition(), L.contains(Branch->getSuccessor(0)), Seen, Ends);
    return any_of(Ends, [&](const LoopEnd &End) { return IsCounter(End, 0) || IsCounter(End, 1); });
  });
}

/// What an integer is in each round of the loop, if that's known; else null.
static const SCEVAddRecExpr *getSteps(Value *V, const Loop &L, ScalarEvolution &SE) {
  auto *Steps = V->getType()->isIntegerTy() ? dyn_cast<SCEVAddRecExpr>(SE.getSCEV(V)) : nullptr;
  return Steps && Steps->getLoop() == &L ? Steps : nullptr;
}

/// A counter that begins or ends far from 0 may need too many rounds when run time knows the rest.
static bool isFar(const Optional<APInt> &Number, const LoopEnd &End) {
  return Number && (End.Compare->isUnsigned() ? *Number : Number->abs()).ugt(MostRounds);
}

static bool isFarNumber(const Value *V) {
  const APInt *Integer;
  const APFloat *Float;
  return (match(V, m_APInt(Integer)) && Integer->abs().ugt(MostRounds)) ||
         (match(V, m_APFloat(Float)) && std::abs(Float->convertToDouble()) > MostRounds);
}

/// May V be far from 0 when all numbers are small that only run time knows? A quotient may, and an
/// unsigned difference.
static bool mayGetFar(const Value *V, bool IsUnsigned, unsigned Depth = 0) {
  auto *I = dyn_cast<Instruction>(V);
  if (!I || Depth == 8 || !isa<BinaryOperator, CastInst, FreezeInst, SelectInst>(I))
    return Depth != 0 && isFarNumber(V);
  const Value *By;
  const APInt *Number;
  const APFloat *Divisor;
  if (match(I, m_CombineOr(m_FDiv(m_Value(), m_Value(By)), m_IDiv(m_Value(), m_Value(By)))) &&
      (!isa<Constant>(By) ||
       (match(By, m_APFloat(Divisor)) && std::abs(Divisor->convertToDouble()) * MostRounds < 1)))
    return true;
  if (IsUnsigned && (match(I, m_Sub(m_Value(), m_Value())) ||
                     (match(I, m_Add(m_Value(), m_APInt(Number))) && Number->isNegative())))
    return true;
  return !match(I, m_And(m_Value(), m_Value())) && any_of(I->operands(), [&](const Value *Op) {
    return mayGetFar(Op, IsUnsigned, Depth + 1);
  });
}

/// The same for the limit of operand I of End, and for where it begins.
static bool mayGoFar(const LoopEnd &End, unsigned I, const Loop &L) {
  const bool IsUnsigned = End.Compare->isUnsigned();
  const PHINode *const Counter = findCounter(End.Compare->getOperand(I), L);
  return mayGetFar(End.Compare->getOperand(1 - I), IsUnsigned) ||
         (Counter && any_of(Counter->blocks(), [&](const BasicBlock *From) {
            return !L.contains(From) &&
                   mayGetFar(Counter->getIncomingValueForBlock(From), IsUnsigned);
          }));
}

/// Could a counter at operand I of End step over its limit and the end of its type, and begin anew?
/// None stands for what only run time knows: a limit close to 0, and a step of up to a quarter of
/// all numbers.
static bool mayBeginAnew(const LoopEnd &End, unsigned I, const Optional<APInt> &Limit,
                         const Optional<APInt> &Step) {
  const unsigned Bits = End.Compare->getOperand(0)->getType()->getScalarSizeInBits();
  const bool IsSigned = End.Compare->isSigned();
  if (!IsSigned && goesDown(End, I) && !isa<PHINode>(End.Compare->getOperand(I)))
    return true; // `--i > 0u` does so from 0
  const APInt Least = IsSigned ? APInt::getSignedMinValue(Bits) : APInt::getMinValue(Bits);
  const APInt To = Limit ? *Limit : APInt(Bits, 0);
  const APInt Room = goesDown(End, I) ? To - Least : ~Least - To;
  const APInt By = Step ? Step->abs() : APInt::getMaxValue(Bits).lshr(2);
  return Room.ult(goesOn(End, I, To, To) ? By : By - 1);
}

/// What an integer is when it's computed from numbers alone.
static Optional<APInt> getNumber(const Value *V, const DataLayout &Layout) {
  const Constant *const Number = fold(V, Layout);
  if (auto *Known = dyn_cast_or_null<ConstantInt>(Number))
    return Known->getValue();
  if (isa_and_nonnull<UndefValue>(Number)) // of a float that no integer is like
    return APInt::getSignedMaxValue(V->getType()->getScalarSizeInBits());
  const KnownBits Bits = computeKnownBits(V, Layout);
  return Bits.isConstant() ? Optional<APInt>(Bits.getConstant()) : None;
}

/// What V adds to Counter, or takes away.
static const Value *getStep(const Value *V, const PHINode &Counter) {
  const Value *By;
  return match(V, m_CombineOr(m_c_Add(m_Specific(&Counter), m_Value(By)),
                              m_Sub(m_Specific(&Counter), m_Value(By))))
             ? By
             : nullptr;
}

/// Is operand I of End an integer that goes to a steady limit, and the same for all?
static bool isIntegerCounter(const LoopEnd &End, unsigned I, const Loop &L,
                             LazyUniformityAnalysis &Known, bool TrustsNumbers) {
  const Value *const Count = End.Compare->getOperand(I);
  const Value *const Last = End.Compare->getOperand(1 - I);
  const PHINode *const Counter = findCounter(Count, L);
  if (!Counter || (Count != Counter && !getStep(Count, *Counter)) || !isSteady(Last, L))
    return false;
  const DataLayout &Layout = Counter->getModule()->getDataLayout();
  auto IsNear = [&](const Value *V) {
    return !isFar(getNumber(V, Layout), End) && !differs(V, L, Known);
  };
  const Optional<APInt> Limit = getNumber(Last, Layout);
  auto LeadsThere = [&](const Value *Next) {
    const Value *const Step = getStep(Next, *Counter);
    if (!Step || !isSteady(Step, L) || differs(Step, L, Known))
      return false;
    const Optional<APInt> Number = getNumber(Step, Layout); // others are taken for more than 0
    const bool IsNegative = Number && Number->isNegative();
    return (Number ? !Number->isZero() : TrustsNumbers) &&
           goesDown(End, I) == (IsNegative != match(Next, m_Sub(m_Value(), m_Value()))) &&
           !mayBeginAnew(End, I, Limit, Number);
  };
  return IsNear(Last) && all_of(Counter->blocks(), [&](const BasicBlock *From) {
           const Value *const Next = Counter->getIncomingValueForBlock(From);
           return L.contains(From) ? LeadsThere(Next) : IsNear(Next);
         });
}

/// Does the loop end soon whatever an invocation has in its own variables? Where there are many
/// loops, LLVM is only asked for those that are counted soon.
static bool endsForAll(const Loop &L, ScalarEvolution &SE, const DominatorTree &Tree,
                       LazyUniformityAnalysis &Known, bool AreMany, bool TrustsNumbers) {
  const bool AsksLLVM = !AreMany || isCountedAlone(L);
  const unsigned Most = AsksLLVM ? SE.getSmallConstantMaxTripCount(&L) : 0;
  return (Most != 0 && Most <= MostRounds) || anyEnd(L, Tree, [&](const LoopEnd &End, unsigned I) {
           return End.Compare->isRelational() &&
                  (isa<FCmpInst>(End.Compare) ? isFloatCounter : isIntegerCounter)(End, I, L, Known,
                                                                                   TrustsNumbers) &&
                  (TrustsNumbers || !mayGoFar(End, I, L));
         });
}

/// Is there only one way out, and one comparison that decides on it? Then all invocations leave in
/// the same round when it is the same for all.
static bool hasOneEnd(const Loop &L) {
  const BasicBlock *const Last = L.getExitingBlock();
  auto *Branch = Last ? dyn_cast<BranchInst>(Last->getTerminator()) : nullptr;
  bool GoesOn = true;
  return Branch && isa<CmpInst>(findQuestion(Branch->getCondition(), GoesOn));
}

LoopEnding getEnding(const Loop &L, ScalarEvolution &SE, const DominatorTree &Tree,
                     LazyUniformityAnalysis &Known, bool AreMany) {
  if (endsForAll(L, SE, Tree, Known, AreMany, /*TrustsNumbers=*/false))
    return LoopEnding::Ends;
  if (hasOneEnd(L) && endsForAll(L, SE, Tree, Known, AreMany, /*TrustsNumbers=*/true))
    return LoopEnding::EndsForAllOrNobody;
  const bool IsCounted = anyEnd(L, Tree, [&](const LoopEnd &End, unsigned I) {
    Value *const Counter = End.Compare->getOperand(I);
    return isSteady(End.Compare->getOperand(1 - I), L) &&
           (countsAlone(Counter, L) || getSteps(Counter, L, SE));
  });
  return IsCounted ? LoopEnding::Unknown : LoopEnding::MayNotEnd;
}

} // namespace zgpu
