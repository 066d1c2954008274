//===- MeshShaders.h - Task and mesh shaders ------------------------------===//
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_MESHSHADERS_H
#define ZCC_FRONTEND_BUILDER_MESHSHADERS_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

llvm::Value *getSemanticValue(CodeGenHelper &Builder, uint32_t Semantic);
llvm::Value *loadWorkGroupId(CodeGenHelper &Builder);
llvm::GlobalVariable *createMeshPayloadGlobal(CodeGenHelper &Builder, llvm::PointerType *Ty);
/// Action isn't inserted yet. Multiview shaders run it for the first view only. RecordFooter is
/// for an action that ends the shader.
void emitInFirstInvocation(CodeGenHelper &Builder, llvm::StringRef Name, llvm::Instruction *Action,
                           bool Multiview, bool RecordFooter);
void emitMeshPrimitiveIndices(CodeGenHelper &Builder, Operand *Indices, Operand *PrimitiveIndex);
void setMeshPrimitiveSpecialAttribute(CodeGenHelper &Builder, Operand *V, Operand *PrimitiveIndex,
                                      uint32_t Semantic);
void storeMeshOutputAttribute(CodeGenHelper &Builder, Operand *Destination, Operand *V,
                              Operand *Index, bool IsPerVertex);
/// To be called when all functions have their last block.
void finalizeMeshShader(CodeGenHelper &Builder, bool IsMesh);

//===--- What several of the builder's files need ----------------------------===//

void storeNumWorkGroupsFromSemantics(CodeGenHelper &Builder, llvm::Value *Destination, bool IsTask);

} // namespace zcc

#endif
