//===- StageVariables.h - What tessellation and geometry shaders have of their own ===//
//
// Their hidden inputs, and how their entry functions begin.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_STAGEVARIABLES_H
#define ZCC_FRONTEND_BUILDER_STAGEVARIABLES_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

void addTcsIoMetadata(CodeGenHelper &Builder, Symbol *Sym, llvm::Value *V, unsigned Category);
void addTesIoMetadata(CodeGenHelper &Builder, Symbol *Sym, llvm::Value *V, unsigned Category);
void addGsIoMetadata(CodeGenHelper &Builder, Symbol *Sym, llvm::Value *V, unsigned Category);
llvm::Value *readHiddenInput(CodeGenHelper &Builder, llvm::StringRef Name, uint64_t Location,
                             uint32_t TypeWord, llvm::Instruction *Before);
void setupTessControlEntry(CodeGenHelper &Builder);
void setupTessEvalEntry(CodeGenHelper &Builder);
void declareGeometryGlobals(CodeGenHelper &Builder);
void setupGeometryEntry(CodeGenHelper &Builder);

} // namespace zcc

#endif
