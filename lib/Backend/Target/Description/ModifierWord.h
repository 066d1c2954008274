//===- ModifierWord.h - What an instruction has besides its operands ------===//
//
// The last explicit operand of nearly every instruction is an immediate of 64 bits, the modifier
// word: modifiers of the sources and the result, repeats, waits, jump marks, and notes that passes
// leave for one another. 0 means none. ZGPUInstrInfo reads and writes the fields of an instruction.
//
// A new instruction that writes one component has at least Mod::ComponentX.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_MODIFIERWORD_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_MODIFIERWORD_H

#include <cstdint>

namespace zgpu {

/// Modifier of a source. In branches Negate inverts the condition.
enum SourceModifier : unsigned { NoSourceModifier, Negate, Absolute, NegatedAbsolute };
/// Modifier of a result.
enum OutputModifier : unsigned { NoOutputModifier, OutputEven, OutputPositive, OutputNegative };

namespace Mod {

enum : uint64_t {
  ComponentX = 1, ///< bits 0 to 3: the components that are written
  AllComponents = 15,
  ShiftRight = 1 << 10, ///< "(shr)"; in an addition: the result may lose its lowest bit
  Saturate = 1 << 11,
  LongSync = 1 << 12,          ///< "(sy)": waits for textures and memory
  ShortSync = 1 << 13,         ///< "(ss)": waits for the transcendental unit and local memory
  Source0Increments = 1 << 14, ///< source 0 advances with each repetition; source 1 and 2 follow
  Source1Increments = 1 << 15,
  Source2Increments = 1 << 16,
  UnlockRegion = 1 << 20,  ///< "(ul)": ends a region in which an address register is locked
  Jump = 1 << 21,          ///< "(jp)": a jump may come here
  Keep = 1 << 22,          ///< never dead
  SwapPrecision = 1 << 23, ///< the result has the other precision
  PredicateResult = 1 << 24,
  FormA = 1 << 29,               ///< aliases: the alias-rt form; samples: bytes in half registers
  FormB = 1 << 30,               ///< samples: bytes in full registers
  NotFolded = 1ull << 36,        ///< a move that must stay
  UniformPredicate = 1ull << 47, ///< its predicates don't make it non-uniform
  PredicateSense = 1ull << 48,
  SharedLoad = 1ull << 49, ///< a buffer load that gives all fibers the same
  GlobalScope = 1ull << 50, ///< a fence also covers global memory
  SpillReload = 1ull << 51, ///< saves or restores a register
};

/// Fields of more than one bit.
struct Field {
  unsigned Position, Width;
  constexpr uint64_t mask() const { return ((1ull << Width) - 1) << Position; }
  constexpr unsigned get(uint64_t Word) const { return (Word & mask()) >> Position; }
  constexpr uint64_t set(uint64_t Word, uint64_t Value) const {
    return (Word & ~mask()) | (Value << Position & mask());
  }
};
constexpr Field Components{0, 4};
constexpr Field source(unsigned Index) { return {4 + 2 * Index, 2}; } ///< a SourceModifier
constexpr Field NopCount{14, 2};    ///< ALU2 and ALU3 without a repeat: empty slots behind it
constexpr Field RepeatBits{14, 6};  ///< the increments and the count
constexpr Field RepeatCount{17, 3}; ///< further executions with the next registers
constexpr Field Output{25, 2};      ///< an OutputModifier
constexpr Field BranchMode{29, 2};
constexpr Field Uniformity{33, 2};
constexpr Field RelativeRange{37, 7}; ///< registers that an access through a0 may reach

} // namespace Mod
} // namespace zgpu

#endif
