//===- ConstantFolding.cpp - Calls on constants become constants ----------===//
//
// Vectors are folded element by element, so each fold below sees scalars. A fold
// that doesn't know the value gives null, and the call stays as it is.
//
//===----------------------------------------------------------------------===//

#include "Optimizer/Generic/ConstantFolding.h"
#include "Foundation/Context.h"
#include "Foundation/GpuFolder.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MathEmulation.h"
#include "llvm/IR/Constants.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Integers
//===----------------------------------------------------------------------===//

static uint32_t getLow16(const APInt &X) { return X.zextOrTrunc(16).getZExtValue(); }
// The cast to int16_t makes bit 15 the sign, so 0xFFFF comes out as -1 where getLow16 gives 65535.
static int32_t getSignedLow16(const APInt &X) { return int16_t(getLow16(X)); }
// Takes bits 16 to 31, whatever the width: a 64-bit value is cut to 32 bits first, and a 16-bit
// one is extended, so its high half is 0. 0x12345678 gives 0x1234.
static uint32_t getHigh16(const APInt &X) { return X.zextOrTrunc(32).getZExtValue() >> 16; }

/// Selects the valid bits of a bit number.
static unsigned getIndexMask(unsigned Width) { return Width == 32 ? 31 : Width == 64 ? 63 : 15; }

// The folds of integers answer in 64 bits and leave the cut to the result's width to foldIntegers.
// None means that the ID has no fold for this number of operands.
static Optional<uint64_t> foldInteger1(unsigned ID, const APInt &X) {
  switch (ID) {
  case Intrinsic::clz:
    return X.countLeadingZeros();
  case Intrinsic::ctz:
    return X.countTrailingZeros();
  // UINT64_MAX is cut to the result's width later, so it's all ones there too. Plain clz and ctz
  // give the operand's width for 0 instead, 32 for an i32.
  case Intrinsic::zgpu_clz: // all ones for 0
    return X.isZero() ? UINT64_MAX : X.countLeadingZeros();
  case Intrinsic::zgpu_ctz:
    return X.isZero() ? UINT64_MAX : X.countTrailingZeros();
  case Intrinsic::zgpu_clzs:
    return X.getNumSignBits();
  case Intrinsic::zgpu_bfrev:
    return X.reverseBits().getZExtValue();
  case Intrinsic::iabs:
    return X.abs().getZExtValue();
  // Bits 32 to 63 of the operand. For zgpu_extract_lo the whole value is returned, as the cut to
  // the result's width drops the upper half.
  case Intrinsic::zgpu_extract_hi:
    return X.getZExtValue() >> 32;
  case Intrinsic::zgpu_extract_lo:
    return X.getZExtValue();
  default:
    return None;
  }
}

static Optional<uint64_t> foldInteger2(unsigned ID, const APInt &A, const APInt &B,
                                       unsigned Width) {
  // Both extensions are made up front, and each case picks the one that fits its signedness.
  // Operands of 32 bits or less can't overflow a 64-bit sum, so the shifted sums keep their carry:
  // zgpu_uadd_shr of 0xFFFFFFFF and 1 gives 0x80000000, not 0.
  const int64_t SA = A.getSExtValue(), SB = B.getSExtValue();
  const uint64_t UA = A.getZExtValue(), UB = B.getZExtValue();
  auto ClampSigned = [&](int64_t X) {
    return std::clamp<int64_t>(X, minIntN(Width), maxIntN(Width));
  };
  // The parameter is signed on purpose: UA - UB wraps around as an unsigned number, and as int64_t
  // it's negative again. 3 - 5 arrives as -2 and becomes 0. The bounds need a Width below 64,
  // which canFold ensures by refusing i64 results for these IDs.
  auto ClampUnsigned = [&](int64_t X) { return std::clamp<int64_t>(X, 0, maxUIntN(Width)); };

  switch (ID) {
  case Intrinsic::zgpu_iadd_sat:
    return ClampSigned(SA + SB);
  case Intrinsic::zgpu_isub_sat:
    return ClampSigned(SA - SB);
  case Intrinsic::zgpu_uadd_sat:
    return ClampUnsigned(UA + UB);
  case Intrinsic::zgpu_usub_sat:
    return ClampUnsigned(UA - UB);
  case Intrinsic::zgpu_iadd_shr:
    return (SA + SB) >> 1;
  case Intrinsic::zgpu_isub_shr:
    return (SA - SB) >> 1;
  case Intrinsic::zgpu_uadd_shr:
    return (UA + UB) >> 1;
  // A borrow fills all upper bits of the 64-bit difference, so the bit shifted into the top of a
  // 32-bit result is set: 3 - 5 is -2, and half of it is 0xFFFFFFFF after the cut.
  case Intrinsic::zgpu_usub_shr:
    return (UA - UB) >> 1;
  case Intrinsic::zgpu_imax:
    return std::max(SA, SB);
  case Intrinsic::zgpu_imin:
    return std::min(SA, SB);
  case Intrinsic::zgpu_umax:
    return std::max(UA, UB);
  case Intrinsic::zgpu_umin:
    return std::min(UA, UB);
  // Only the low halves take part, read with their sign: 0xFFFF times 2 is -2 here, and 131070 for
  // the unsigned cases below.
  case Intrinsic::zgpu_mul16:
    return int64_t(getSignedLow16(A)) * getSignedLow16(B);
  case Intrinsic::zgpu_umul16:
  case Intrinsic::zgpu_umull16:
    return uint64_t(getLow16(A)) * getLow16(B);
  // Bit 23 is the sign and the bits above it are ignored: 0x00FFFFFF counts as -1 here, and as
  // 16777215 for zgpu_umul24.
  case Intrinsic::zgpu_smul24:
    return SignExtend64<24>(UA) * SignExtend64<24>(UB);
  case Intrinsic::zgpu_umul24:
    return (UA & 0xFFFFFF) * (UB & 0xFFFFFF);
  // The product of two 32-bit values fits in 64 bits, so its upper half is exact.
  case Intrinsic::zgpu_mulhi:
    return (UA * UB) >> 32;
  // Needs the sign-extended operands: -1 times 1 has the upper half 0xFFFFFFFF here, while
  // zgpu_mulhi gives 0 for the same bits.
  case Intrinsic::zgpu_mulshi:
    return (SA * SB) >> 32;
  // A is the low half and B the high half. The result is an i64, which is why getFoldKind lists
  // this ID under Any.
  case Intrinsic::zgpu_compose_i64:
    return UA + (UB << 32);
  // The shift binds tighter than the &, so the bit is moved down first and then isolated. The bit
  // number wraps around: 33 reads bit 1 of an i32.
  case Intrinsic::zgpu_getbit:
    return UA >> (UB & (A.getBitWidth() == 16 ? 15 : 31)) & 1;
  // B chooses the modifier, with the same codes as applyModifier has for floats. For A = -5 the
  // codes 0, 1 and 2 give 5, 5 and -5; another code leaves the call alone.
  case Intrinsic::zgpu_iabsneg: // what the source modifiers of an instruction do
    switch (UB) {
    case 0:
      return std::abs(SA);
    case 1:
      return -SA;
    case 2:
      return -std::abs(SA);
    default:
      return None;
    }
  default:
    return None;
  }
}

