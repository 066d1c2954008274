//===- Distances.cpp - How far are accesses apart? ------------------------===//

#include "Analysis/AccessPatterns/Distances.h"
#include "Foundation/Intrinsics.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Operator.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

// Subtracts coordinates symbolically, and finds how far an access moves when the neighbouring work
// item makes it. Between two accesses, getDistance calls getDifference for X and for Y: fractions
// are split into a rest and a constant, integers become expressions that are widened and
// subtracted. Between work items, the constructor first settles which id call counts in X and in
// Y; moveToNeighbour then rebuilds an expression with that id one higher, and getWorkItemStep
// subtracts the old expression. What can't be followed comes back as null and is passed on as
// such. The expressions belong to the ScalarEvolution given to the constructor, so results must
// not outlive it.
static double toDouble(APFloat Value) {
  bool LosesInfo;
  // Half and float fit into a double exactly; a wider format is rounded. The call demands
  // LosesInfo, but nobody reads it.
  Value.convert(APFloat::IEEEdouble(), APFloat::rmNearestTiesToEven, &LosesInfo);
  return Value.convertToDouble();
}

Optional<double> getConstantDistance(const SCEV *Distance) {
  // Read as signed: 32 bits that are all set give -1, not 4294967295. Null passes both casts here
  // and ends as None.
  if (auto *Number = dyn_cast_or_null<SCEVConstant>(Distance))
    return Number->getAPInt().roundToDouble(/*isSigned=*/true);
  auto *Unknown = dyn_cast_or_null<SCEVUnknown>(Distance);
  auto *Fraction = Unknown ? dyn_cast<ConstantFP>(Unknown->getValue()) : nullptr;
  return Fraction ? Optional<double>(toDouble(Fraction->getValueAPF())) : None;
}

//===----------------------------------------------------------------------===//
// Differences
//===----------------------------------------------------------------------===//

/// Element i behind null stands for i itself.
static Value *lookThroughAddress(Value *V) {
  // For the address of i32 element i behind null, cast to an integer, this gives i and not the
  // byte address 4 * i. The operator classes match constant expressions as well as instructions.
  auto *Cast = dyn_cast<PtrToIntOperator>(V);
  auto *Address = Cast ? dyn_cast<GEPOperator>(Cast->getPointerOperand()) : nullptr;
  return Address && isa<ConstantPointerNull>(Address->getPointerOperand())
             ? Address->idx_begin()->get()
             : V;
}

/// Scalar evolution calls itself for each operand, so what is too long for the stack stays unknown.
static bool isShort(const Value *V) {
  constexpr unsigned MostParts = 64;
  SmallPtrSet<const Value *, 16> Parts = {V};
  SmallVector<const Value *, 16> Pending = {V};
  while (!Pending.empty()) {
    auto *I = dyn_cast<Instruction>(Pending.pop_back_val());
    // Operands are followed through these kinds only. A load or a call counts as one part,
    // whatever it takes.
    if (!I || !isa<BinaryOperator, CastInst, GetElementPtrInst, SelectInst, PHINode>(I))
      continue;
    for (const Value *Operand : I->operands())
      if (Parts.insert(Operand).second)
        Pending.push_back(Operand);
    // Each value counts once, so a PHI that leads back to itself doesn't keep the walk going.
    if (Parts.size() > MostParts)
      return false;
  }
  return true;
}

const SCEV *AccessDistances::getExpression(Value *V) const {
  V = lookThroughAddress(V);
  // Checked after the address is stripped, so type and length are those of the index. Pointers and
  // fractions have no expression here.
  return V->getType()->isIntegerTy() && isShort(V) ? SE.getSCEV(V) : nullptr;
}

