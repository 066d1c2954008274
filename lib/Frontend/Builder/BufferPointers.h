//===- BufferPointers.h - Pointers into buffers ---------------------------===//
//
// A shader may keep pointers into uniform and storage blocks in variables. Such a pointer is a
// structure, $VkPointer, that says which buffer and where in it.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_BUFFERPOINTERS_H
#define ZCC_FRONTEND_BUILDER_BUFFERPOINTERS_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

Operand *generateRuntimeArrayLength(CodeGenHelper &Builder, Operand *Buffer, uint32_t Stride,
                                    uint32_t ArrayOffset);

// Pointers into uniform and storage blocks that a shader keeps in variables.
Operand *createVkPointerVariable(CodeGenHelper &Builder);
llvm::Value *makeVkPointer(CodeGenHelper &Builder, Operand *Source);
llvm::Value *storeAsVkPointer(CodeGenHelper &Builder, Operand *Source, llvm::Value *Destination);
llvm::Value *loadThroughVkPointer(CodeGenHelper &Builder, llvm::Value *VkPointer,
                                  llvm::Type *ResultTy);
void storeValueThroughVkPointer(CodeGenHelper &Builder, llvm::Value *V, llvm::Value *VkPointer);
llvm::Value *offsetVkPointer(CodeGenHelper &Builder, llvm::Value *VkPointer,
                             llvm::Value *ByteOffset);
llvm::Value *indexVkPointerArray(CodeGenHelper &Builder, llvm::Value *VkPointer,
                                 llvm::Value *Index);
llvm::Value *selectVkPointer(CodeGenHelper &Builder, llvm::Value *Condition, Operand *A,
                             Operand *B);
llvm::Value *castPointerToWorkgroup(CodeGenHelper &Builder, llvm::Value *Pointer);

//===--- What several of the builder's files need ----------------------------===//

/// Loads a value from a buffer, or stores ToStore.
llvm::Value *createUAVAccess(CodeGenHelper &Builder, llvm::Type *Ty, uint32_t Mode,
                             llvm::Value *BindingSet, llvm::Value *BindlessOffset,
                             llvm::Value *Offset, llvm::Value *ToStore);

llvm::Value *getSizeThroughVkPointer(CodeGenHelper &Builder, llvm::Value *VkPointer);

} // namespace zcc

#endif