/// Width bits of X from Offset on.
static uint64_t extractBits(bool IsSigned, const APInt &Width, const APInt &Offset,
                            const APInt &X) {
  // Width and offset wrap around at the width of X, so a width of 32 on an i32 means 0, not the
  // whole value.
  const unsigned Total = X.getBitWidth(), Mask = getIndexMask(Total);
  const unsigned W = Width.getZExtValue() & Mask, O = Offset.getZExtValue() & Mask;
  // Must be handled before the shifts. With W = 0 the right shift would be by Total, and a signed
  // one would fill the result with copies of the sign instead of giving 0.
  if (!W)
    return 0;
  // The left shift drops what is above the field, the right shift what is below it and extends the
  // rest. For W = 8, O = 4 and X = 0xABCD they are 20 and 24, which gives 0xBC, or 0xFFFFFFBC if
  // signed. A field that reaches past the top, such as W = 8 and O = 28, is just X shifted right
  // by 28, so the top bit of X serves as the sign.
  const unsigned Left = W + O <= Total ? Total - W - O : 0;
  const unsigned Right = W + O <= Total ? Total - W : O;
  const APInt Shifted = X.shl(Left);
  return (IsSigned ? Shifted.ashr(Right) : Shifted.lshr(Right)).getZExtValue();
}

/// Puts halves of A and B side by side. Modifier says which: bit 0 of A, bit 1 of B.
static uint64_t concatenate(const APInt &A, const APInt &B, const APInt &Modifier, unsigned Width) {
  const uint64_t Halves = Modifier.getZExtValue();
  // Two 16-bit values have no halves to choose from, so only modifier 0 with a 32-bit result is
  // accepted. What breaks these preconditions is held to be impossible and doesn't return null
  // like an unknown fold.
  if (A.getBitWidth() == 16) {
    if (Width != 32 || Halves)
      llvm_unreachable("dst type should be i32/source modifer should be 0!");
    return getLow16(A) << 16 | getLow16(B);
  }
  if (A.getBitWidth() != 32)
    llvm_unreachable("unsupported cat data type!");
  if (Halves > 3)
    llvm_unreachable("source modifier can only be 0, 1, 2 or 3!");
  // A always supplies the upper half of the result. With A = 0xAAAABBBB and B = 0xCCCCDDDD,
  // modifier 1 gives 0xAAAADDDD and modifier 2 gives 0xBBBBCCCC.
  const uint32_t High = Halves & 1 ? getHigh16(A) : getLow16(A);
  return High << 16 | (Halves & 2 ? getHigh16(B) : getLow16(B));
}

/// Start and the distances of four bytes. A byte that is 0 in the reference doesn't count, and the
/// sum stays at its largest value.
static uint64_t sumByteDistances(uint32_t Reference, uint32_t Source, uint32_t Start) {
  // The sum is kept in 64 bits so that a large Start can't wrap around before the limit at the end
  // is applied. The bytes add at most 4 * 255 to it.
  uint64_t Sum = Start;
  // For Reference 0x00000A05, Source 0x01010203 and Start 1, the lower bytes add 2 and 8 and the
  // upper two are skipped, so the sum is 11.
  for (unsigned Shift = 0; Shift != 32; Shift += 8)
    if (const uint8_t Byte = Reference >> Shift)
      Sum += std::abs(Byte - uint8_t(Source >> Shift));
  return std::min<uint64_t>(Sum, UINT32_MAX);
}

