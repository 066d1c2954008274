//===- NamedConstants.h - The numbers of what the driver gives at each draw -===//

#ifndef ZCC_SYMBOLS_NAMEDCONSTANTS_H
#define ZCC_SYMBOLS_NAMEDCONSTANTS_H

#include <cstdint>

namespace zcc {

namespace NamedConstant {
enum : uint32_t {
#define NAMED_CONSTANT(Number, Id, Name, Neutral, Description, Meaning) Id = Number,
#include "zcc/NamedConstants.def"
  Count
};
/// Buffers of atomic counters whose bases the driver gives.
constexpr uint32_t NumCounterBases = 8;
} // namespace NamedConstant

} // namespace zcc

#endif