/// The part of V that isn't constant, null when there is none; and the constant part.
static std::pair<Value *, double> splitConstant(Value *V) {
  // V equals the rest plus Sum after each step. For (u + 0.5) - 0.25 the first step makes Sum
  // -0.25, the second 0.25, and then u matches nothing, which gives u and 0.25. Stopping after 16
  // steps keeps that true; the rest is then merely less simple.
  double Sum = 0;
  constexpr unsigned MostSteps = 16;
  for (unsigned Step = 0; Step != MostSteps; ++Step) {
    Value *Rest;
    const APFloat *Number;
    // Two constants both get null as their rest, so getDifference sees equal rests and subtracts
    // the numbers.
    if (match(V, m_APFloat(Number)))
      return {nullptr, Sum + toDouble(*Number)};
    // A sum may have its constant on either side, a difference only on the right: in 0.5 - u the
    // rest would be -u. An extension is dropped without changing Sum, so that u with 16 bits and u
    // extended to 32 end at the same value.
    if (match(V, m_c_FAdd(m_Value(Rest), m_APFloat(Number))))
      Sum += toDouble(*Number);
    else if (match(V, m_FSub(m_Value(Rest), m_APFloat(Number))))
      Sum -= toDouble(*Number);
    else if (!match(V, m_FPExt(m_Value(Rest))))
      break;
    V = Rest;
  }
  return {V, Sum};
}

/// A place of medium precision has 16 bits, and its neighbours, which are computed, often have 32.
const SCEV *AccessDistances::getDifference(Value *A, Value *B) const {
  if (A->getType()->isFloatingPointTy() && B->getType()->isFloatingPointTy()) {
    const auto [RestA, NumberA] = splitConstant(A);
    const auto [RestB, NumberB] = splitConstant(B);
    Type *Wider = A->getType()->getPrimitiveSizeInBits() < B->getType()->getPrimitiveSizeInBits()
                      ? B->getType()
                      : A->getType();
    // The rests have to be the very same value. Scalar evolution has no constants with fractions,
    // so the number is wrapped as an unknown, which getConstantDistance unwraps again. For u
    // extended to 32 bits plus 0.25, against u with 16 bits, it is 0.25 with 32 bits.
    return RestA == RestB ? SE.getUnknown(ConstantFP::get(Wider, NumberA - NumberB)) : nullptr;
  }
  // A fraction against an integer ends here as well, as getExpression gives null for the fraction.
  const SCEV *ExpressionA = getExpression(A), *ExpressionB = getExpression(B);
  if (!ExpressionA || !ExpressionB)
    return nullptr;
  // Operands of a sum need the same type. Extending with the sign keeps a 16-bit -1 at -1 next to
  // a 32-bit index.
  Type *Wider = SE.getWiderType(ExpressionA->getType(), ExpressionB->getType());
  ExpressionA = SE.getNoopOrSignExtend(ExpressionA, Wider);
  ExpressionB = SE.getNoopOrSignExtend(ExpressionB, Wider);
  // getMinusSCEV would look for limits, and for these at all loops in front.
  const SCEV *Difference = SE.getAddExpr(ExpressionA, SE.getNegativeSCEV(ExpressionB));
  return isa<SCEVCouldNotCompute>(Difference) ? nullptr : Difference;
}

AccessDistance AccessDistances::getZero() const {
  const SCEV *Zero = SE.getZero(Type::getInt32Ty(SE.getContext()));
  return {Zero, Zero};
}

bool AccessDistances::isSameDistance(const SCEV *A, const SCEV *B) const {
  // Scalar evolution keeps one object for equal expressions, so the pointers often settle it. The
  // text also matches a 3 of 32 bits with a 3 of 64 bits. Null is the same as nothing, not even as
  // another null.
  return A && B && (A == B || haveSameText(A, B, SE));
}

//===----------------------------------------------------------------------===//
// From access to access
//===----------------------------------------------------------------------===//

