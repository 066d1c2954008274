//===- FastMath.h - Who may compute something else than is written --------===//

#ifndef ZGPU_OPTIMIZER_SUPPORT_FASTMATH_H
#define ZGPU_OPTIMIZER_SUPPORT_FASTMATH_H

#include "llvm/IR/Operator.h"

namespace zgpu {

/// On conversions this metadata stands for the fast-math flag that LLVM has no place for.
constexpr llvm::StringLiteral ConversionMark = "reassoc";

/// From here on I is computed as it is written.
inline void clearFastMath(llvm::Instruction &I) {
  if (llvm::isa<llvm::FPMathOperator>(I))
    I.copyFastMathFlags(llvm::FastMathFlags());
  else if (I.hasMetadataOtherThanDebugLoc())
    I.setMetadata(ConversionMark, nullptr);
}

} // namespace zgpu

#endif
