//===- TreePasses.h - The passes of AST_Patcher, in their order -----------===//

#ifndef ZCC_FRONTEND_GLSL_CODEGEN_TREEPASSES_H
#define ZCC_FRONTEND_GLSL_CODEGEN_TREEPASSES_H

#include "Frontend/GLSL/Semantics/CodegenOptions.h"
#include "Frontend/GLSL/Semantics/Tree.h"

namespace zcc {

class ParseContext;

/// Marks what can't be left out or done twice. Returns false when a tessellation control shader
/// writes to an output that isn't its own; no code can be made of it.
bool markEffects(IntermNode *Root, ParseContext &Context);

/// Gives each expression a precision, and says where values change theirs. Masks can be null.
void setPrecisions(IntermNode *Root, const ParseContext &Context, const HighpFunctionMasks *Masks);

} // namespace zcc

#endif
