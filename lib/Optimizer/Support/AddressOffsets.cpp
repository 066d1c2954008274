#include "Optimizer/Support/AddressOffsets.h"
#include "Analysis/KnownBits.h"
#include "Foundation/Intrinsics.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// V * Scale. The GPU multiplies numbers of 24 bits in one step and larger ones in several.
static Value *emitScaled(IRBuilderBase &Builder, Value *V, uint32_t Scale) {
  if (isPowerOf2_32(Scale))
    return Scale == 1 ? V : Builder.CreateShl(V, Log2_32(Scale));
  constexpr unsigned Narrow = 24;
  Module *M = Builder.GetInsertBlock()->getModule();
  Value *Factor = Builder.getInt32(Scale);
  if (!isUInt<Narrow>(Scale) || gpuKnownBits(V, M->getDataLayout()).countMaxActiveBits() > Narrow)
    return Builder.CreateMul(V, Factor);
  Function *Mul = Intrinsic::getDeclaration(M, Intrinsic::zgpu_umul24, {Builder.getInt32Ty()});
  return Builder.CreateCall(Mul, {V, Factor});
}

Value *emitAddressOffset(IRBuilderBase &Builder, const AddressTerms &Address) {
  Value *Sum = nullptr;
  auto Add = [&](Value *Part) { Sum = Sum ? Builder.CreateAdd(Sum, Part) : Part; };
  for (auto [V, WideScale] : Address.Terms) {
    const uint32_t Scale = WideScale;
    if (!Scale)
      continue;
    Value *Number = V->getType()->isPointerTy()
                        ? Builder.CreatePtrToInt(V, Builder.getInt32Ty())
                        : Builder.CreateSExtOrTrunc(V, Builder.getInt32Ty());
    if (int32_t(Scale) < 0 && isPowerOf2_32(-Scale) && Sum)
      Sum = Builder.CreateSub(Sum, emitScaled(Builder, Number, -Scale));
    else
      Add(emitScaled(Builder, Number, Scale));
  }
  if (Address.Offset || !Sum)
    Add(Builder.getInt32(Address.Offset));
  return Sum;
}

/// Does a term no longer tell a negative number from a large one? LLVM changes upper bits of a
/// value that the multiplication by the size of an element shifts out: -7 becomes 2^30 - 7, and a
/// shift to the right forgets the sign.
static bool hasLostBits(const AddressTerms &Address) {
  constexpr size_t MostParts = 64;
  SmallSetVector<std::pair<Value *, uint64_t>, 16> Parts;
  Parts.insert(Address.Terms.begin(), Address.Terms.end());
  for (size_t I = 0; I != Parts.size(); ++I) {
    if (I == MostParts)
      return true; // perhaps
    const auto [V, Scale] = Parts[I];
    Value *A, *B;
    const APInt *C;
    if (match(V, m_APInt(C))) {
      if (!isInt<32>(Scale * C->getSExtValue()))
        return true;
    } else if (match(V, m_LShr(m_Value(), m_APInt(C)))) {
      if (Scale && C->ule(countTrailingZeros(Scale)))
        return true;
    } else if (match(V, m_Mul(m_Value(A), m_APInt(C)))) {
      Parts.insert({A, Scale * C->getSExtValue()});
    } else if (match(V, m_Shl(m_Value(A), m_APInt(C))) && C->ult(32)) {
      Parts.insert({A, Scale << C->getZExtValue()});
    } else if (match(V, m_Select(m_Value(), m_Value(A), m_Value(B))) ||
               match(V, m_Add(m_Value(A), m_Value(B))) || match(V, m_Sub(m_Value(A), m_Value(B))) ||
               match(V, m_BitwiseLogic(m_Value(A), m_Value(B)))) {
      Parts.insert({A, Scale});
      Parts.insert({B, Scale});
    }
  }
  return false;
}

Value *emitAddressInUnits(IRBuilderBase &Builder, AddressTerms Address, unsigned Log2Unit) {
  if (!Address.moveBy(1u << Log2Unit) || hasLostBits(Address))
    return Builder.CreateLShr(emitAddressOffset(Builder, Address), Log2Unit);
  // Parts may be negative, though the sum never is.
  for (auto &Term : Address.Terms)
    Term.second = int64_t(Term.second) >> Log2Unit;
  // A constant address uses all 32 bits.
  Address.Offset =
      Address.isConstant() ? Address.Offset >> Log2Unit : int32_t(Address.Offset) >> Log2Unit;
  return emitAddressOffset(Builder, Address);
}

} // namespace zgpu
