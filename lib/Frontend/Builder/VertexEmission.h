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
/// Where the emitted vertex has the value of an output, once the whole shader is built.
llvm::Constant *keepOutput(CodeGenHelper &Builder, llvm::Constant *Output);

} // namespace zcc

#endif
