//===- ModifierWord.h - What an instruction has besides its operands ------===//
//
// The last explicit operand of nearly every instruction is an immediate of 64 bits, the modifier
// word: modifiers of the sources and the result, repeats, waits, jump marks, and notes that passes
// leave for one another. 0 means none. ZGPUInstrInfo reads and writes that of an instruction.
//
//   Mod::ComponentX | Mod::LongSync | Mod::RepeatCount.put(2)
//
// ModifierBits.def says what each bit means. A new instruction that writes one component has at
// least Mod::ComponentX.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_MODIFIERWORD_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_MODIFIERWORD_H

#include "ShaderObject/BitField.h"

namespace zgpu {

/// Modifier of a source. In branches Negate inverts the condition, in logic the bits.
enum SourceModifier : unsigned { NoSourceModifier, Negate, Absolute, NegatedAbsolute };
/// Modifier of a result.
enum OutputModifier : unsigned { NoOutputModifier, OutputEven, OutputPositive, OutputNegative };

/// Is a value the same for all fibers that work on it together?
enum Uniformity : unsigned {
  Varying = 0,
  WaveUniform = 2,  ///< for a wave
  ShaderUniform = 3 ///< for the whole draw or dispatch
};

namespace Mod {

enum : uint64_t {
#define FLAG(Bit, Instructions, Name) Name = 1ull << Bit,
#include "Backend/Target/Description/ModifierBits.def"
  ComponentX = 1, ///< the first one of Components
  AllComponents = 15
};

#define FIELD(First, Width, Instructions, Name) constexpr BitField Name{First, Width};
#include "Backend/Target/Description/ModifierBits.def"

constexpr BitField source(unsigned Index) { return {uint8_t(4 + 2 * Index), 2}; }
/// Sources 0 and 1 have changed places.
constexpr uint64_t swapSources(uint64_t Word) {
  return source(0).with(source(1).with(Word, source(0).get(Word)), source(1).get(Word));
}
constexpr BitField RepeatBits{14, 6}; ///< the increments and the count
constexpr BitField NopCount{14, 2};   ///< ALU2 and ALU3 without a repeat: empty slots behind it

/// Was the value the same for a whole wave when the instruction was selected?
constexpr bool isUniform(uint64_t Word) { return Uniformity.get(Word) >= WaveUniform; }

} // namespace Mod
} // namespace zgpu

#endif
