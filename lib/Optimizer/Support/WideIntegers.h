//===- WideIntegers.h - 64-bit arithmetic in words of 32 bits -------------===//
//
//   x + y   =>   low  = x.low + y.low
//                high = x.high + y.high + (low < x.low)
//
// Often a word is known: then the operation is shorter, or gone. A product by a number below
// 2^32 has two factors less, and a comparison with 0 looks at one word.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_SUPPORT_WIDEINTEGERS_H
#define ZGPU_OPTIMIZER_SUPPORT_WIDEINTEGERS_H

#include "llvm/IR/IRBuilder.h"

namespace zgpu {

/// Does a 64-bit integer pass through the type: one of 33 to 64 bits, or a vector of them?
bool isWideInteger(const llvm::Type *Ty);
/// The words of a wide type: <2 x i32> for i64, <2N x i32> for <N x i64>. Other types stay.
llvm::Type *getEmulatedType(llvm::Type *Ty);
inline unsigned countWords(llvm::Type *Ty) {
  return llvm::cast<llvm::FixedVectorType>(getEmulatedType(Ty))->getNumElements();
}

/// A 64-bit integer.
struct Words {
  llvm::Value *Low, *High;
};

/// The words of a constant; null for an expression.
llvm::Constant *getConstantWord(const llvm::Constant *C, unsigned Index);

Words addWords(llvm::IRBuilderBase &B, Words X, Words Y);
Words subtractWords(llvm::IRBuilderBase &B, Words X, Words Y);
Words negateWords(llvm::IRBuilderBase &B, Words X);
Words multiplyWords(llvm::IRBuilderBase &B, Words X, Words Y);
/// Amount is a word, below 64.
Words shiftWords(llvm::IRBuilderBase &B, llvm::Instruction::BinaryOps Opcode, Words X,
                 llvm::Value *Amount);
/// And, or and xor.
Words combineBits(llvm::IRBuilderBase &B, llvm::Instruction::BinaryOps Opcode, Words X, Words Y);
llvm::Value *compareWords(llvm::IRBuilderBase &B, llvm::CmpInst::Predicate Pred, Words X, Words Y);
Words selectWords(llvm::IRBuilderBase &B, llvm::Value *Condition, Words X, Words Y);

/// Rounded to nearest, ties to even.
llvm::Value *convertWordsToFloat(llvm::IRBuilderBase &B, Words X, bool IsSigned);
/// Rounded toward zero. What is outside the range gives its nearest end, and no number gives 0.
Words convertFloatToWords(llvm::IRBuilderBase &B, llvm::Value *F, bool IsSigned);

} // namespace zgpu

#endif
