//===- Reach.h - What `main` reaches --------------------------------------===//

#ifndef ZCC_FRONTEND_GLSL_SEMANTICS_REACH_H
#define ZCC_FRONTEND_GLSL_SEMANTICS_REACH_H

#include "Frontend/GLSL/Semantics/ParseContext.h"

namespace zcc {

/// Drops what nobody uses from the tree of a shader that is right: functions that `main` doesn't
/// reach, and the last elements of outputs. What references have told the context counts only where
/// they stay.
void keepReached(ParseContext &Context);

} // namespace zcc

#endif
