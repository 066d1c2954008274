//===- Addresses.h - Addresses of elements and members --------------------===//
//
// An offset is in bytes. What it leads to is an operand or a pointer.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_ADDRESSES_H
#define ZCC_FRONTEND_BUILDER_ADDRESSES_H

#include "Foundation/ResourceUsage.h"
#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

/// Whoever computes an address or a slot with an index asks here first: behind the last of Length
/// elements lies what belongs to others. Shaders that nobody trusts get the last one instead. Of a
/// Length of 0 only the driver knows how much it is. Indices of a getelementptr are limited later;
/// see IndicesInRange.cpp.
llvm::Value *limitIndex(CodeGenHelper &Builder, llvm::Value *Index, uint32_t Length);
/// An element of a buffer that lies behind the end of each, but has a place that doesn't wrap.
uint32_t getFarthestElement(uint32_t Stride);
/// The index of an element in a buffer. What is far behind the end must not come back into the
/// buffer when its number is multiplied, as it is unless the buffer counts in such elements: in
/// words, or also in rows where it is uniform. Only strict robust access cares.
llvm::Value *limitElementIndex(CodeGenHelper &Builder, llvm::Value *Index, uint32_t Stride,
                               bool IsUniform);
/// The address of an element of an array of blocks, chosen at run time.
llvm::Value *createUboIndex(CodeGenHelper &Builder, llvm::Value *Base, llvm::Value *Index,
                            llvm::ArrayRef<zgpu::ResourceUsage> Resources);
llvm::Value *createSsboIndex(CodeGenHelper &Builder, llvm::Value *Base, llvm::Value *Index,
                             llvm::ArrayRef<zgpu::ResourceUsage> Resources);

llvm::Value *createByteOffsetPointer(CodeGenHelper &Builder, llvm::Value *Base, llvm::Value *Offset,
                                     llvm::Type *PtrTy, bool Precise = false,
                                     bool Invariant = false);
llvm::Value *createOffsetAddress(CodeGenHelper &Builder, llvm::Value *Base, uint32_t Offset,
                                 int Member = -1, bool Precise = false, bool Invariant = false,
                                 llvm::Instruction *Before = nullptr);
Operand *createOffsetAddressOperand(CodeGenHelper &Builder, llvm::Value *Base, uint32_t Offset,
                                    int Member = -1, bool Precise = false, bool Invariant = false,
                                    llvm::Instruction *Before = nullptr);
llvm::Value *createStridedElementAddress(CodeGenHelper &Builder, llvm::Value *Base, bool IsVector,
                                         uint32_t Offset, llvm::Value *DynamicOffset = nullptr,
                                         bool Precise = false, bool Invariant = false);
llvm::Value *createElementAddress(CodeGenHelper &Builder, llvm::Value *Base, uint32_t Offset,
                                  llvm::Value *DynamicOffset = nullptr, bool Precise = false,
                                  bool Invariant = false, llvm::Instruction *Before = nullptr);
llvm::Instruction *createElementDistance(CodeGenHelper &Builder, llvm::Value *Base,
                                         llvm::Value *Index, uint32_t Stride,
                                         llvm::Instruction *Before = nullptr);
llvm::Value *createDynamicElementAddress(CodeGenHelper &Builder, llvm::Value *Base,
                                         llvm::Value *Index, uint32_t Stride, bool Precise = false,
                                         bool Invariant = false,
                                         llvm::Instruction *Before = nullptr);
Operand *createDynamicElementAddressOperand(CodeGenHelper &Builder, llvm::Value *Base,
                                            llvm::Value *Index, uint32_t Stride,
                                            bool Precise = false, bool Invariant = false,
                                            llvm::Instruction *Before = nullptr);

//===--- What several of the builder's files need ----------------------------===//

bool isGlobalPointerType(const llvm::Type *Ty);
bool isVulkanWorkgroupPointer(const CodeGenHelper &Builder, const llvm::Type *Ty);

void markNamedPointerPrecise(CodeGenHelper &Builder, llvm::Value *V, bool Precise, bool Invariant);
llvm::Value *createIndexedLoad(CodeGenHelper &Builder, llvm::Value *Base, uint32_t Offset,
                               llvm::Value *DynamicOffset = nullptr, bool Precise = false,
                               bool Invariant = false, llvm::Instruction *Before = nullptr);

} // namespace zcc

#endif
