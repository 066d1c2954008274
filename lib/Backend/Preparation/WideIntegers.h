//===- WideIntegers.h - 64-bit arithmetic in words of 32 bits -------------===//

#ifndef ZGPU_BACKEND_PREPARATION_WIDEINTEGERS_H
#define ZGPU_BACKEND_PREPARATION_WIDEINTEGERS_H

#include "llvm/IR/IRBuilder.h"

namespace zgpu {

struct Words {
  llvm::Value *Low, *High;
};

/// The words that an i64 is made of, when they stand somewhere.
llvm::Optional<Words> findWords(llvm::IRBuilderBase &B, llvm::Value *V);
/// The words of any i64.
Words splitWords(llvm::IRBuilderBase &B, llvm::Value *V);
llvm::Value *joinWords(llvm::IRBuilderBase &B, Words W);

/// Any binary operation on i64 but divisions. Null for those.
llvm::Value *expandWideOperation(llvm::IRBuilderBase &B, llvm::BinaryOperator &I);
llvm::Value *compareWide(llvm::IRBuilderBase &B, const llvm::ICmpInst &I);
/// Rounded to nearest, ties to even.
llvm::Value *convertWideToFloat(llvm::IRBuilderBase &B, llvm::Value *V, bool IsSigned);
/// Rounded toward zero. F is a float.
llvm::Value *convertFloatToWide(llvm::IRBuilderBase &B, llvm::Value *F, bool IsSigned);

} // namespace zgpu

#endif