static Optional<uint64_t> foldInteger3(unsigned ID, const APInt &A, const APInt &B, const APInt &C,
                                       unsigned Width) {
  const uint64_t UA = A.getZExtValue(), UB = B.getZExtValue(), UC = C.getZExtValue();
  // Used by zgpu_shlm and zgpu_shrm only. The amount wraps around at the result's width: 36 shifts
  // an i32 by 4.
  const unsigned Shift = UA & getIndexMask(Width);
  const bool CanShift = Width == 16 || Width == 32;
  switch (ID) {
  case Intrinsic::zgpu_umad:
    return uint64_t(getLow16(A)) * getLow16(B) + UC;
  // The product is signed, but the sum with UC is made in unsigned 64-bit arithmetic. It may wrap
  // around there, and the low bits that the result keeps are still right.
  case Intrinsic::zgpu_imad:
    return int64_t(getSignedLow16(A)) * getSignedLow16(B) + UC;
  // The low half of A times the high half of B, moved up by 16, plus C. For A = 3, B = 0x00020000
  // and C = 5 that's 0x00060005. Only the low 16 bits of the product survive in a 32-bit result,
  // and those are the same for signed and unsigned factors.
  case Intrinsic::zgpu_umadsh: // a step of a long multiplication
  case Intrinsic::zgpu_mmadsh: // the sign is shifted out
    return (uint64_t(getLow16(A)) * getHigh16(B) << 16) + UC;
  case Intrinsic::zgpu_msad:
    return sumByteDistances(UA, UB, UC);
  // The shift comes before the &, so C masks the shifted value: A = 4, B = 0xFF and C = 0xF0F give
  // 0xFF0 & 0xF0F = 0xF00.
  case Intrinsic::zgpu_shlm:
    if (!CanShift)
      llvm_unreachable("unsupported shlm op type!");
    return UB << Shift & UC;
  case Intrinsic::zgpu_shrm:
    if (!CanShift)
      llvm_unreachable("unsupported shrm op type!");
    return UB >> Shift & UC;
  case Intrinsic::zgpu_andg:
    return (UA & UB) | UC;
  // The operands come as width, offset and value, so the bits are taken from C and not from A.
  case Intrinsic::zgpu_ubfe:
  case Intrinsic::zgpu_ibfe:
    return extractBits(ID == Intrinsic::zgpu_ibfe, A, B, C);
  case Intrinsic::zgpu_cat:
    return concatenate(A, B, C, Width);
  default:
    return None;
  }
}

/// Base with Bits bits of Insert at Offset.
static uint64_t insertBits(const APInt &Bits, const APInt &Offset, const APInt &Insert,
                           const APInt &Base) {
  // As in extractBits, both numbers wrap around at the width: inserting 32 bits into an i32
  // inserts none and gives Base.
  const unsigned Mask = getIndexMask(Base.getBitWidth());
  const unsigned O = Offset.getZExtValue() & Mask;
  // Field marks the bits that Insert replaces. For 8 bits at offset 4 it's 0xFF0, and Insert 0x12
  // into Base 0xFFFFFFFF gives 0xFFFFF12F. A part of the field above the width of Base is lost
  // when the result is cut.
  const uint64_t Field = maskTrailingOnes<uint64_t>(Bits.getZExtValue() & Mask) << O;
  return (Insert.getZExtValue() << O & Field) | (Base.getZExtValue() & ~Field);
}

// The number of operands picks the group of folds, so an ID has to be listed in the function that
// matches its operands. The result must be a scalar integer; foldGpuCall has split vectors before.
static Constant *foldIntegers(unsigned ID, Type *Result, ArrayRef<const ConstantInt *> Operands) {
  const unsigned Width = Result->getIntegerBitWidth();
  auto Value = [&](unsigned I) -> const APInt & { return Operands[I]->getValue(); };
  Optional<uint64_t> Folded;
  if (Operands.size() == 1)
    Folded = foldInteger1(ID, Value(0));
  else if (Operands.size() == 2)
    Folded = foldInteger2(ID, Value(0), Value(1), Width);
  else if (Operands.size() == 3)
    Folded = foldInteger3(ID, Value(0), Value(1), Value(2), Width);
  else if (ID == Intrinsic::zgpu_bfi)
    Folded = insertBits(Value(0), Value(1), Value(2), Value(3));
  // ConstantInt::get keeps the low Width bits. The folds above count on that for carries, for
  // negative values and for their all-ones answers.
  return Folded ? ConstantInt::get(Result, *Folded) : nullptr;
}

//===----------------------------------------------------------------------===//
// Floats
//===----------------------------------------------------------------------===//

