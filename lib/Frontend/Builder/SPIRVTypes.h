//===- SPIRVTypes.h - The IR types of SPIR-V's types ----------------------===//
//
// Relaxed makes numbers of 32 bits 16 bits wide.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_SPIRVTYPES_H
#define ZCC_FRONTEND_BUILDER_SPIRVTYPES_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

inline bool isVkPointerType(const CodeGenHelper &Builder, const llvm::Type *Ty) {
  return Builder.mVkPointerTy && Ty == Builder.mVkPointerTy;
}

llvm::Type *getLLVMTypeForTypeId(CodeGenHelper &Builder, uint32_t TypeId, bool Relaxed);
/// What a variable, an element or a member of this type is: a pointer into buffers is a
/// $VkPointer.
llvm::Type *getStoredType(CodeGenHelper &Builder, uint32_t TypeId, bool Relaxed);
/// Null for a kind without an IR type.
llvm::Type *getLLVMTypeForTypeRecord(CodeGenHelper &Builder, const SPVTypeRecord *Record,
                                     bool Relaxed);
llvm::StructType *getVkPointerType(CodeGenHelper &Builder);
llvm::PointerType *getPointerTypeForTypeRecord(CodeGenHelper &Builder, const SPVTypeRecord *Record,
                                               bool Relaxed);
llvm::PointerType *getWorkgroupPointerTypeForTypeId(CodeGenHelper &Builder, uint32_t TypeId,
                                                    bool Relaxed);
llvm::PointerType *getPhysicalStorageBufferPointerType(CodeGenHelper &Builder, uint32_t TypeId,
                                                       const SPVTypeRecord *Record);
llvm::Type *getCoopMatVectorType(const CodeGenHelper &Builder, llvm::Type *ComponentTy);
llvm::FunctionType *getLLVMFunctionType(CodeGenHelper &Builder, const SPVTypeRecord *Record,
                                        bool Relaxed, llvm::ArrayRef<bool> ParameterRelaxed);
bool isBufferPointerType(const SPVTypeRecord *Record);
bool isBufferPointerTypeId(const CodeGenHelper &Builder, uint32_t TypeId);
bool isWorkgroupPointerType(const CodeGenHelper &Builder, const SPVTypeRecord *Record);
bool isWorkgroupPointerTypeId(const CodeGenHelper &Builder, uint32_t TypeId);

} // namespace zcc

#endif
