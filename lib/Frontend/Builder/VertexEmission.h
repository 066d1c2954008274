//===- VertexEmission.h - Vertices and primitives of geometry shaders -----===//
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_VERTEXEMISSION_H
#define ZCC_FRONTEND_BUILDER_VERTEXEMISSION_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

void setGeometryStreamActive(CodeGenHelper &Builder, unsigned Stream, bool Enable);

void generateEmitVertex(CodeGenHelper &Builder, unsigned Stream);
void generateEndPrimitive(CodeGenHelper &Builder, unsigned Stream);
/// Returns whether a block was opened that runs only while the shader may emit vertices. It ends
/// with a branch to JoinBlock.
bool beginBoundedEmit(CodeGenHelper &Builder, llvm::BasicBlock *&EmitBlock,
                      llvm::BasicBlock *&JoinBlock);

} // namespace zcc

#endif