namespace {

/// Which denormals the running compile keeps.
struct Denormals {
  // Both start as false, so a context without the float control word has its denormals flushed.
  bool KeepSingle = false, KeepHalf = false;
  explicit Denormals(LLVMContext &Context) {
    // The slot is read anew for each object, so the rules follow the context of the constants
    // being folded.
    if (auto *Word =
            static_cast<const uint32_t *>(getContextSlot(Context, ContextSlot::FloatControl))) {
      KeepSingle = *Word & KeepSingleDenormals;
      KeepHalf = *Word & KeepHalfDenormals;
    }
  }
};

// One row per function with a version for f32 and one for f16. The position of Saturate differs:
// it comes first for Single and last for Half.
struct FloatFunction {
  unsigned ID;
  float (*Single)(bool Saturate, float X);
  EmulatedHalf (*Half)(EmulatedHalf X, bool Saturate);
};

// A row here is enough to make an intrinsic foldable: getFoldKind and foldFloat1 both look it up
// through findFloatFunction, so it needs no case in their switches.
constexpr FloatFunction FloatFunctions[] = {
    {Intrinsic::cos, cosF32, cosHalf},
    {Intrinsic::sin, sinF32, sinHalf},
    {Intrinsic::exp2, exp2F32, exp2Half},
    {Intrinsic::log2, log2F32, log2Half},
    {Intrinsic::sqrt, sqrtF32, sqrtHalf},
    {Intrinsic::zgpu_rcp, rcpF32, rcpHalf},
    {Intrinsic::zgpu_rsq, rsqF32, rsqHalf},
    {Intrinsic::zgpu_floor, floorF32, floorHalf},
    {Intrinsic::zgpu_fceil, ceilF32, ceilHalf},
    {Intrinsic::zgpu_trunc, truncF32, truncHalf},
    {Intrinsic::zgpu_roundaz, roundAwayF32, roundAwayHalf},
    {Intrinsic::zgpu_roundne, roundEvenF32, roundEvenHalf},
    {Intrinsic::zgpu_sign, signF32, signHalf},
    {Intrinsic::zgpu_fract, [](bool, float X) { return addF32(false, X, -floorF32(false, X)); },
     [](EmulatedHalf X, bool) {
       // Flipping bit 15, the sign of a half, turns the subtraction of the floor into an addition.
       // For -0.25 the floor is -1, and -0.25 + 1 gives 0.75.
       EmulatedHalf MinusFloor = floorHalf(X, false);
       MinusFloor.Bits ^= 0x8000;
       return addHalf(X, MinusFloor, false);
     }},
};

const FloatFunction *findFloatFunction(unsigned ID) {
  // Gives null for an ID without a row, which getFoldKind uses as its test.
  const FloatFunction *Found =
      find_if(FloatFunctions, [&](const FloatFunction &F) { return F.ID == ID; });
  return Found == std::end(FloatFunctions) ? nullptr : Found;
}

} // namespace

// The sign survives: a negative denormal becomes -0.0.
static APFloat flush(const APFloat &X) {
  return X.isDenormal() ? APFloat::getZero(X.getSemantics(), X.isNegative()) : X;
}

// Takes the 16 bits as they are, without a conversion that could round.
static APFloat fromHalf(EmulatedHalf X) { return APFloat(APFloat::IEEEhalf(), APInt(16, X.Bits)); }

// The cases in the switch work on APFloat, so they serve any width, and zgpu_clamp may be used for
// doubles. What comes after the switch goes through FloatFunctions, which know only f32 and f16;
// canFold keeps double results away from there.
static Optional<APFloat> foldFloat1(unsigned ID, const APFloat &X, const Denormals &Rules) {
  const bool IsHalf = &X.getSemantics() == &APFloat::IEEEhalf();
  const APFloat Zero = APFloat::getZero(X.getSemantics());
  switch (ID) {
  case Intrinsic::fabs:
    return abs(X);
  case Intrinsic::zgpu_clamp: {
    APFloat One(X.getSemantics(), 1);
    // -0.0 isn't greater than zero either, so it becomes +0.0.
    return !(X > Zero) ? Zero : X > One ? One : X; // a NaN isn't greater than anything
  }
  case Intrinsic::zgpu_flush_denorm:
    return flush(X);
  default:
    break;
  }

  const FloatFunction *Function = findFloatFunction(ID);
  if (!Function)
    return None;
  // The two widths apply the denormal rules at different ends: for f32 the result is flushed, for
  // f16 the operand, before the emulated function sees it.
  if (!IsHalf) {
    APFloat Result(Function->Single(false, X.convertToFloat()));
    if (Result.isNaN()) // hosts disagree about its sign
      return APFloat::getQNaN(X.getSemantics());
    return Rules.KeepSingle ? Result : flush(Result);
  }
  const APFloat Operand = Rules.KeepHalf ? X : flush(X);
  return fromHalf(
      Function->Half(EmulatedHalf(Operand.bitcastToAPInt().getZExtValue()), /*Saturate=*/false));
}

static Optional<APFloat> foldFloat2(unsigned ID, const APFloat &A, const APFloat &B) {
  if (ID != Intrinsic::zgpu_min && ID != Intrinsic::zgpu_max)
    return None;
  // One NaN gives way to the other operand. If both are NaN, B is returned, which is a NaN as
  // well.
  if (A.isNaN() || B.isNaN())
    return A.isNaN() ? B : A;
  // Equal operands give A. That includes +0.0 and -0.0, which compare as equal, so the order of
  // the operands decides the sign.
  const bool TakesSecond = ID == Intrinsic::zgpu_min ? A > B : A < B;
  return TakesSecond ? B : A;
}

/// What the source modifiers of an instruction do.
static Optional<APFloat> applyModifier(const APFloat &X, uint64_t Modifier) {
  // 0, 1 and 2 turn -2.0 into 2.0, 2.0 and -2.0. Other codes aren't folded.
  switch (Modifier) {
  case 0:
    return abs(X);
  case 1:
    return neg(X);
  case 2:
    return neg(abs(X));
  default:
    return None;
  }
}

