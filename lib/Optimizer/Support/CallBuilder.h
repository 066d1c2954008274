//===- CallBuilder.h - Calls of intrinsics, or the constants that they give -===//

#ifndef ZGPU_OPTIMIZER_SUPPORT_CALLBUILDER_H
#define ZGPU_OPTIMIZER_SUPPORT_CALLBUILDER_H

#include "llvm/IR/IRBuilder.h"

namespace zgpu {

/// A call of one of our intrinsics or LLVM's, marked `nounwind`.
llvm::CallInst *createCall(llvm::IRBuilderBase &Builder, unsigned ID,
                           llvm::ArrayRef<llvm::Type *> Types,
                           llvm::ArrayRef<llvm::Value *> Operands);

/// The same, but when all operands are constants and the GPU's answer is known, the answer.
llvm::Value *createCallOrFold(llvm::IRBuilderBase &Builder, unsigned ID,
                              llvm::ArrayRef<llvm::Type *> Types,
                              llvm::ArrayRef<llvm::Value *> Operands);

/// A call of a similar intrinsic, in front of Call and with its marks. LLVM's passes may do with it
/// what they may do with Call.
llvm::CallInst *createLike(llvm::CallInst &Call, unsigned ID, llvm::ArrayRef<llvm::Type *> Types,
                           llvm::ArrayRef<llvm::Value *> Operands);

/// The types that the called declaration has chosen for the open ones of its signature.
llvm::SmallVector<llvm::Type *, 4> getOverloadTypes(const llvm::CallInst &Call);

} // namespace zgpu

#endif
