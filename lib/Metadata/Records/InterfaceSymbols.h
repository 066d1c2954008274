//===- InterfaceSymbols.h - Inputs and outputs, and their registers -------===//

#ifndef ZCC_METADATA_RECORDS_INTERFACESYMBOLS_H
#define ZCC_METADATA_RECORDS_INTERFACESYMBOLS_H

#include "Metadata/MetadataContext.h"
#include "ShaderObject/Records.h"
#include <optional>

namespace zcc {

/// ShaderObjectHeader::mode of all that comes from GLSL and SPIR-V.
constexpr uint32_t GraphicsMode = 6;
bool isGraphicsMode(const MetadataContext &Context);

/// What the driver learns of one variable. Its place among the varyings isn't set.
metadata::PAVONA_GENERIC_SYMBOL makeGenericSymbol(const zgpu::ZGPUObjSymbol &Record);

/// Which attributes the binning pass reads: a bit for each location.
uint32_t countBinningAttributes(MetadataContext &Context, uint32_t &Mask, uint32_t &Count);

/// Records of single streams of a geometry shader are asked for with such an element index.
constexpr uint32_t IndexIsStream = 1u << 27;
inline std::optional<uint32_t> getStreamOfIndex(uint32_t Index) {
  return Index & IndexIsStream ? std::optional(Index & 3) : std::nullopt;
}

} // namespace zcc

#endif