static Constant *multiplyAdd(Constant *A, Constant *B, Constant *C) {
  auto GetFloat = [](Constant *V) {
    return flushDenormal(cast<ConstantFP>(V)->getValueAPF().convertToFloat());
  };
  // When f32 denormals aren't kept, the three operands and the sum are all flushed, so a denormal
  // C adds nothing to the result. The test on the type has to come first, because GetFloat reads
  // its operand as a float.
  if (A->getType()->isFloatTy() && !Denormals(A->getContext()).KeepSingle) {
    const float Sum = multiplyAddF32(GetFloat(A), GetFloat(B), GetFloat(C));
    return ConstantFP::get(A->getType(), flushDenormal(Sum));
  }
  // Other types, and f32 with denormals kept, are folded as a multiplication followed by an
  // addition. The casts demand that the folder returns constants, which is why only constants may
  // be passed in.
  GpuFolder Folder;
  return cast<Constant>(Folder.CreateFAdd(cast<Constant>(Folder.CreateFMul(A, B)), C));
}

//===----------------------------------------------------------------------===//
// Conversions
//===----------------------------------------------------------------------===//

/// The values that operand 2 of a conversion means.
static RoundingMode getRoundingMode(uint64_t Code) {
  // Every code that isn't listed rounds toward zero. Only foldFloatToInteger needs this
  // translation; the emulated conversions take the code as it is.
  switch (Code) {
  case RoundNearestEven:
    return RoundingMode::NearestTiesToEven;
  case RoundUp:
    return RoundingMode::TowardPositive;
  case RoundDown:
    return RoundingMode::TowardNegative;
  default:
    return RoundingMode::TowardZero;
  }
}

/// Only values that are integers already and fit.
static Constant *foldFloatToInteger(const APFloat &X, bool Saturate, uint64_t Rounding,
                                    bool IsUnsigned, Type *Result) {
  // The integer is signed even for unsigned targets, so their upper half counts as not fitting:
  // 3e9 to u32 stays a call although a u32 could hold it.
  APSInt Integer(Result->getIntegerBitWidth(), /*isUnsigned=*/false);
  bool IsExact;
  // An inexact conversion reports something other than opOK, so 7.0 gives 7 and 7.5 gives null
  // under every rounding mode. Calls that saturate are never folded, not even when the value fits.
  if (Saturate || (IsUnsigned && X.isNegative()) ||
      X.convertToInteger(Integer, getRoundingMode(Rounding), &IsExact) != APFloat::opOK)
    return nullptr;
  return ConstantInt::get(Result, Integer);
}

/// The 36 intrinsics from one of f16, f32, s16, s32, u16 and u32 to another. Their operands are the
/// value, whether to saturate, and how to round.
static bool isConversion(unsigned ID) {
  // The IDs are compared as two ranges, so this depends on their order in the enum: an intrinsic
  // that lands between the ends of a range counts as a conversion.
  return (ID >= Intrinsic::tessaly_f162f16 && ID <= Intrinsic::tessaly_f322u32) ||
         (ID >= Intrinsic::tessaly_s162f16 && ID <= Intrinsic::tessaly_u322u32);
}

// Value's kind, float or integer, splits the work; the ID then names the exact pair of types. Null
// is a normal answer here, even though canFold agreed to every conversion: f16 to f32, for
// instance, has no case.
static Constant *foldConversion(unsigned ID, Type *Result, const Constant *Value, bool Saturate,
                                uint64_t Rounding) {
  LLVMContext &Context = Result->getContext();
  auto Half = [&](EmulatedHalf X) { return ConstantFP::get(Context, fromHalf(X)); };
  auto Single = [&](float X) { return ConstantFP::get(Context, APFloat(X)); };
  auto Integer = [&](uint64_t X) { return ConstantInt::get(Result, X); };

  if (auto *Float = dyn_cast<ConstantFP>(Value)) {
    const APFloat &X = Float->getValueAPF();
    switch (ID) {
    // Whether a small f32 becomes a denormal half or is flushed depends on the compile, so the
    // rule is read from the context at this point.
    case Intrinsic::tessaly_f322f16:
      return Half(Denormals(Context).KeepHalf ? makeHalfKeepDenormals(Rounding, X.convertToFloat())
                                              : makeHalf(Rounding, X.convertToFloat()));
    case Intrinsic::tessaly_f162s16:
    case Intrinsic::tessaly_f162s32:
    case Intrinsic::tessaly_f322s16:
    case Intrinsic::tessaly_f322s32:
      return foldFloatToInteger(X, Saturate, Rounding, /*IsUnsigned=*/false, Result);
    case Intrinsic::tessaly_f162u16:
    case Intrinsic::tessaly_f162u32:
    case Intrinsic::tessaly_f322u16:
    case Intrinsic::tessaly_f322u32:
      return foldFloatToInteger(X, Saturate, Rounding, /*IsUnsigned=*/true, Result);
    default:
      return nullptr;
    }
  }

  const uint32_t X = cast<ConstantInt>(Value)->getZExtValue(); // each function takes its low bits
  switch (ID) {
  case Intrinsic::tessaly_s162f16:
    return Half(s16ToHalf(X, Rounding));
  case Intrinsic::tessaly_s322f16:
    return Half(s32ToHalf(X, Rounding));
  case Intrinsic::tessaly_u162f16:
    return Half(u16ToHalf(X, Rounding));
  case Intrinsic::tessaly_u322f16:
    return Half(u32ToHalf(X, Rounding));
  // No rounding mode is needed, since every 16-bit integer is exact in the 24-bit significand of a
  // float. From 32 bits it does matter: 16777217 lies between two floats.
  case Intrinsic::tessaly_s162f32:
    return Single(s16ToF32(X));
  case Intrinsic::tessaly_s322f32:
    return Single(s32ToF32(X, Rounding));
  case Intrinsic::tessaly_u162f32:
    return Single(u16ToF32(X));
  case Intrinsic::tessaly_u322f32:
    return Single(u32ToF32(X, Rounding));
  // Source and target are the same type, so neither saturation nor rounding can change the value.
  case Intrinsic::tessaly_s162s16:
  case Intrinsic::tessaly_s322s32:
  case Intrinsic::tessaly_u162u16:
  case Intrinsic::tessaly_u322u32:
    return Integer(X);
  case Intrinsic::tessaly_s162s32:
    return Integer(s16ToS32(X, Saturate));
  case Intrinsic::tessaly_s162u16:
    return Integer(s16ToU16(X, Saturate));
  case Intrinsic::tessaly_s162u32:
    return Integer(s16ToU32(X, Saturate));
  case Intrinsic::tessaly_s322s16:
    return Integer(s32ToS16(X, Saturate));
  case Intrinsic::tessaly_s322u16:
    return Integer(s32ToU16(X, Saturate));
  case Intrinsic::tessaly_s322u32:
    return Integer(s32ToU32(X, Saturate));
  case Intrinsic::tessaly_u162s16:
    return Integer(u16ToS16(X, Saturate));
  // Every u16 value is also a non-negative s32, so both targets share one function.
  case Intrinsic::tessaly_u162s32:
  case Intrinsic::tessaly_u162u32:
    return Integer(u16ToU32(X, Saturate));
  case Intrinsic::tessaly_u322s16:
    return Integer(u32ToS16(X, Saturate));
  case Intrinsic::tessaly_u322s32:
    return Integer(u32ToS32(X, Saturate));
  case Intrinsic::tessaly_u322u16:
    return Integer(u32ToU16(X, Saturate));
  default:
    return nullptr;
  }
}

