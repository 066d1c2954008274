//===- BitField.h - Neighbouring bits of a word ---------------------------===//

#ifndef ZGPU_SHADEROBJECT_BITFIELD_H
#define ZGPU_SHADEROBJECT_BITFIELD_H

#include <cstdint>

namespace zgpu {

/// Neighbouring bits of a word. Bit 0 is the lowest one.
struct BitField {
  uint8_t First;
  uint8_t Width = 1; ///< at most 32

  constexpr uint64_t max() const { return (uint64_t(1) << Width) - 1; }
  constexpr uint64_t mask() const { return max() << First; }
  constexpr bool fits(uint64_t Value) const { return Value <= max(); }

  constexpr uint32_t get(uint64_t Word) const { return uint32_t(Word >> First & max()); }
  /// The low bits of Value at their place, to be ORed into a word.
  constexpr uint64_t put(uint64_t Value) const { return (Value & max()) << First; }
  /// The word with another value in the field.
  constexpr uint64_t with(uint64_t Word, uint64_t Value) const {
    return (Word & ~mask()) | put(Value);
  }
  constexpr void set(uint64_t &Word, uint64_t Value) const { Word = with(Word, Value); }
};

} // namespace zgpu

#endif
