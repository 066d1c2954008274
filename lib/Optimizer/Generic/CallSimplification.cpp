//===- CallSimplification.cpp - Calls that a shorter operation can replace ===//
//
// LLVM's combiner knows what `fmul x, 0.0` is, and asks here about our intrinsics:
//
//   mad(x, 0.0, y)                       =>  y
//   mad(x, 1.0, y)                       =>  fadd x, y
//   mad(x * 2.0, 3.0, y)                 =>  mad(x, 6.0, y)
//   clamp(clamp(x))                      =>  clamp(x)
//   clamp(fptrunc x)                     =>  fptrunc(clamp(x))
//   absneg(x + 0.0, 0)                   =>  absneg(x, 0)
//   umin(x, x)                           =>  x
//   max(fpext x, fpext y)                =>  fpext(max(x, y))
//   min(uitofp i8 x, 300.0)              =>  uitofp i8 x
//   f322u16(pow(uitofp n, 2.2))          =>  f322u16(exp2(log2(uitofp n) * 2.2))
//   subgroup.shuffle(local id, n, ...)   =>  n, when a sub-group holds the whole work group
//
//===----------------------------------------------------------------------===//

#include "Optimizer/Generic/CallSimplification.h"
#include "Analysis/KnownBits.h"
#include "Foundation/Context.h"
#include "Foundation/GpuFolder.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/TargetTriple.h"
#include "Optimizer/Support/CallBuilder.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

static bool mayRegroupFactors(const Instruction &I) {
  return I.hasAllowReassoc() && I.hasNoNaNs() && I.hasNoInfs();
}

/// Our own front ends write `nsz` only where NaNs don't matter.
static bool mayLoseNaNs(const CallInst &Call) {
  return Call.hasNoNaNs() || (Call.hasNoSignedZeros() && isOwnGraphicsModule(Call.getModule()));
}

/// Whether the chip rounds the product or not: with such factors there is nothing to round.
static Value *simplifyMultiplyAdd(CallInst &Call) {
  Value *A = Call.getArgOperand(0), *B = Call.getArgOperand(1), *C = Call.getArgOperand(2);
  if (isa<Constant>(A))
    std::swap(A, B);
  auto *Factor = dyn_cast<Constant>(B);
  const bool IgnoresZeroSign = Call.hasNoSignedZeros();
  if (!Factor) {
    if (!IgnoresZeroSign || !match(C, m_AnyZeroFP()))
      return nullptr;
    return BinaryOperator::CreateFMulFMF(A, B, &Call);
  }
  if (match(Factor, m_AnyZeroFP())) // infinity times 0 is no number
    return IgnoresZeroSign && mayLoseNaNs(Call) ? C : nullptr;
  if (match(Factor, m_FPOne()))
    return BinaryOperator::CreateFAddFMF(A, C, &Call);
  if (match(Factor, m_SpecificFP(-1.0)))
    return BinaryOperator::CreateFSubFMF(C, A, &Call);
  if (auto *Other = dyn_cast<Constant>(A); Other && Call.hasAllowReassoc())
    if (Constant *Product = foldFloatBinaryOp(Instruction::FMul, Other, Factor))
      return BinaryOperator::CreateFAddFMF(Product, C, &Call);
  Value *X;
  Constant *Inner;
  if (match(A, m_OneUse(m_FMul(m_Value(X), m_Constant(Inner)))) && mayRegroupFactors(Call) &&
      mayRegroupFactors(*cast<Instruction>(A)))
    if (Constant *Product = foldFloatBinaryOp(Instruction::FMul, Inner, Factor);
        Product && Product->isNormalFP()) {
      auto *New = cast<CallInst>(Call.clone());
      New->setArgOperand(0, X);
      New->setArgOperand(1, Product);
      return New;
    }
  return nullptr;
}

/// The instruction that computes a float can clamp it as well.
static Value *simplifyClamp(CallInst &Call) {
  Value *X = Call.getArgOperand(0), *Wide;
  if (getIntrinsicID(X) == Intrinsic::zgpu_clamp)
    return X;
  if (!match(X, m_OneUse(m_FPTrunc(m_Value(Wide)))) || !Wide->getType()->isFloatTy() ||
      !Call.getType()->isHalfTy())
    return nullptr;
  auto *Narrow = cast<CastInst>(X)->clone();
  Narrow->setOperand(0, createLike(Call, Intrinsic::zgpu_clamp, {Wide->getType()}, {Wide}));
  return Narrow;
}

/// x + 0.0 differs from x in the sign of a zero only, and that doesn't matter here.
static Value *simplifySign(CallInst &Call) {
  constexpr uint64_t ClearSign = 0, SetSign = 2;
  Value *X;
  if (!match(Call.getArgOperand(0), m_FAdd(m_Value(X), m_PosZeroFP())) ||
      !(match(Call.getArgOperand(1), m_SpecificInt(ClearSign)) ||
        match(Call.getArgOperand(1), m_SpecificInt(SetSign))))
    return nullptr;
  auto *New = cast<CallInst>(Call.clone());
  New->setArgOperand(0, X);
  return New;
}

