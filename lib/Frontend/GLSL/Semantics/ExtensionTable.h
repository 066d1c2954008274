//===- ExtensionTable.h - The extensions that GLSL shaders can name -------===//

#ifndef ZCC_FRONTEND_GLSL_SEMANTICS_EXTENSIONTABLE_H
#define ZCC_FRONTEND_GLSL_SEMANTICS_EXTENSIONTABLE_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include <cstdint>

namespace zcc {

/// The number of an extension: its row in the table, and its bit in a set of extensions.
enum GlslExtension : unsigned {
#define EXTENSION(Index, Name, Implied, Aliases, Stages, Versions) Name##_ext = Index,
#include "Frontend/GLSL/Semantics/ExtensionTable.def"
#undef EXTENSION
  NumGlslExtensions
};

constexpr uint64_t extensionBit(GlslExtension E) { return uint64_t(1) << E; }

struct ExtensionRow {
  uint64_t ownBit;
  uint64_t impliedBits; ///< what `enable` switches on
  uint64_t aliasBits;   ///< what `disable` switches off
  uint64_t stageMask;   ///< a bit for each GlslStage that may name it
  const char *name;
  uint32_t versionMask; ///< bits of getVersionClass
};

extern const ExtensionRow ExtensionTable[NumGlslExtensions];

/// What version 320 has without any directive.
extern const uint64_t EsThreeTwoCoreSet;

/// 1, 2, 4, 8 for versions 100, 300, 310, 320; 0 for any other.
uint32_t getVersionClass(int32_t Version);

/// What a directive asks for, by the words of `#extension`.
enum ExtensionBehavior : uint32_t {
  ExtensionRequire = 1,
  ExtensionEnable,
  ExtensionWarn,
  ExtensionDisable
};

} // namespace zcc

#endif