/// A denormal result isn't folded: whether the shader sees it as zero depends on what reads it.
static Optional<APFloat> foldHalfKeepingDenormals(const APFloat &X, uint64_t Rounding) {
  // Only the low 8 bits of the operand choose the rounding.
  const EmulatedHalf Half = makeHalfKeepDenormals(Rounding & 0xFF, X.convertToFloat());
  return Half.isDenormal() ? None : Optional<APFloat>(fromHalf(Half));
}

//===----------------------------------------------------------------------===//
// Exchange between fibers
//===----------------------------------------------------------------------===//

/// All fibers have the same value, but how many there are isn't known. Operand 0 is the operation,
/// operand 1 what it begins with, operand 2 the value.
static Constant *foldReduction(ArrayRef<Constant *> Operands) {
  // Operations 2 to 7 give the value itself however many fibers repeat it. The sum and the product
  // depend on the number of fibers, so they're folded only for values where that number drops out.
  enum : uint64_t { Sum = 0, Product = 1, FirstIdempotent = 2, LastIdempotent = 7 };
  const uint64_t Operation = cast<ConstantInt>(Operands[0])->getZExtValue();
  Constant *Start = Operands[1], *Value = Operands[2];
  if (Operation >= FirstIdempotent && Operation <= LastIdempotent)
    return Value;
  // Adding zero any number of times leaves Start. A value of 5 would add 5 for each fiber, and
  // that total isn't known.
  if (Operation == Sum)
    return Value->isNullValue() ? Start : nullptr;
  // Undef and constant expressions are left alone. Comparing the value IDs demands that Start is a
  // plain number of the same kind, so an undef Start isn't folded either.
  bool IsNumber = isa<ConstantInt>(Value) || isa<ConstantFP>(Value);
  if (Operation != Product || !IsNumber || Start->getValueID() != Value->getValueID())
    return nullptr;
  if (Value->isZeroValue())
    return Constant::getNullValue(Value->getType());
  // Floats need their own test for one, because isOneValue looks at the bits of a float and is
  // true for the bit pattern 1, not for 1.0.
  auto *Float = dyn_cast<ConstantFP>(Value);
  return Float ? (Float->isExactlyValue(1.0) ? Start : nullptr)
               : (Value->isOneValue() ? Start : nullptr);
}

/// A fiber without a partner gets the default in operand 3, so that must be the same value.
static Constant *foldShuffle(ArrayRef<Constant *> Operands) {
  // Constants are unique within a context, so comparing the pointers compares type and value. An
  // undef default may be taken to be any value, so it's taken to be operand 0.
  return Operands[0] == Operands[3] || isa<UndefValue>(Operands[3]) ? Operands[0] : nullptr;
}

//===----------------------------------------------------------------------===//
// Calls
//===----------------------------------------------------------------------===//