/// The library's power takes dozens of instructions. Where 16 bits are left of a power that may be
/// approximate, two functions of the GPU do.
static Value *simplifyPower(CallInst &Conversion) {
  auto *Power = dyn_cast<CallInst>(Conversion.getArgOperand(0));
  const Function *Callee = Power ? Power->getCalledFunction() : nullptr;
  const APFloat *Exponent;
  // 0 to the power 0 is 1, but its logarithm says nothing.
  if (!Callee || !Callee->getName().startswith("_Z8__cl_powff") || !Power->hasOneUse() ||
      !Power->hasApproxFunc() || !match(Power->getArgOperand(0), m_UIToFP(m_Value())) ||
      !match(Power->getArgOperand(1), m_APFloat(Exponent)) || !Exponent->isFiniteNonZero())
    return nullptr;
  IRBuilder<> Builder(&Conversion);
  FastMathFlags Flags = Power->getFastMathFlags();
  Flags.setNoInfs(false); // the logarithm of 0
  Builder.setFastMathFlags(Flags);
  Value *Log = Builder.CreateUnaryIntrinsic(llvm::Intrinsic::log2, Power->getArgOperand(0));
  Value *Result = Builder.CreateUnaryIntrinsic(llvm::Intrinsic::exp2,
                                               Builder.CreateFMul(Power->getArgOperand(1), Log));
  auto *New = cast<CallInst>(Conversion.clone());
  New->setArgOperand(0, Result);
  // Now LLVM sees that nobody needs the call.
  Power->setDoesNotAccessMemory();
  Power->setDoesNotThrow();
  Power->addFnAttr(Attribute::WillReturn);
  return New;
}

/// Does the lane with number n run the invocation with local id n? Then the work group has one
/// dimension and no second sub-group.
static bool isLocalIdOfLane(const Value *V) {
  const unsigned ID = getIntrinsicID(V);
  if (ID != Intrinsic::opencl_get_local_linear_id &&
      !(ID == Intrinsic::opencl_get_local_id &&
        match(cast<CallInst>(V)->getArgOperand(0), m_Zero())))
    return false;
  const Module &M = *cast<Instruction>(V)->getModule();
  const NamedMDNode *Size = M.getNamedMetadata(ModuleName::WorkgroupNumThreads);
  if (!Size || !Size->getNumOperands() || Size->getOperand(0)->getNumOperands() < 3)
    return false;
  uint64_t Dimensions[3];
  for (unsigned I = 0; I != 3; ++I) {
    auto *Number = mdconst::dyn_extract_or_null<ConstantInt>(Size->getOperand(0)->getOperand(I));
    if (!Number)
      return false;
    Dimensions[I] = Number->getZExtValue();
  }
  constexpr unsigned LargestGroup = 64;
  unsigned Lanes;
  if (!getSubgroupSize(M, Lanes))
    Lanes /= 2; // perhaps two waves, perhaps one
  return Dimensions[0] <= std::min(LargestGroup, Lanes) && Dimensions[1] == 1 && Dimensions[2] == 1;
}

/// Lanes exchange half of the bits when the value was widened before, and widen them afterwards.
static Value *shuffleNarrow(CallInst &Call) {
  enum : unsigned { ValueOperand = 0, DefaultOperand = 3, LaneOperand = 5 };
  auto *Cast = dyn_cast<CastInst>(Call.getArgOperand(ValueOperand));
  Type *Narrow = Cast ? Cast->getSrcTy() : nullptr;
  if (!Cast || Call.getArgOperand(DefaultOperand) != Cast ||
      (!Narrow->isIntegerTy(16) && !Narrow->isIntegerTy(32) && !Narrow->isHalfTy() &&
       !Narrow->isFloatTy()) ||
      Narrow->getScalarSizeInBits() >= Cast->getType()->getScalarSizeInBits())
    return nullptr;
  SmallVector<Value *, 6> Operands(Call.args());
  Operands[ValueOperand] = Operands[DefaultOperand] = Cast->getOperand(0);
  CallInst *New = createLike(Call,
                             Narrow->isFloatingPointTy() ? Intrinsic::zgpu_subgroup_fshuffle
                                                         : Intrinsic::zgpu_subgroup_ishuffle,
                             {Narrow, Narrow, Narrow, Operands[LaneOperand]->getType()}, Operands);
  return CastInst::Create(Cast->getOpcode(), New, Cast->getType());
}

/// Operands: value, index, cluster, default, mode, lane.
static Value *simplifyShuffle(CallInst &Call) {
  constexpr uint64_t Indexed = 5;
  if (Value *Narrow = shuffleNarrow(Call))
    return Narrow;
  Value *Shuffled = Call.getArgOperand(0), *Index = Call.getArgOperand(1);
  if (!match(Call.getArgOperand(4), m_SpecificInt(Indexed)))
    return nullptr;
  Value *Default = Call.getArgOperand(3);
  if ((Shuffled == Default || isa<UndefValue>(Default)) && Index == Call.getArgOperand(5))
    return Shuffled;
  return Index->getType() == Call.getType() && isLocalIdOfLane(Shuffled) ? Index : nullptr;
}

