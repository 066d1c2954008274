/*
 * Emits 32-bit arithmetic for addresses given as scaled terms plus a constant, and keeps array
 * indices within their length. emitAddressOffset builds the sum and leaves each product to
 * emitScaled, which picks a shift, a 24-bit or a full multiplication. emitAddressInUnits shifts
 * either the finished sum or its parts before they are emitted.
 */
#include "Optimizer/Support/AddressOffsets.h"
#include "Analysis/KnownBits.h"
#include "Foundation/Intrinsics.h"

using namespace llvm;

namespace zgpu {

/// V * Scale. The GPU multiplies numbers of 24 bits in one step and larger ones in several.
static Value *emitScaled(IRBuilderBase &Builder, Value *V, uint32_t Scale) {
  if (isPowerOf2_32(Scale))
    return Scale == 1 ? V : Builder.CreateShl(V, Log2_32(Scale));
  constexpr unsigned Narrow = 24;
  Module *M = Builder.GetInsertBlock()->getModule();
  Value *Factor = Builder.getInt32(Scale);
  // A negative scale such as -12 is a huge unsigned number here, so it takes the full
  // multiplication, which wraps to the right result.
  if (!isUInt<Narrow>(Scale) || gpuKnownBits(V, M->getDataLayout()).countMaxActiveBits() > Narrow)
    return Builder.CreateMul(V, Factor);
  Function *Mul = Intrinsic::getDeclaration(M, Intrinsic::zgpu_umul24, {Builder.getInt32Ty()});
  return Builder.CreateCall(Mul, {V, Factor});
}

Value *emitAddressOffset(IRBuilderBase &Builder, const AddressTerms &Address) {
  Value *Sum = nullptr;
  auto Add = [&](Value *Part) { Sum = Sum ? Builder.CreateAdd(Sum, Part) : Part; };
  for (auto [V, WideScale] : Address.Terms) {
    // Addresses wrap at 32 bits, so the upper half of a scale has no effect.
    const uint32_t Scale = WideScale;
    if (!Scale)
      continue;
    Value *Number = V->getType()->isPointerTy()
                        ? Builder.CreatePtrToInt(V, Builder.getInt32Ty())
                        : Builder.CreateSExtOrTrunc(V, Builder.getInt32Ty());
    // A scale of -8 becomes a subtraction of V << 3, which spares the multiplication.
    if (int32_t(Scale) < 0 && isPowerOf2_32(-Scale))
      Sum = Builder.CreateSub(Sum ? Sum : Builder.getInt32(0), emitScaled(Builder, Number, -Scale));
    else
      Add(emitScaled(Builder, Number, Scale));
  }
  const uint32_t Offset = Address.Offset;
  // Without any part the result must still be a value, so a constant 0 is emitted.
  if (Offset || !Sum)
    Add(Builder.getInt32(Offset));
  return Sum;
}

Value *emitAddressInUnits(IRBuilderBase &Builder, AddressTerms Address, unsigned Log2Unit) {
  if (!Address.moveBy(1u << Log2Unit) || Log2Unit > Address.Log2Unit)
    return Builder.CreateLShr(emitAddressOffset(Builder, Address), Log2Unit);
  // Parts may be negative, though the sum never is.
  for (auto &Term : Address.Terms)
    Term.second = int64_t(Term.second) >> Log2Unit;
  // A constant address uses all 32 bits.
  Address.Offset = Address.isConstant() ? uint32_t(Address.Offset) >> Log2Unit
                                        : int64_t(Address.Offset) >> Log2Unit;
  return emitAddressOffset(Builder, Address);
}

Value *limitToLength(IRBuilderBase &Builder, Value *Index, uint64_t Length) {
  // A length of 0 counts as 1; otherwise the subtraction would wrap and limit nothing.
  Value *Last = ConstantInt::get(Index->getType(), std::max<uint64_t>(Length, 1) - 1);
  if (auto *Known = dyn_cast<ConstantInt>(Index))
    return Known->getValue().ult(Length) ? Index : Last;
  // Unsigned, so negative indices go to the last element, too: with a length of 8, -1 becomes 7.
  return Builder.CreateBinaryIntrinsic(llvm::Intrinsic::umin, Index, Last);
}

} // namespace zgpu
