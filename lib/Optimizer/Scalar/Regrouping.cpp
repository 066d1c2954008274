//===- Regrouping.cpp - What comes late is added last ---------------------===//
//
// People write sums and products in the order of their thoughts. The GPU waits less when the parts
// that are there early are joined first:
//
//   a * b + texture(t, p) * c + d     =>   (d + a * b) + texture(t, p) * c
//
// A product costs nothing when it is added to something, so sums are rows, not trees:
//
//   s + (a * b + c * d)               =>   (s + a * b) + c * d
//
// A factor that all products of a sum have is multiplied once, and so is one that a few uniforms
// have. In a loop, parts that the loop doesn't change are joined with each other, and leave it:
//
//   for (...) s += ray.x * t * 0.5    =>   for (...) s += (ray.x * 0.5) * t
//   for (...) s += a[i] / sum         =>   for (...) s += a[i] * (1 / sum)
//
// With an option the same is done for parts that all fibers share, so that the preamble can take
// them.
//
// An expression is regrouped when
//   1. all of its operations allow it, and stand in one block;
//   2. nobody else reads what is between them;
//   3. another order has an advantage. Otherwise equal expressions would become different ones.
//
//===----------------------------------------------------------------------===//

#include "Analysis/UniformityAnalysis.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/KeptWork.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Scalar/Expressions.h"
#include "Optimizer/Scalar/Passes.h"
#include "Optimizer/Support/InstructionKinds.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::PatternMatch;

static cl::opt<bool>
    RegroupUniform("enable-uniform-reassociate", cl::Hidden, cl::init(false),
                   cl::desc("Enable uniform reassociation in scalar vector reassociate"));

namespace zgpu {

/// Cycles until a result can be read.
enum Latency : unsigned { ArithmeticLatency = 3, FunctionLatency = 10, MemoryLatency = 48 };
/// Differences below this don't count.
static constexpr unsigned Late = 16;

namespace {

/// When a value is there, and how deep the loop is that changes it.
struct Readiness {
  unsigned Cycle = 0, LoopDepth = 0;
};

class ScalarVectorReassociate : public FunctionPass {
public:
  static char ID;
  explicit ScalarVectorReassociate(bool LeavesLoops = true)
      : FunctionPass(ID), LeavesLoops(LeavesLoops) {}
  StringRef getPassName() const override { return "Reassociate Scalar Vector expression"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<LoopInfoWrapperPass>();
    if (RegroupUniform)
      AU.addRequired<UniformityAnalysis>();
    preserveCFG(AU);
  }
  bool runOnFunction(Function &F) override;

private:
  Readiness getReadiness(const Value *V) const;
  void noteReadiness(const Instruction &I);
  void describe(Part &P, const Instruction &Root) const;
  bool isAlone(const Instruction &Root, ArrayRef<Part> Parts) const;
  bool joinEqual(SmallVectorImpl<Part> &Parts, const Instruction &Root, IRBuilder<> &B);
  Value *regroup(SmallVector<Part, 8> Parts, Instruction &Root, FastMathFlags Flags);
  Value *takeOutFactor(SmallVector<Part, 8> Parts, Instruction &Root, FastMathFlags Flags);
  Value *invertDivisor(Instruction &Division);
  Value *note(Value *V);
  Value *emit(ArrayRef<Part> Parts, Instruction &Root, FastMathFlags Flags);
  Value *emitSideBySide(ArrayRef<Part> Parts, Instruction &Root, FastMathFlags Flags);

  const bool LeavesLoops; ///< somebody moves what a loop doesn't change
  DenseMap<const Value *, Readiness> Known;
  const Loop *Around = nullptr; ///< the current block
  unsigned Depth = 0;           ///< of that loop
  UniformityAnalysis *Uniformity = nullptr;
};

} // namespace

//===----------------------------------------------------------------------===//
// When values are there
//===----------------------------------------------------------------------===//

static unsigned getLatency(const Instruction &I) {
  if (auto *Load = dyn_cast<LoadInst>(&I)) // inputs and uniforms wait in registers
    return isa<Constant>(Load->getPointerOperand()) ? 0 : MemoryLatency;
  if (isALUInstruction(I))
    return ArithmeticLatency;
  if (!isa<CallInst>(I))
    return 0;
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_global_fget_reg:
  case Intrinsic::zgpu_global_iget_reg:
    return 0;
  default:
    return I.mayReadOrWriteMemory() ? MemoryLatency : FunctionLatency;
  }
}