static Constant *foldScalarCall(unsigned ID, Type *Result, ArrayRef<Constant *> Operands) {
  // These cases come before the operands are sorted, so they also work on constants that are
  // neither ConstantInt nor ConstantFP. Whichever fiber of the quad is read, it holds the same
  // constant, so operand 0 is the answer.
  switch (ID) {
  case Intrinsic::zgpu_subgroup_fquadbroadcast:
  case Intrinsic::zgpu_subgroup_fquadshuffle:
  case Intrinsic::zgpu_subgroup_fquadswap:
  case Intrinsic::zgpu_subgroup_iquadbroadcast:
  case Intrinsic::zgpu_subgroup_iquadshuffle:
  case Intrinsic::zgpu_subgroup_iquadswap:
    return Operands[0];
  case Intrinsic::zgpu_fshuffle:
  case Intrinsic::zgpu_ishuffle:
  case Intrinsic::zgpu_subgroup_fshuffle:
  case Intrinsic::zgpu_subgroup_ishuffle:
    return foldShuffle(Operands);
  case Intrinsic::zgpu_subgroup_reduce_float:
  case Intrinsic::zgpu_subgroup_reduce_int:
    return foldReduction(Operands);
  default:
    break;
  }

  // Integers and floats are separated, each group in the order of the call. Floats[0] is therefore
  // the first float operand, wherever the integers stand. Undef, constant expressions and the like
  // end the fold.
  SmallVector<const ConstantInt *, 4> Integers;
  SmallVector<const ConstantFP *, 3> Floats;
  for (Constant *Operand : Operands)
    if (auto *Integer = dyn_cast<ConstantInt>(Operand))
      Integers.push_back(Integer);
    else if (auto *Float = dyn_cast<ConstantFP>(Operand))
      Floats.push_back(Float);
    else
      return nullptr;

  // Has to come before the test for Floats.empty(): a conversion from an integer has no float
  // operand and would end up in foldIntegers. It reads Operands, because the value may be in
  // either group.
  if (isConversion(ID))
    return foldConversion(ID, Result, Operands[0], !Operands[1]->isNullValue(),
                          cast<ConstantInt>(Operands[2])->getZExtValue());
  if (Floats.empty())
    return Result->isIntegerTy() ? foldIntegers(ID, Result, Integers) : nullptr;
  // The only fold with three floats, so it's taken out before the choice by the number of floats
  // below.
  if (ID == Intrinsic::zgpu_mad)
    return multiplyAdd(Operands[0], Operands[1], Operands[2]);

  // At least one float is certain from here on. The modifier and the rounding code are the first
  // integer operand.
  const APFloat &X = Floats[0]->getValueAPF();
  Optional<APFloat> Folded;
  if (ID == Intrinsic::zgpu_f2hpd)
    Folded = foldHalfKeepingDenormals(X, Integers[0]->getZExtValue());
  else if (Floats.size() == 2)
    Folded = foldFloat2(ID, X, Floats[1]->getValueAPF());
  else if (ID == Intrinsic::zgpu_absneg)
    Folded = applyModifier(X, Integers[0]->getZExtValue());
  else
    Folded = foldFloat1(ID, X, Denormals(Result->getContext()));
  // The type comes from the semantics of the APFloat, not from Result. That's how zgpu_f2hpd,
  // which reads an f32, yields a half.
  return Folded ? ConstantFP::get(Result->getContext(), *Folded) : nullptr;
}

/// Which results a fold can have.
enum class FoldKind {
  None,
  Narrow,    ///< all but i64 and double
  Any,       ///< those too
  CrossLane, ///< as Narrow, and the value depends on which fibers take part
};

// This is the gate for all folds: an ID that gets None here never reaches foldScalarCall, so a new
// case there needs one here too, unless it's a conversion or has a row in FloatFunctions. A kind
// other than None doesn't promise a constant, as the fold may still give up on the operands.
static FoldKind getFoldKind(unsigned ID) {
  if (isConversion(ID) || findFloatFunction(ID))
    return FoldKind::Narrow;
  switch (ID) {
  case Intrinsic::zgpu_compose_i64:
  case Intrinsic::zgpu_clamp:
    return FoldKind::Any;

  case Intrinsic::zgpu_fshuffle:
  case Intrinsic::zgpu_ishuffle:
  case Intrinsic::zgpu_subgroup_fquadbroadcast:
  case Intrinsic::zgpu_subgroup_fquadshuffle:
  case Intrinsic::zgpu_subgroup_fquadswap:
  case Intrinsic::zgpu_subgroup_fshuffle:
  case Intrinsic::zgpu_subgroup_iquadbroadcast:
  case Intrinsic::zgpu_subgroup_iquadshuffle:
  case Intrinsic::zgpu_subgroup_iquadswap:
  case Intrinsic::zgpu_subgroup_ishuffle:
  case Intrinsic::zgpu_subgroup_reduce_float:
  case Intrinsic::zgpu_subgroup_reduce_int:
    return FoldKind::CrossLane;

  // The kind is about the result, not the operands. So zgpu_extract_hi and zgpu_extract_lo can be
  // here although they take an i64 apart.
  case Intrinsic::clz:
  case Intrinsic::ctz:
  case Intrinsic::fabs:
  case Intrinsic::iabs:
  case Intrinsic::zgpu_absneg:
  case Intrinsic::zgpu_andg:
  case Intrinsic::zgpu_bfi:
  case Intrinsic::zgpu_bfrev:
  case Intrinsic::zgpu_cat:
  case Intrinsic::zgpu_clz:
  case Intrinsic::zgpu_clzs:
  case Intrinsic::zgpu_ctz:
  case Intrinsic::zgpu_extract_hi:
  case Intrinsic::zgpu_extract_lo:
  case Intrinsic::zgpu_f2hpd:
  case Intrinsic::zgpu_flush_denorm:
  case Intrinsic::zgpu_getbit:
  case Intrinsic::zgpu_iabsneg:
  case Intrinsic::zgpu_iadd_sat:
  case Intrinsic::zgpu_iadd_shr:
  case Intrinsic::zgpu_ibfe:
  case Intrinsic::zgpu_imad:
  case Intrinsic::zgpu_imax:
  case Intrinsic::zgpu_imin:
  case Intrinsic::zgpu_isub_sat:
  case Intrinsic::zgpu_isub_shr:
  case Intrinsic::zgpu_mad:
  case Intrinsic::zgpu_max:
  case Intrinsic::zgpu_min:
  case Intrinsic::zgpu_mmadsh:
  case Intrinsic::zgpu_msad:
  case Intrinsic::zgpu_mul16:
  case Intrinsic::zgpu_mulhi:
  case Intrinsic::zgpu_mulshi:
  case Intrinsic::zgpu_shlm:
  case Intrinsic::zgpu_shrm:
  case Intrinsic::zgpu_smul24:
  case Intrinsic::zgpu_uadd_sat:
  case Intrinsic::zgpu_uadd_shr:
  case Intrinsic::zgpu_ubfe:
  case Intrinsic::zgpu_umad:
  case Intrinsic::zgpu_umadsh:
  case Intrinsic::zgpu_umax:
  case Intrinsic::zgpu_umin:
  case Intrinsic::zgpu_umul16:
  case Intrinsic::zgpu_umul24:
  case Intrinsic::zgpu_umull16:
  case Intrinsic::zgpu_usub_sat:
  case Intrinsic::zgpu_usub_shr:
    return FoldKind::Narrow;

  default:
    return FoldKind::None;
  }
}