/// A limit that the other operand never reaches, or always does.
static Value *simplifyFloatLimit(CallInst &Call) {
  const bool IsMax = getIntrinsicID(&Call) == Intrinsic::zgpu_max;
  Value *X = Call.getArgOperand(0), *Other = Call.getArgOperand(1);
  if (isa<Constant>(X))
    std::swap(X, Other);
  const APFloat *Limit;
  if (!match(Other, m_APFloat(Limit)) || Limit->isNaN())
    return nullptr;
  if (Limit->isInfinity()) {
    if (Limit->isNegative() != IsMax)
      return Other;
    return mayLoseNaNs(Call) ? X : nullptr;
  }
  Value *Number;
  if (!match(X, m_UIToFP(m_Value(Number))))
    return nullptr;
  APFloat Largest(Limit->getSemantics());
  Largest.convertFromAPInt(APInt::getMaxValue(Number->getType()->getScalarSizeInBits()),
                           /*IsSigned=*/false, APFloat::rmNearestTiesToEven);
  if (*Limit >= Largest)
    return IsMax ? Other : X;
  return Limit->isZero() || Limit->isNegative() ? IsMax ? X : Other : nullptr;
}

/// V before it was widened, or a number with no more digits than it needs. The GPU takes the
/// smallest halves for 0.
static Value *getNarrow(Value *V) {
  Value *Narrow;
  const APFloat *Number;
  if (match(V, m_OneUse(m_FPExt(m_Value(Narrow)))))
    return Narrow;
  if (!match(V, m_APFloat(Number)))
    return nullptr;
  APFloat Half = *Number;
  bool LosesDigits;
  Half.convert(APFloat::IEEEhalf(), APFloat::rmNearestTiesToEven, &LosesDigits);
  if (LosesDigits || Half.isDenormal())
    return nullptr;
  return ConstantFP::get(V->getType()->getWithNewType(Type::getHalfTy(V->getContext())), Half);
}

/// Functions that give a half for halves don't need them as floats. One conversion is left. fract()
/// is none of them: that of -0.0001 has more digits.
static Value *narrowOperands(CallInst &Call) {
  SmallVector<Value *, 3> Operands;
  for (Value *Operand : Call.args()) {
    Operands.push_back(getNarrow(Operand));
    if (!Operands.back() || Operands.back()->getType() != Operands.front()->getType())
      return nullptr;
  }
  if (!Call.hasOneUse() || all_of(Operands, [](const Value *V) { return isa<Constant>(V); }))
    return nullptr;
  Type *T = Operands.front()->getType();
  return new FPExtInst(createLike(Call, getIntrinsicID(&Call), {T}, Operands), Call.getType());
}

static Value *simplifyByKind(CallInst &Call) {
  switch (getIntrinsicID(&Call)) {
  case Intrinsic::zgpu_mad:
    return simplifyMultiplyAdd(Call);
  case Intrinsic::zgpu_clamp:
    return simplifyClamp(Call);
  case Intrinsic::zgpu_absneg:
    return simplifySign(Call);
  case Intrinsic::tessaly_f322u16:
    return simplifyPower(Call);
  case Intrinsic::opencl_get_local_id: // in a dimension that the work group doesn't have
    return gpuKnownBits(&Call, Call.getModule()->getDataLayout()).isZero()
               ? Constant::getNullValue(Call.getType())
               : nullptr;
  case Intrinsic::zgpu_max:
  case Intrinsic::zgpu_min:
    if (Value *Simpler = simplifyFloatLimit(Call))
      return Simpler;
    [[fallthrough]];
  case Intrinsic::zgpu_imax:
  case Intrinsic::zgpu_imin:
  case Intrinsic::zgpu_umax:
  case Intrinsic::zgpu_umin:
    if (Call.getArgOperand(0) == Call.getArgOperand(1))
      return Call.getArgOperand(0);
    return simplifyIntegerCall(Call);
  case Intrinsic::zgpu_subgroup_fshuffle:
  case Intrinsic::zgpu_subgroup_ishuffle:
    return simplifyShuffle(Call);
  default:
    return simplifyIntegerCall(Call);
  }
}

Value *simplifyGpuCall(CallInst &Call) {
  if (Value *Simpler = simplifyByKind(Call))
    return Simpler;
  switch (getIntrinsicID(&Call)) {
  case Intrinsic::zgpu_clamp:
  case Intrinsic::zgpu_fceil:
  case Intrinsic::zgpu_floor:
  case Intrinsic::zgpu_max:
  case Intrinsic::zgpu_min:
  case Intrinsic::zgpu_selge:
  case Intrinsic::zgpu_sign:
  case Intrinsic::zgpu_trunc:
    return narrowOperands(Call);
  default:
    return nullptr;
  }
}

} // namespace zgpu
