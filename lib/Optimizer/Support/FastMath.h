//===- FastMath.h - Who may compute something else than is written --------===//

#ifndef ZGPU_OPTIMIZER_SUPPORT_FASTMATH_H
#define ZGPU_OPTIMIZER_SUPPORT_FASTMATH_H

#include "llvm/IR/Operator.h"

namespace zgpu {

/// On conversions this metadata stands for the fast-math flag that LLVM has no place for.
constexpr llvm::StringLiteral ConversionMark = "reassoc";

constexpr llvm::StringLiteral MediumMark = "medium";

/// Says that the float I is of medium precision: where registers are short, it may wait in 16 bits.
/// That takes a mark and the flag `afn`. LLVM hands flags on to intermediate results, which may
/// need more bits, but not marks. Of two equal values it keeps one, with the flags that both have.
inline void markMedium(llvm::Instruction &I) {
  if (!llvm::isa<llvm::FPMathOperator>(I))
    return;
  I.setHasApproxFunc(true);
  I.setMetadata(MediumMark, llvm::MDNode::get(I.getContext(), {}));
}

inline bool isMedium(const llvm::Instruction &I) {
  return I.hasMetadataOtherThanDebugLoc() && llvm::isa<llvm::FPMathOperator>(I) &&
         I.hasApproxFunc() && I.getMetadata(MediumMark);
}

/// Says that the float I is rounded to medium precision, but computed from values that have more.
/// `arcp` tells the two apart, also where one stands for two equal values: it means something to
/// divisions only, and these are never computed in halves.
inline void markRounded(llvm::Instruction &I) {
  markMedium(I);
  if (llvm::isa<llvm::FPMathOperator>(I) && I.getOpcode() != llvm::Instruction::FDiv)
    I.setHasAllowReciprocal(false);
}

/// May I be computed in 16 bits, too?
inline bool isMediumArithmetic(const llvm::Instruction &I) {
  return isMedium(I) && I.hasAllowReciprocal();
}

/// T with halves in place of its numbers.
inline llvm::Type *getHalfType(llvm::Type *T) {
  return T->getWithNewType(llvm::Type::getHalfTy(T->getContext()));
}

inline bool isAddOrSub(const llvm::Instruction &I) {
  return I.getOpcode() == llvm::Instruction::FAdd || I.getOpcode() == llvm::Instruction::FSub;
}

/// May I give something else where a NaN or an infinity is involved, such as 0 for `x * 0.0`?
/// Sums and products have no `nnan`, with which LLVM takes constant NaNs for undefined, so `nsz`
/// says it, too.
inline bool ignoresNaNs(const llvm::Instruction &I) {
  return llvm::isa<llvm::FPMathOperator>(I) && (I.hasNoNaNs() || I.hasNoSignedZeros());
}

/// From here on I is computed as it is written.
inline void clearFastMath(llvm::Instruction &I) {
  if (llvm::isa<llvm::FPMathOperator>(I))
    I.copyFastMathFlags(llvm::FastMathFlags());
  else if (I.hasMetadataOtherThanDebugLoc())
    I.setMetadata(ConversionMark, nullptr);
}

/// From here on I has the bits that its text gives, but for the sign of a zero. What only
/// infinities and NaNs could tell may still be folded: the rotations of a vertex are full of `x *
/// 0.0 + y`.
inline void keepFiniteMath(llvm::Instruction &I) {
  if (!llvm::isa<llvm::FPMathOperator>(I))
    return clearFastMath(I);
  llvm::FastMathFlags Flags = I.getFastMathFlags();
  Flags.setAllowReassoc(false);
  Flags.setAllowReciprocal(false);
  Flags.setAllowContract(false);
  Flags.setApproxFunc(false);
  I.copyFastMathFlags(Flags);
}

} // namespace zgpu

#endif