/// Is there a fold of ours for calls with this result?
static bool canFold(unsigned ID, Type *Result, bool ExcludeCrossLane) {
  // Needs a GPU as the target in the context; for other targets the answer is no for every ID.
  const FoldKind Kind = getFoldKind(ID);
  if (Kind == FoldKind::None || !getTargetTriple(Result->getContext()).isGPU())
    return false;
  const Type *Scalar = Result->getScalarType();
  // Judged by the element type, so a vector of i64 is as wide as an i64.
  const bool IsWide = Scalar->isIntegerTy(64) || Scalar->isDoubleTy();
  // zgpu_umin on i64 is refused, zgpu_compose_i64 is accepted, and a shuffle of f32 is accepted
  // unless the caller excludes folds across fibers.
  return Kind == FoldKind::Any || (!IsWide && (Kind == FoldKind::Narrow || !ExcludeCrossLane));
}

// On a GPU, canFold has the last word for the IDs it knows, and a no doesn't fall through to the
// list. Intrinsic::sqrt is in both: with a GPU target a double result is refused, with another
// target the list says yes.
bool canConstantFoldCallTo(const Function &Callee, bool ExcludeCrossLane) {
  const unsigned ID = getIntrinsicID(Callee);
  if (getFoldKind(ID) != FoldKind::None && getTargetTriple(Callee.getContext()).isGPU())
    return canFold(ID, Callee.getReturnType(), ExcludeCrossLane);
  // LLVM's own test wants a call and looks up its ID in LLVM's tables.
  switch (ID) {
  // Apart from sqrt, these have no fold in this file, and foldGpuCall returns null for them. A yes
  // here isn't a promise that foldGpuCall has an answer.
  case Intrinsic::bswap:
  case Intrinsic::convert_from_fp16:
  case Intrinsic::convert_to_fp16:
  case Intrinsic::ctlz:
  case Intrinsic::ctpop:
  case Intrinsic::cttz:
  case Intrinsic::pow:
  case Intrinsic::powi:
  case Intrinsic::sadd_with_overflow:
  case Intrinsic::smul_with_overflow:
  case Intrinsic::sqrt:
  case Intrinsic::ssub_with_overflow:
  case Intrinsic::uadd_with_overflow:
  case Intrinsic::umul_with_overflow:
  case Intrinsic::usub_with_overflow:
    return true;
  default:
    return false;
  }
}

// Folds across fibers are allowed here. A caller that must avoid them has to ask
// canConstantFoldCallTo with ExcludeCrossLane first.
Constant *foldGpuCall(unsigned ID, Type *Result, ArrayRef<Constant *> Operands) {
  if (!canFold(ID, Result, /*ExcludeCrossLane=*/false))
    return nullptr;
  auto *Vector = dyn_cast<FixedVectorType>(Result);
  if (!Vector)
    return foldScalarCall(ID, Result, Operands);
  // Each lane is folded as a scalar call of its own, and one lane without an answer gives up the
  // whole vector. Every operand is split, so a scalar operand beside vectors prevents the fold.
  SmallVector<Constant *, 8> Elements;
  for (unsigned Lane = 0; Lane != Vector->getNumElements(); ++Lane) {
    SmallVector<Constant *, 4> LaneOperands; // a null for an operand without elements
    for (Constant *Operand : Operands)
      LaneOperands.push_back(Operand->getAggregateElement(Lane));
    // The test for null must come first, because foldScalarCall looks into its operands without
    // checking them.
    Constant *Element = is_contained(LaneOperands, nullptr)
                            ? nullptr
                            : foldScalarCall(ID, Vector->getElementType(), LaneOperands);
    if (!Element)
      return nullptr;
    Elements.push_back(Element);
  }
  return ConstantVector::get(Elements);
}

// Folds only if every argument is a constant already. An indirect call has no callee to take an ID
// from, so it gives null too.
Constant *foldGpuCall(const CallBase &Call) {
  const Function *Callee = Call.getCalledFunction();
  SmallVector<Constant *, 4> Operands;
  for (const Use &Argument : Call.args())
    if (auto *Operand = dyn_cast<Constant>(Argument))
      Operands.push_back(Operand);
    else
      return nullptr;
  return Callee ? foldGpuCall(getIntrinsicID(*Callee), Call.getType(), Operands) : nullptr;
}

} // namespace zgpu
