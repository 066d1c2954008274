//===- Trust.h - Whose shader is it? ----------------------------------------===//

#ifndef ZCC_REQUEST_TRUST_H
#define ZCC_REQUEST_TRUST_H

#include "Request/CompileData.h"

namespace zcc {

/// Any page may give a browser its shaders. They must neither see nor change what others have in
/// memory.
inline bool isUntrusted(const CompileData &Data, const StageOptions &Options) {
  return Options.EnableRobustBufferAccess || Options.EnableRobustBufferAccess2 ||
         Data.EnableLMOOBCheck;
}

} // namespace zcc

#endif
