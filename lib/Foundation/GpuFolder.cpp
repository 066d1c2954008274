/*
 * Folds arithmetic, casts and comparisons on constants in single and half precision to the value
 * that the GPU would compute. Each public fold first checks the types and followsGPU, and gives
 * null where LLVM's own fold is to be used. Then foldElements takes vectors apart and calls a
 * lambda for each lane, which works with APFloat or the emulation functions. Denormals and
 * rounding come from the context, through FloatRules and getRounding, so its settings must be in
 * place before constants are folded.
 */
#include "Foundation/GpuFolder.h"
#include "Foundation/Context.h"
#include "Foundation/MathEmulation.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

// When set, followsGPU is false for each context, so all folds here give null and LLVM's rules
// apply.
static cl::opt<bool> TargetIndependentMath("use-target-independent-math", cl::init(false),
                                           cl::desc("Use target independent math emulation"));

namespace zgpu {

namespace {

/// What a context says about arithmetic on floats.
struct FloatRules {
  // Without a control word both stay false, and denormals are flushed.
  bool KeepSingle = false, KeepHalf = false;
  unsigned HalfRounding; ///< counted as in FloatControlWord

  // The context's rounding mode counts for halves only until a control word is found, whose own
  // field then replaces it.
  explicit FloatRules(LLVMContext &Context) : HalfRounding(getContextFPRoundingMode(Context)) {
    if (auto *Word =
            static_cast<const uint32_t *>(getContextSlot(Context, ContextSlot::FloatControl))) {
      KeepSingle = *Word & KeepSingleDenormals;
      KeepHalf = *Word & KeepHalfDenormals;
      // Three bits, so 0 to 7. Only truncateToHalf reads this; arithmetic on halves rounds as
      // getRounding says.
      HalfRounding = *Word >> HalfRoundingShift & 7;
    }
  }

