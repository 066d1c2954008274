//===- BuiltInVariables.h - The variables that no shader declares ---------===//
//
// Each built-in variable has a storage qualifier of its own, and a row in
// BuiltInVariables.def that says what it is. Qualifiers.def has the names of qualifiers that
// messages print.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_SYMBOLS_BUILTINVARIABLES_H
#define ZCC_SYMBOLS_BUILTINVARIABLES_H

#include <cstdint>

namespace zcc {

enum BuiltInQualifier : unsigned {
#define BUILT_IN(Number, Name, Place, Width, Semantic, Index, Languages) Evq##Name = Number,
#include "Symbols/BuiltInVariables.def"
  EvqInterfaceBlockIn = 16,
  EvqInterfaceBlockOut = 17,
  EvqPrimitiveOutput = 29, ///< of a mesh shader
  EvqPrimitiveInput = 30,
  EvqFirstInternalConstant = EvqWorkGroupSize,
  EvqMaxSamples = 108,
  EvqLastInternalConstant = 170,
  EvqFirstYuvStandard = 171, ///< itu_601 to itu_709
  EvqLastYuvStandard = 173,
  EvqMaxViewports = 174,
  EvqUnsupported = 203, ///< SPIR-V has it, we don't
  /// No variable: asks for the work-group size only.
  EvqWorkGroupSetup = 203
};

/// The work-group's size and the limits that a shader can ask for.
constexpr bool isInternalConstant(unsigned Qualifier) {
  return (Qualifier >= EvqFirstInternalConstant && Qualifier <= EvqLastInternalConstant) ||
         Qualifier == EvqMaxViewports;
}

/// Who gives a built-in variable its value, or takes it.
enum class BuiltInPlace : uint8_t {
  Input,       ///< a register that the GPU fills
  Output,      ///< a register that the GPU reads
  VaryingIn,   ///< comes among the varyings of the stage before, or of the rasterizer
  VaryingOut,  ///< goes among the varyings
  CodeInput,   ///< code that a later step adds for this variable
  CodeOutput,  ///< likewise
  Computed,    ///< the start of `main`: numbers of invocations and groups
  RayInput,    ///< likewise: the launch and the hit of a ray stage
  FromDriver,  ///< a constant of the driver
  Color,       ///< has a location, as the shader's own outputs do
  SecondColor, ///< likewise, to be blended with the first
  Constant     ///< has no storage
};

enum class BuiltInWidth : uint8_t { Declared, Bits32, Int16 };

/// A row of the table.
struct BuiltInVariable {
  uint16_t Qualifier;
  BuiltInPlace Place;
  BuiltInWidth Width;
  uint8_t Semantic; ///< 0 when the GPU doesn't know it
  uint8_t Index;    ///< BuiltInIndex; 0 for none

  /// A shader can't write it.
  constexpr bool isInput() const {
    return Place == BuiltInPlace::Input || Place == BuiltInPlace::VaryingIn ||
           Place == BuiltInPlace::CodeInput || Place == BuiltInPlace::Computed ||
           Place == BuiltInPlace::RayInput || Place == BuiltInPlace::FromDriver;
  }
  /// Not so the colours, which stand in the list of the shader's own outputs.
  constexpr bool isOutput() const {
    return Place == BuiltInPlace::Output || Place == BuiltInPlace::VaryingOut ||
           Place == BuiltInPlace::CodeOutput;
  }

  /// The SymbolCategory of its symbol.
  uint32_t getCategory() const;
};

/// Null for the qualifiers of other variables.
const BuiltInVariable *findBuiltInVariable(unsigned Qualifier);

} // namespace zcc

#endif
