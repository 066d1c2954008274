//===- TextureShape.h - Which arguments a texture function has ------------===//

#ifndef ZCC_FRONTEND_GLSL_SEMANTICS_TEXTURESHAPE_H
#define ZCC_FRONTEND_GLSL_SEMANTICS_TEXTURESHAPE_H

#include <cstdint>

namespace zcc {

/// All texture functions are one operator, EOpTexture, with a set of these. The first bits are
/// those of the IR builder (TextureForms.h).
namespace TextureShape {
enum : uint32_t {
  Plain = 0,
  Lod = 1, ///< a level stands last
  Offset = 2,
  Grad = 4,
  Compare = 8,
  Proj = 0x10,
  Size = 0x100,
  Gather = 0x200,
  HighpCoordinate = 0x400,
  Fetch = 0x800, ///< of a sample
  OfBuffer = 0x1000,
  FourOffsets = 0x2000,
  Subsampled = 0x20000
};
}

} // namespace zcc

#endif