  // A denormal becomes a zero of the same sign: -1e-40 in single precision gives -0.0 unless
  // KeepSingle is set. The type of X decides which flag counts.
  APFloat flush(const APFloat &X) const {
    bool Keep = &X.getSemantics() == &APFloat::IEEEhalf() ? KeepHalf : KeepSingle;
    return Keep || !X.isDenormal() ? X : APFloat::getZero(X.getSemantics(), X.isNegative());
  }
};

} // namespace

// Looks through vectors. Doubles aren't emulated, so arithmetic on them is left to LLVM.
static bool isEmulated(const Type *Ty) {
  return Ty->getScalarType()->isFloatTy() || Ty->getScalarType()->isHalfTy();
}

static bool followsGPU(LLVMContext &Context) {
  return useGPUFloatSemantics(Context) && !TargetIndependentMath;
}

/// The context's rounding mode in LLVM's numbering.
static RoundingMode getRounding(LLVMContext &Context) {
  // The order is that of the context's numbers, 0 to 4, so it mustn't change on its own. A larger
  // number would read past the end.
  constexpr RoundingMode Modes[] = {RoundingMode::NearestTiesToEven, RoundingMode::TowardPositive,
                                    RoundingMode::TowardNegative, RoundingMode::TowardZero,
                                    RoundingMode::NearestTiesToAway};
  return Modes[getContextFPRoundingMode(Context)];
}

/// Applies Fold to constants, element by element when they are vectors. Null when it fails for one.
static Constant *foldElements(ArrayRef<Constant *> Operands,
                              function_ref<Constant *(ArrayRef<Constant *>)> Fold) {
  auto *Vector = dyn_cast<FixedVectorType>(Operands[0]->getType());
  if (!Vector)
    return Fold(Operands);
  SmallVector<Constant *, 8> Results;
  for (unsigned Lane = 0; Lane < Vector->getNumElements(); ++Lane) {
    SmallVector<Constant *, 2> Elements;
    // An element is null when the operand is an expression that can't be taken apart. Fold never
    // sees such a null.
    for (Constant *Operand : Operands)
      Elements.push_back(Operand->getAggregateElement(Lane));
    Constant *Result = is_contained(Elements, nullptr) ? nullptr : Fold(Elements);
    // One lane without a result gives up the whole vector, so a vector never mixes the GPU's rules
    // with LLVM's.
    if (!Result)
      return nullptr;
    Results.push_back(Result);
  }
  return ConstantVector::get(Results);
}

Constant *foldFloatBinaryOp(Instruction::BinaryOps Opcode, Constant *A, Constant *B) {
  LLVMContext &Context = A->getContext();
  if (!isEmulated(A->getType()) || !followsGPU(Context))
    return nullptr;
  const FloatRules Rules(Context);
  const RoundingMode Rounding = getRounding(Context);

  return foldElements({A, B}, [&](ArrayRef<Constant *> Operands) -> Constant * {
    auto *Left = dyn_cast<ConstantFP>(Operands[0]), *Right = dyn_cast<ConstantFP>(Operands[1]);
    if (!Left || !Right)
      return nullptr;
    // Operands are flushed before the operation and the result after it, since two normal numbers
    // can have a denormal result: 1e-20 times 1e-20 is about 1e-40 in single precision.
    APFloat Result = Rules.flush(Left->getValueAPF());
    const APFloat Second = Rules.flush(Right->getValueAPF());
    switch (Opcode) {
    case Instruction::FAdd:
      Result.add(Second, Rounding);
      break;
    case Instruction::FSub:
      Result.subtract(Second, Rounding);
      break;
    case Instruction::FMul:
      Result.multiply(Second, Rounding);
      break;
    case Instruction::FDiv:
      Result.divide(Second, Rounding);
      break;
    // FRem ends here and goes to LLVM.
    default:
      return nullptr;
    }
    return ConstantFP::get(Context, Rules.flush(Result));
  });
}

//===----------------------------------------------------------------------===//
// Conversions
//===----------------------------------------------------------------------===//

static Constant *makeHalfConstant(LLVMContext &Context, EmulatedHalf Half) {
  // Takes the bits as they are. A conversion from a float would round a second time.
  return ConstantFP::get(Context, APFloat(APFloat::IEEEhalf(), APInt(16, Half.Bits)));
}

// X must be a half already, as its 16 bits are taken without a conversion.
static EmulatedHalf getHalf(const APFloat &X) {
  return EmulatedHalf(X.bitcastToAPInt().getZExtValue());
}

// X must be in single precision. HalfRounding 0 becomes 1 and 2 becomes 3, while 3 and above round
// toward zero. The flush isn't called here: KeepHalf picks the emulation function instead.
static Constant *truncateToHalf(const APFloat &X, const FloatRules &Rules, LLVMContext &Context) {
  // The emulation counts toward zero 0 and the modes 0 to 2 from 1 on.
  const uint32_t Rounding = Rules.HalfRounding < 3 ? Rules.HalfRounding + 1 : RoundTowardZero;
  const float Value = X.convertToFloat();
  return makeHalfConstant(Context, Rules.KeepHalf ? makeHalfKeepDenormals(Rounding, Value)
                                                  : makeHalf(Rounding, Value));
}

static Constant *convertToInteger(const APFloat &X, bool IsSigned, Type *Result) {
  const bool IsHalf = &X.getSemantics() == &APFloat::IEEEhalf();
  // 65504, the largest finite half, is beyond the 32767 of a signed result. The cast to uint16_t
  // keeps the sign of a negative result out of the upper bits of the 64-bit argument.
  if (IsHalf && Result->isIntegerTy(16)) // the largest halves don't fit, and the GPU limits them
    return ConstantInt::get(Result, IsSigned ? uint16_t(halfToS16(RoundTowardZero, getHalf(X)))
                                             : halfToU16(RoundTowardZero, getHalf(X)));
  const float Value = IsHalf ? getHalf(X).toFloat() : X.convertToFloat();
  // Rounds toward zero whatever the context says: -2.7 gives -2, which is 0xFFFFFFFE here. In an
  // i8, 300.0 ends as 44.
  const uint32_t Bits =
      IsSigned ? uint32_t(f32ToS32(RoundTowardZero, Value)) : f32ToU32(RoundTowardZero, Value);
  return ConstantInt::get(Result, Bits); // a narrower type takes the low bits
}

static Constant *convertToFloat(const APInt &X, bool IsSigned, Type *Result) {
  // The GPU converts the magnitude and sets the sign afterwards.
  const bool IsNegative = IsSigned && X.isNegative();
  // The smallest i32 is its own negative, but read without a sign it is 2147483648, the right
  // magnitude. X has at most 32 bits, which foldFloatCast has checked.
  const uint32_t Magnitude = (IsNegative ? -X : X).getZExtValue();
  APFloat Value(0.0f);
  if (Result->isHalfTy())
    Value = APFloat(APFloat::IEEEhalf(), APInt(16, u32ToHalf(Magnitude, RoundNearestEven).Bits));
  else
    Value = APFloat(u32ToF32(Magnitude, RoundNearestEven));
  // An i8 of -5 was converted as 5 and becomes -5.0 here. An integer zero isn't negative, so it
  // never gives -0.0.
  if (IsNegative)
    Value.changeSign();
  return ConstantFP::get(Result->getContext(), Value);
}

Constant *foldFloatCast(Instruction::CastOps Opcode, Constant *C, Type *ResultType) {
  LLVMContext &Context = C->getContext();
  // One side in single or half precision is enough, since the other may be an integer.
  if ((!isEmulated(C->getType()) && !isEmulated(ResultType)) || !followsGPU(Context))
    return nullptr;
  const FloatRules Rules(Context);
  // The lambda makes single elements, and foldElements puts the vector together again.
  Type *Result = ResultType->getScalarType();

  return foldElements({C}, [&](ArrayRef<Constant *> Operands) -> Constant * {
    auto *Float = dyn_cast<ConstantFP>(Operands[0]);
    auto *Integer = dyn_cast<ConstantInt>(Operands[0]);
    // Doubles and 64-bit integers don't fit into the emulation's 32-bit values. A cast from double
    // to float gets past the first check and is left to LLVM here.
    const bool FitsEmulation =
        Result->getScalarSizeInBits() <= 32 && Operands[0]->getType()->getScalarSizeInBits() <= 32;
    if ((!Float && !Integer) || !FitsEmulation)
      return nullptr;
    // The opcode tells which of Float and Integer is set: the FP casts start from a float, the
    // other two from an integer.
    switch (Opcode) {
    case Instruction::FPTrunc:
      return truncateToHalf(Float->getValueAPF(), Rules, Context);
    case Instruction::FPExt:
      // Even the smallest half, 2^-24, is a normal number in single precision, so the result needs
      // no flush.
      return ConstantFP::get(Context, APFloat(getHalf(Float->getValueAPF()).toFloat()));
    case Instruction::FPToSI:
    case Instruction::FPToUI:
      return convertToInteger(Float->getValueAPF(), Opcode == Instruction::FPToSI, Result);
    case Instruction::SIToFP:
    case Instruction::UIToFP:
      return convertToFloat(Integer->getValue(), Opcode == Instruction::SIToFP, Result);
    default:
      return nullptr; // a bitcast
    }
  });
}

//===----------------------------------------------------------------------===//
// Comparisons
//===----------------------------------------------------------------------===//

Constant *foldFloatCompare(CmpInst::Predicate Predicate, Constant *A, Constant *B) {
  LLVMContext &Context = A->getContext();
  if (!isEmulated(A->getType()) || !followsGPU(Context))
    return nullptr;
  return foldElements({A, B}, [&](ArrayRef<Constant *> Operands) -> Constant * {
    auto *Left = dyn_cast<ConstantFP>(Operands[0]), *Right = dyn_cast<ConstantFP>(Operands[1]);
    if (!Left || !Right)
      return nullptr;
    // Comparisons flush denormals whatever the control word says.
    auto Flush = [](const APFloat &X) {
      return X.isDenormal() ? APFloat::getZero(X.getSemantics(), X.isNegative()) : X;
    };
    // With both sides flushed, 1e-40 and 0.0 compare as equal. NaNs aren't touched and follow the
    // predicate, ordered or unordered.
    return ConstantInt::getBool(Context, FCmpInst::compare(Flush(Left->getValueAPF()),
                                                           Flush(Right->getValueAPF()), Predicate));
  });
}

} // namespace zgpu
