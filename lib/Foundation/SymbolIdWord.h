//===- SymbolIdWord.h - The word that says what a symbol is ---------------===//
//
// ZGPUSymbolInfo::IdWord has the code of the symbol's type in the driver's numbering, what the GPU
// calls it (Semantics.h), and a bit for each component that it has.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_SYMBOLIDWORD_H
#define ZGPU_FOUNDATION_SYMBOLIDWORD_H

#include <cstdint>

namespace zgpu {

/// Of one to four numbers.
constexpr uint32_t getSymbolTypeCode(unsigned Components, bool IsHalf, bool IsInteger) {
  constexpr uint8_t Codes[2][3][2] = {{{8, 7}, {35, 31}, {36, 32}}, {{4, 3}, {22, 18}, {24, 19}}};
  const unsigned Width = Components == 2 ? 1 : Components == 3 || Components == 4 ? 2 : 0;
  return Codes[IsInteger][Width][IsHalf];
}

constexpr uint32_t makeSymbolIdWord(uint32_t Semantic, unsigned Components, bool IsInteger,
                                    bool IsHalf = false) {
  return getSymbolTypeCode(Components, IsHalf, IsInteger) | (Semantic & 0xFF) << 8 |
         ((1u << Components) - 1) << 18;
}

/// Most values that the GPU gives are one integer.
constexpr uint32_t makeIntegerIdWord(uint32_t Semantic) {
  return makeSymbolIdWord(Semantic, 1, /*IsInteger=*/true);
}

} // namespace zgpu

#endif
