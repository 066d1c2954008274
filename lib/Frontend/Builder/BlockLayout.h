//===- BlockLayout.h - Where members are in a block -----------------------===//
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_BLOCKLAYOUT_H
#define ZCC_FRONTEND_BUILDER_BLOCKLAYOUT_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

/// How many units of samplers a type takes.
uint32_t countSamplerUnits(const GlslType &Ty);

SymbolType getSymbolTypeForGlslType(const CodeGenHelper &Builder, const GlslType &Ty);
/// For Member = the number of fields the size of the structure.
uint32_t getStructMemberOffset(const CodeGenHelper &Builder, const GlslType &Struct,
                               unsigned Member);
uint32_t getArrayStrideForGlslType(const CodeGenHelper &Builder, const GlslType &Array);
uint32_t getMatrixStrideForGlslType(const CodeGenHelper &Builder, const GlslType &Matrix);
uint32_t getMatrixElementOffsetForGlslType(const CodeGenHelper &Builder, const GlslType &Matrix,
                                           unsigned Column, unsigned Row);
/// In memory that isn't a block.
uint64_t getMemberByteOffset(const CodeGenHelper &Builder, const GlslType &Ty, int Index);
uint32_t getStructSamplerCount(const GlslType &Struct, unsigned Count);

} // namespace zcc

#endif
