//===- LocationField.h - The word that says where a symbol is -------------===//
//
// Each record of a symbol has one: ZGPUSymbolInfo::LocationWord in a module,
// ZGPUObjSymbol::location in an object, Symbol::locationWord in a front end. Objects count
// locations and have Component for the rest; all others count components.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_LOCATIONFIELD_H
#define ZGPU_FOUNDATION_LOCATIONFIELD_H

#include <cstdint>

namespace zgpu::LocationField {

constexpr uint64_t Location = 0xFFFFF; ///< or a constant register, or the slot of a resource

// Where the others begin.
constexpr unsigned Qualifier = 28; ///< 9 bits: a front end's TypeQualifier
constexpr unsigned VPCPlace = 44;  ///< 8 bits: the component among all varyings between two stages
constexpr unsigned InputSlot = 46; ///< the same by locations
constexpr unsigned Interpolation = 53; ///< 4 bits
constexpr unsigned Component = 58;     ///< 2 bits

constexpr uint64_t IsPlaced = 1ull << 52;  ///< nobody may move it any more
constexpr uint64_t IsOutside = 1ull << 43; ///< in no register of the shader's own
constexpr uint64_t SystemSlot = IsOutside | IsPlaced;
constexpr uint64_t HasVPCPlace = 1ull << 60;

constexpr uint64_t Flat = 1ull << Interpolation;

constexpr uint64_t withLocation(uint64_t Word, uint64_t New) {
  return (Word & ~Location) | (New & Location);
}
constexpr uint64_t withVPCPlace(uint64_t Word, uint64_t New) {
  return (Word & ~(0xFFull << VPCPlace)) | (New & 0xFF) << VPCPlace;
}
/// An input that is the same for the whole triangle, at this component.
constexpr uint64_t makeFlatInput(uint64_t New) {
  return withVPCPlace(withLocation(Flat, New), New);
}

} // namespace zgpu::LocationField

#endif
