//===- FrontEndState.h - What GLSL compiles of a thread have in common ----===//
//
// The extensions and limits that the driver offers. They are written before each
// compile and belong to the thread's LLVM context.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_GLSL_SEMANTICS_FRONTENDSTATE_H
#define ZCC_FRONTEND_GLSL_SEMANTICS_FRONTENDSTATE_H

#include "Frontend/GLSL/Semantics/ExtensionTable.h"
#include <string>

namespace zcc {

/// Built-in constants whose value a shader can use in constant expressions.
enum ValuedLimit : unsigned {
  MaxVertexAttribs,
  MaxVertexUniformVectors,
  MaxVaryingVectors,
  MaxVertexTextureImageUnits,
  MaxCombinedTextureImageUnits,
  MaxTextureImageUnits,
  MaxFragmentUniformVectors,
  MaxDrawBuffers,
  MaxDualSourceDrawBuffers,
  NumValuedLimits
};

struct FrontEndState {
  /// One for each extension that shaders can name.
  bool extensionSupport[NumGlslExtensions] = {};
  int32_t limits[NumValuedLimits] = {};
  /// `#define` lines for versions 100, 300, 310 and 320.
  std::string preambles[4];
};

/// The state of the thread's LLVM context. It is made when it is first asked for.
FrontEndState &getFrontEndState();

/// Fills the state from what the context knows. Limits: words 0 to 4, 6 to 8 and 19 are read.
/// Flags: 42 words, one for each extension or pair of them. Both may be null. Always true.
bool buildExtensionPredefines(const int32_t *Limits, const uint32_t *Flags);

/// Nothing is less than these, whatever the driver says.
int32_t getLeastLimit(ValuedLimit Limit);

} // namespace zcc

#endif
