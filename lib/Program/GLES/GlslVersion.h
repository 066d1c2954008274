//===- GlslVersion.h - The language version that a shader asks for --------===//

#ifndef ZCC_PROGRAM_GLES_GLSLVERSION_H
#define ZCC_PROGRAM_GLES_GLSLVERSION_H

#include "llvm/ADT/StringRef.h"
#include <cstdint>

namespace zcc {

/// What `#version` says: 100, 300, 310, 320 or 400. 100 without such a line; 0 when it isn't valid,
/// which the front end then reports.
uint32_t sniffGlslVersion(llvm::StringRef Text);

} // namespace zcc

#endif