/// For a reader in the current block.
Readiness ScalarVectorReassociate::getReadiness(const Value *V) const {
  auto *I = dyn_cast<Instruction>(V);
  if (!I)
    return {};
  Readiness R = Known.lookup(I);
  if (Around && !Around->contains(I)) // it is there when a round begins
    R = {0, std::min(R.LoopDepth, Depth - 1)};
  return R;
}

void ScalarVectorReassociate::noteReadiness(const Instruction &I) {
  Readiness R;
  if (isa<PHINode>(I) || (I.mayReadOrWriteMemory() && !isVariableRead(&I)))
    R.LoopDepth = Depth;
  for (const Value *Operand : I.operands()) {
    const Readiness O = getReadiness(Operand);
    R.Cycle = std::max(R.Cycle, O.Cycle);
    R.LoopDepth = std::max(R.LoopDepth, std::min(O.LoopDepth, Depth));
  }
  if (isa<PHINode>(I) && Around && Around->getHeader() == I.getParent())
    R.Cycle = 0;
  R.Cycle += getLatency(I);
  Known[&I] = R;
}

//===----------------------------------------------------------------------===//
// Expressions
//===----------------------------------------------------------------------===//

/// Two parts are always in the best order.
static bool hasManyParts(const Instruction &Root) {
  return any_of(Root.operands(), [&](const Use &Operand) { return isPartOf(Operand, Root); });
}

void ScalarVectorReassociate::describe(Part &P, const Instruction &Root) const {
  Readiness R = getReadiness(P.V);
  if (P.Factor) {
    const Readiness Other = getReadiness(P.Factor);
    R = {std::max(R.Cycle, Other.Cycle), std::max(R.LoopDepth, Other.LoopDepth)};
  }
  P.IsVarying = LeavesLoops && Depth && R.LoopDepth == Depth;
  if (Uniformity)
    P.IsVarying |= !Uniformity->isUniformOrConstant(P.V) ||
                   (P.Factor && !Uniformity->isUniformOrConstant(P.Factor));
  P.Wait = R.Cycle / Late;
  P.IsProduct = P.Factor || (isSum(Root) && P.V->hasOneUse() &&
                             (match(P.V, m_FMul(m_Value(), m_Value())) ||
                              match(P.V, m_FNeg(m_OneUse(m_FMul(m_Value(), m_Value()))))));
}

Value *ScalarVectorReassociate::note(Value *V) {
  if (auto *I = dyn_cast<Instruction>(V))
    noteReadiness(*I);
  return V;
}

Value *ScalarVectorReassociate::emit(ArrayRef<Part> Parts, Instruction &Root, FastMathFlags Flags) {
  IRBuilder<> B(&Root);
  B.setFastMathFlags(Flags);
  Value *Result = nullptr;
  for (const Part &P : Parts) {
    if (Result && P.Factor && !P.IsNegated) {
      Function *Mad =
          Intrinsic::getDeclaration(Root.getModule(), Intrinsic::zgpu_mad, Root.getType());
      Result = note(B.CreateCall(Mad, {P.V, P.Factor, Result}));
      continue;
    }
    Value *V = P.Factor ? note(B.CreateFMul(P.V, P.Factor)) : P.V;
    if (!Result)
      Result = P.IsNegated ? note(B.CreateFNeg(V)) : V;
    else
      Result = note(!isSum(Root)  ? B.CreateFMul(Result, V)
                    : P.IsNegated ? B.CreateFSub(Result, V)
                                  : B.CreateFAdd(Result, V));
  }
  return Result;
}

/// Is nothing else to be added or multiplied when the last parts of a long row arrive? Then each
/// operation waits for the one before.
bool ScalarVectorReassociate::isAlone(const Instruction &Root, ArrayRef<Part> Parts) const {
  constexpr size_t LongRow = 8, FewOthers = 3;
  if (LeavesLoops || Parts.size() < LongRow ||
      (!isSum(Root) && Root.getType()->getScalarType()->isHalfTy())) // it may overflow on its way
    return false;
  unsigned Last = 0;
  for (const Part &P : Parts)
    Last = std::max(Last, P.Wait);
  const auto NumOthers = count_if(make_range(Root.getParent()->begin(), Root.getIterator()),
                                  [&](const Instruction &I) {
                                    return (isSum(I) || I.getOpcode() == Instruction::FMul) &&
                                           getReadiness(&I).Cycle / Late >= Last;
                                  });
  return size_t(NumOthers) < FewOthers * Parts.size();
}

