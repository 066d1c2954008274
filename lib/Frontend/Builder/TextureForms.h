//===- TextureForms.h - What a texture function says beside its operands ----===//

#ifndef ZCC_FRONTEND_BUILDER_TEXTUREFORMS_H
#define ZCC_FRONTEND_BUILDER_TEXTUREFORMS_H

#include <cstdint>

namespace zcc {

/// Flags of generateTextureSample and its relatives.
namespace TextureForm {
enum : uint32_t {
  ExplicitLevel = 1,
  Gradient = 4,
  Shadow = 8,
  Projective = 0x10,
  Result16Bit = 0x20,
  ResultInt = 0x40,
  ResultUint = 0x80,
  WideCoordinates = 0x400, ///< computes with 32 bits whatever the coordinates have
  SampleIndex = 0x800,     ///< the level's operand is the number of a sample
  QuerySamples = 0x4000,
  QueryLevels = 0x8000
};
}

struct SamplerKind {
  uint8_t Coordinates = 0; ///< without the layer of an array
  uint8_t Dimension = 0;   ///< 1, 2, 3, or 4 for a cube
  bool Signed = false;     ///< holds signed integers
  bool Arrayed = false;
};

/// TypeCode is a SymbolType::dimension.
SamplerKind getSamplerDimensionInfo(unsigned TypeCode);
/// The code of an array of such textures; the same code for those without one.
unsigned getArrayedSampler(unsigned TypeCode);

} // namespace zcc

#endif
