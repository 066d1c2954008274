//===- TypeFlags.h - What kind of number a value is ------------------------===//
//
// One word for width and kind, in which both front ends and the IR builder describe
// scalar types. No flag at all is a float of 32 bits.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_SYMBOLS_TYPEFLAGS_H
#define ZCC_SYMBOLS_TYPEFLAGS_H

#include <cstdint>

namespace zcc {

namespace TypeFlag {
enum : uint32_t {
  Bits16 = 1,
  Integer = 2,
  Unsigned = 4,
  Boolean = 8,
  Numeric = 0x10, ///< in type records only
  Bits8 = 0x1000,
  Bits64 = 0x2000
};
}

/// Widths of data, ordered by size. Values of 8 bits are computed in registers of 16.
enum WidthCode : int {
  E_WIDTH_QUARTER = -2,
  E_WIDTH_HALF = -1,
  E_WIDTH_SINGLE = 0,
  E_WIDTH_DOUBLE = 1
};

inline WidthCode getWidthCode(uint32_t TypeFlags) {
  if (TypeFlags & TypeFlag::Bits16)
    return E_WIDTH_HALF;
  if (TypeFlags & TypeFlag::Bits8)
    return E_WIDTH_QUARTER;
  return TypeFlags & TypeFlag::Bits64 ? E_WIDTH_DOUBLE : E_WIDTH_SINGLE;
}

} // namespace zcc

#endif