/// Four sums or products that run side by side. Later passes would make a single one of them again,
/// if they could.
Value *ScalarVectorReassociate::emitSideBySide(ArrayRef<Part> Parts, Instruction &Root,
                                               FastMathFlags Flags) {
  constexpr unsigned NumRows = 4;
  SmallVector<Part, 8> Shares[NumRows];
  for (const auto &P : enumerate(Parts))
    Shares[P.index() % NumRows].push_back(P.value());
  Value *Rows[NumRows];
  for (unsigned I = 0; I != NumRows; ++I)
    Rows[I] = emit(Shares[I], Root, Flags);
  IRBuilder<> B(&Root);
  Flags.setAllowReassoc(false);
  B.setFastMathFlags(Flags);
  auto Join = [&](Value *First, Value *Second) {
    return note(isSum(Root) ? B.CreateFAdd(First, Second) : B.CreateFMul(First, Second));
  };
  return Join(Join(Rows[0], Rows[1]), Join(Rows[2], Rows[3]));
}

/// Is a product read by one product at most? Sums take it into themselves. One that a whole shader
/// reads is asked about at each of its readers, so it isn't followed to all of them.
static bool isMultipliedOnce(const Instruction &Product) {
  constexpr unsigned MostReaders = 64;
  unsigned NumReaders = 0, NumProducts = 0;
  for (const User *U : Product.users()) {
    auto *Reader = cast<Instruction>(U);
    NumProducts += !mayRegroup(*Reader) || !isSum(*Reader) || isMultiplyAdd(*Reader);
    if (++NumReaders > MostReaders || NumProducts > 1)
      return false;
  }
  return true;
}

/// What P multiplies.
static SmallVector<Value *, 4> getFactors(const Part &P, const Instruction &Root) {
  SmallVector<Value *, 4> Factors, Stack = {P.V};
  if (P.Factor)
    Stack.push_back(P.Factor);
  while (!Stack.empty()) {
    auto *I = dyn_cast<Instruction>(Stack.back());
    Value *V = Stack.pop_back_val();
    const bool IsProduct = I && I->getOpcode() == Instruction::FMul && isMultipliedOnce(*I) &&
                           I->getParent() == Root.getParent() && mayRegroup(*I);
    if (IsProduct)
      Stack.append(I->op_begin(), I->op_end());
    else
      Factors.push_back(V);
  }
  return Factors;
}

/// Does a sum stand on the right of another one, and begin with a product? That costs an addition.
static bool addsProducts(const Instruction &Root) {
  SmallVector<const Instruction *, 8> Stack = {&Root};
  while (!Stack.empty()) {
    const Instruction *Sum = Stack.pop_back_val();
    for (const Use &Operand : Sum->operands())
      if (isPartOf(Operand, *Sum))
        Stack.push_back(cast<Instruction>(Operand));
    if (isMultiplyAdd(*Sum) || !isPartOf(Sum->getOperand(1), *Sum))
      continue;
    const Value *First = Sum->getOperand(1);
    while (isPartOf(First, *Sum))
      First = cast<Instruction>(First)->getOperand(isMultiplyAdd(*First) ? 2 : 0);
    if (match(First, m_OneUse(m_FMul(m_Value(), m_Value()))))
      return true;
  }
  return false;
}