AccessDistance AccessDistances::getDistance(const MemAccess &To, const MemAccess &From) const {
  const auto Along = [&](unsigned Dim) {
    const CoordDim &A = To.Coords[Dim], &B = From.Coords[Dim];
    const SCEV *Difference = A.Val && B.Val ? getDifference(A.Val, B.Val) : nullptr;
    // Equal offsets cancel out. If they differ, the coordinates must be exactly equal: the same u
    // with offsets 2 and -1 gives 3 texels, while u + 0.1 against u gives null.
    if (A.TexelOffset == B.TexelOffset)
      return Difference;
    // Nobody knows how many texels a fraction is.
    const Optional<double> Number = getConstantDistance(Difference);
    return Number && *Number == 0
               ? SE.getConstant(Type::getInt32Ty(SE.getContext()), A.TexelOffset - B.TexelOffset,
                                /*isSigned=*/true)
               : nullptr;
  };
  AccessDistance Result = {Along(0), Along(1)};
  if (To.NumDims == 1 && Result.X) // there is only one row
    Result.Y = getZero().Y;
  return Result;
}

DistanceList AccessDistances::computeStepDistances(ArrayRef<MemAccess> Group) const {
  DistanceList Distances;
  for (size_t I = 1; I < Group.size(); ++I)
    Distances.push_back(getDistance(Group[I], Group[I - 1]));
  return Distances;
}

// Entries are numbered as in computeStepDistances, but X at 0, 1, 3 gives 1, 3.
DistanceList AccessDistances::computeDistances(ArrayRef<MemAccess> Group) const {
  DistanceList Distances;
  for (size_t I = 1; I < Group.size(); ++I)
    Distances.push_back(getDistance(Group[I], Group[0]));
  return Distances;
}

//===----------------------------------------------------------------------===//
// From work item to work item
//===----------------------------------------------------------------------===//

static bool asksFor(const Value *V, unsigned ID, unsigned Dim) {
  // An id that nobody asks for is stored as 0. Without this check it would match values that are
  // no intrinsic at all, and the cast below would fail on them.
  if (!ID || getIntrinsicID(V) != ID)
    return false;
  // A call whose dimension isn't constant belongs to no dimension.
  auto *Number = dyn_cast<ConstantInt>(cast<CallBase>(V)->getArgOperand(0));
  return Number && Number->equalsInt(Dim);
}

AccessDistances::AccessDistances(Function &F, ScalarEvolution &SE, bool PrefersLocalIds) : SE(SE) {
  for (unsigned Dim = 0; Dim != Ids.size(); ++Dim) {
    const auto IsAsked = [&](unsigned ID) {
      return any_of(instructions(F), [&](const Instruction &I) { return asksFor(&I, ID, Dim); });
    };
    const bool HasGlobal = IsAsked(Intrinsic::opencl_get_global_id);
    const bool HasLocal = IsAsked(Intrinsic::opencl_get_local_id);
    // Decided for X and Y separately, so one may use local ids and the other global ones. If both
    // are asked for, PrefersLocalIds decides; if neither is, the entry keeps Intrinsic 0.
    if (HasLocal && (PrefersLocalIds || !HasGlobal))
      Ids[Dim] = {Intrinsic::opencl_get_local_id, Dim};
    else if (HasGlobal)
      Ids[Dim] = {Intrinsic::opencl_get_global_id, Dim};
  }
}

bool AccessDistances::WorkItemId::isCalledBy(const SCEV *S) const {
  auto *Unknown = dyn_cast<SCEVUnknown>(S);
  return Unknown && asksFor(Unknown->getValue(), Intrinsic, Dim);
}

bool AccessDistances::WorkItemId::isIn(const SCEV *S) const {
  return SCEVExprContains(S, [&](const SCEV *Part) { return isCalledBy(Part); });
}