/// a * b + a * c + a * d + a * e + x + x + x = a * (b + c + d + e) + 3 * x. For uniforms only: an
/// addition can read two of them, and a product that is added only one.
bool ScalarVectorReassociate::joinEqual(SmallVectorImpl<Part> &Parts, const Instruction &Root,
                                        IRBuilder<> &B) {
  constexpr unsigned Few = 3;
  if (LeavesLoops || !isSum(Root) || Parts.size() <= Few)
    return false;
  SmallVector<Part, 8> Joined;
  SmallVector<SmallVector<Value *, 4>, 8> Factors;
  MapVector<Value *, unsigned> Counts;
  for (const Part &P : Parts) {
    Factors.push_back(P.IsNegated ? SmallVector<Value *, 4>() : getFactors(P, Root));
    const bool IsJoined = Factors.back().size() == 1 ||
                          (Factors.back().size() == 2 && all_of(Factors.back(), isVariableRead));
    if (!IsJoined)
      Factors.back().clear();
    for (Value *V : Factors.back())
      ++Counts[V];
  }
  for (const auto &[Shared, Count] : Counts) {
    if (Count <= Few || isa<Constant>(Shared))
      continue;
    Value *Sum = nullptr;
    unsigned Single = 0;
    for (SmallVector<Value *, 4> &Row : Factors) {
      if (!is_contained(Row, Shared))
        continue;
      Value *Other = Row.size() == 1 ? nullptr : Row[0] == Shared ? Row[1] : Row[0];
      Single += !Other;
      if (Other)
        Sum = Sum ? note(B.CreateFAdd(Sum, Other)) : Other;
      Row = {nullptr};
    }
    if (Single) {
      Value *Times = ConstantFP::get(Root.getType(), Single);
      Sum = Sum ? note(B.CreateFAdd(Sum, Times)) : Times;
    }
    if (Sum) // else others have taken all products with it
      Joined.push_back({Shared, false, Sum});
  }
  if (Joined.empty())
    return false;
  for (unsigned N = 0; N != Parts.size(); ++N)
    if (Factors[N].size() != 1 || Factors[N][0])
      Joined.push_back(Parts[N]);
  Parts.assign(Joined.begin(), Joined.end());
  return true;
}

/// What takes Root's place; null when its order is the best one.
Value *ScalarVectorReassociate::regroup(SmallVector<Part, 8> Parts, Instruction &Root,
                                        FastMathFlags Flags) {
  IRBuilder<> B(&Root);
  B.setFastMathFlags(Flags);
  const bool HasJoined = joinEqual(Parts, Root, B);
  for (Part &P : Parts)
    describe(P, Root);
  // A single one has nobody to be joined with.
  if (count_if(Parts, [](const Part &P) { return !P.IsVarying; }) < 2)
    for (Part &P : Parts)
      P.IsVarying = true;
  auto GetKey = [](const Part &P) { return std::make_pair(P.IsVarying, P.Wait); };
  auto IsEarlier = [&](const Part &A, const Part &B) { return GetKey(A) < GetKey(B); };
  bool IsBest = !HasJoined && is_sorted(Parts, IsEarlier);
  stable_sort(Parts, IsEarlier);
  // The sum begins with what is no product: then all products are a part of an addition.
  auto First = find_if(Parts, [&](const Part &P) {
    return IsEarlier(Parts[0], P) || (!P.IsProduct && !P.IsNegated);
  });
  const bool BeginsLater = First != Parts.end() && !IsEarlier(Parts[0], *First);
  // Equal sums are joined before the last run of this pass. Taken apart, they would differ.
  if (!LeavesLoops && isSum(Root))
    IsBest &= (!BeginsLater || First == Parts.begin()) && !addsProducts(Root);
  if (IsBest)
    return isAlone(Root, Parts) ? emitSideBySide(Parts, Root, Flags) : nullptr;
  if (BeginsLater)
    std::rotate(Parts.begin(), First, First + 1);
  return isAlone(Root, Parts) ? emitSideBySide(Parts, Root, Flags) : emit(Parts, Root, Flags);
}

/// a.x * s * b.x + a.y * s * b.y = (a.x * b.x + a.y * b.y) * s. Not for halves: the sum may be
/// infinite when s is small.
Value *ScalarVectorReassociate::takeOutFactor(SmallVector<Part, 8> Parts, Instruction &Root,
                                              FastMathFlags Flags) {
  constexpr unsigned FewestFactors = 3; // others save too little
  if (!isSum(Root) || Root.getType()->getScalarType()->isHalfTy())
    return nullptr;
  SmallVector<SmallVector<Value *, 4>, 8> Factors;
  for (const Part &P : Parts) {
    Factors.push_back(getFactors(P, Root));
    if (Factors.back().size() < FewestFactors)
      return nullptr;
  }
  auto Common = find_if(Factors[0], [&](Value *V) {
    return !isa<Constant>(V) && all_of(Factors, [&](auto &Row) { return is_contained(Row, V); });
  });
  if (Common == Factors[0].end())
    return nullptr;
  Value *Taken = *Common;
  IRBuilder<> B(&Root);
  B.setFastMathFlags(Flags);
  for (unsigned N = 0; N != Parts.size(); ++N) {
    SmallVector<Value *, 4> &Rest = Factors[N];
    Rest.erase(find(Rest, Taken));
    Value *V = Rest[0];
    for (Value *Factor : makeArrayRef(Rest).drop_front().drop_back())
      V = note(B.CreateFMul(V, Factor));
    Parts[N] = {V, Parts[N].IsNegated, Rest.back()};
  }
  return note(B.CreateFMul(emit(Parts, Root, Flags), Taken));
}