/// S as the next work item has it; null when that can't be said.
const SCEV *AccessDistances::moveToNeighbour(const SCEV *S, const WorkItemId &Id) const {
  if (isa<SCEVConstant>(S))
    return S;
  if (Id.isCalledBy(S))
    return SE.getAddExpr(S, SE.getOne(S->getType()));
  // For 4 * x + w this gives 4 * (x + 1) + w. Operands without the id are kept unexamined, so w
  // may be any value here, while w alone has to pass the switch below.
  if (isa<SCEVAddExpr, SCEVMulExpr>(S)) {
    SmallVector<const SCEV *, 4> Operands;
    for (const SCEV *Operand : cast<SCEVNAryExpr>(S)->operands()) {
      Operands.push_back(Id.isIn(Operand) ? moveToNeighbour(Operand, Id) : Operand);
      if (!Operands.back())
        return nullptr;
    }
    return isa<SCEVAddExpr>(S) ? SE.getAddExpr(Operands) : SE.getMulExpr(Operands);
  }
  // Dividend first, then the division: x / 2 becomes (x + 1) / 2 and not x / 2 + 1. A divisor that
  // isn't constant gives null once the dividend has the id.
  if (auto *Quotient = dyn_cast<SCEVUDivExpr>(S)) {
    if (!Id.isIn(Quotient->getLHS()))
      return S;
    const SCEV *Dividend =
        isa<SCEVConstant>(Quotient->getRHS()) ? moveToNeighbour(Quotient->getLHS(), Id) : nullptr;
    return Dividend ? SE.getUDivExpr(Dividend, Quotient->getRHS()) : nullptr;
  }
  auto *Unknown = dyn_cast<SCEVUnknown>(S);
  // These count as equal for both neighbours. Other unknown values, and kinds of expressions not
  // handled above such as casts and recurrences, end as null.
  switch (getIntrinsicID(Unknown ? Unknown->getValue() : nullptr)) {
  case Intrinsic::opencl_get_global_offset:
  case Intrinsic::opencl_get_global_size:
  case Intrinsic::opencl_get_group_id:
  case Intrinsic::opencl_get_local_size:
    return S;
  default:
    return nullptr;
  }
}

const SCEV *AccessDistances::getWorkItemStep(const SCEV *S, const WorkItemId &Id) const {
  const SCEV *Moved = moveToNeighbour(S, Id);
  // For 4 * x + w the rest cancels out and 4 remains; for a constant the step is 0.
  return Moved ? SE.getAddExpr(Moved, SE.getNegativeSCEV(S)) : nullptr;
}

DistanceList AccessDistances::computeWorkItemDistances(ArrayRef<MemAccess> Group) const {
  DistanceList Distances;
  const auto &[IdX, IdY] = Ids;
  // Only here is the list empty for a group that isn't. Otherwise there is one entry for each
  // access, with null where a step isn't known.
  if (!IdX.Intrinsic && !IdY.Intrinsic)
    return Distances;
  const auto Expression = [&](const CoordDim &Coord) {
    return Coord.Val ? getExpression(Coord.Val) : nullptr;
  };
  const SCEV *const Zero = getZero().X;
  for (const MemAccess &Access : Group) {
    const SCEV *X = Expression(Access.Coords[0]), *Y = Expression(Access.Coords[1]);
    AccessDistance Distance;
    // Without an id in X, neighbours there make the same access, so the step is 0 even if the
    // coordinate isn't known.
    if (!IdX.Intrinsic)
      Distance.X = X ? SE.getZero(X->getType()) : Zero;
    else if (X)
      Distance.X = getWorkItemStep(X, IdX);
    if (!IdY.Intrinsic) {
      Distance.Y = Y ? SE.getZero(Y->getType()) : Zero;
    } else {
      // Neighbours in X may read below one another, and those in Y side by side.
      if (X && IdX.Intrinsic && IdY.isIn(X))
        Distance.Y = getWorkItemStep(X, IdY);
      // In a[4 * y + x] both ids are in X, so the steps are 1 in X and, from the lines above, 4 in
      // Y. Here the same is done for an x inside the Y coordinate, whose step replaces the one
      // found in X.
      if (const SCEV *Step = Y && IdX.isIn(Y) ? getWorkItemStep(Y, IdX) : nullptr)
        Distance.X = Step;
      // Comes last, so a known step of Y itself replaces the one taken from X, even when it is 0.
      if (const SCEV *Step = Y ? getWorkItemStep(Y, IdY) : nullptr)
        Distance.Y = Step;
    }
    Distances.push_back(Distance);
  }
  return Distances;
}

} // namespace zgpu