/// A reciprocal takes as long as ten additions. 9.8 / (6.28 / x) needs none, and one that a loop
/// doesn't change leaves it. Null for other divisions.
Value *ScalarVectorReassociate::invertDivisor(Instruction &Division) {
  Value *X, *Y, *Inner, *Root;
  const APFloat *Number;
  const Type &Type = *Division.getType();
  if (!match(&Division, m_FDiv(m_Value(X), m_Value(Y))) || !(Type.isFloatTy() || Type.isHalfTy()) ||
      !Division.hasAllowReciprocal() || !Division.hasAllowReassoc())
    return nullptr;
  IRBuilder<> B(&Division);
  B.setFastMathFlags(Division.getFastMathFlags());
  if (match(Y, m_FDiv(m_APFloat(Number), m_Value(Inner))) && Number->isNormal() &&
      cast<Instruction>(Y)->hasAllowReciprocal()) {
    APFloat Inverse(Number->getSemantics(), 1);
    Inverse.divide(*Number, APFloat::rmNearestTiesToEven);
    if (Inverse.isNormal())
      return note(
          B.CreateFMul(note(B.CreateFMul(X, ConstantFP::get(X->getType(), Inverse))), Inner));
  }
  auto IsVarying = [&](const Value *V) { return getReadiness(V).LoopDepth == Depth; };
  if (!Depth || isa<Constant>(Y) || !IsVarying(X) || IsVarying(Y))
    return nullptr;
  const bool IsByRoot =
      Division.hasAllowContract() && match(Y, m_Intrinsic<Intrinsic::sqrt>(m_Value(Root)));
  Function *Invert = Intrinsic::getDeclaration(
      Division.getModule(), IsByRoot ? Intrinsic::zgpu_rsq : Intrinsic::zgpu_rcp, Y->getType());
  return note(B.CreateFMul(X, note(B.CreateCall(Invert, IsByRoot ? Root : Y))));
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

bool ScalarVectorReassociate::runOnFunction(Function &F) {
  const LoopInfo &Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  Uniformity = RegroupUniform ? &getAnalysis<UniformityAnalysis>() : nullptr;
  bool Changed = false;
  for (BasicBlock *BB : ReversePostOrderTraversal<Function *>(&F)) {
    Around = Loops.getLoopFor(BB);
    Depth = Around ? Around->getLoopDepth() : 0;
    for (Instruction &I : make_early_inc_range(*BB)) {
      noteReadiness(I);
      if (Value *New = LeavesLoops ? invertDivisor(I) : nullptr) {
        I.replaceAllUsesWith(New);
        I.eraseFromParent();
        Changed = true;
        continue;
      }
      const bool IsRoot =
          mayRegroup(I) && !(I.hasOneUse() && isPartOf(&I, *cast<Instruction>(I.user_back())));
      if (!IsRoot || !hasManyParts(I))
        continue;
      FastMathFlags Flags;
      const SmallVector<Part, 8> Parts = flatten(I, Flags);
      Value *New = takeOutFactor(Parts, I, Flags);
      if (!New)
        New = regroup(Parts, I, Flags);
      if (!New)
        continue;
      I.replaceAllUsesWith(New);
      eraseExpression(I);
      Changed = true;
    }
  }
  release(Known);
  return Changed;
}

char ScalarVectorReassociate::ID = 0;

static PassEntry<ScalarVectorReassociate> Entry("scalarvector-reassociate",
                                                "Reassociate Scalar Vector expression");

FunctionPass *createScalarVectorReassociatePass(bool LeavesLoops) {
  return new ScalarVectorReassociate(LeavesLoops);
}

} // namespace zgpu
