//===- VariableInfo.h - A variable on its way to a symbol ------------------===//

#ifndef ZCC_FRONTEND_SPIRV_VARIABLEINFO_H
#define ZCC_FRONTEND_SPIRV_VARIABLEINFO_H

#include "Foundation/LocationField.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/SPIRV/SPVCodegen.h"
#include "Symbols/BuiltInVariables.h"

namespace zcc {

namespace LocationField = zgpu::LocationField;

struct SPVCodegen::VariableInfo {
  uint32_t id;
  uint32_t storageClass;
  uint32_t pointeeId; ///< without the dimension that an arrayed interface adds
  const SPVTypeRecord *pointee;
  const DecorationInfo &decoration; ///< an empty one when the variable has none
  uint32_t builtIn;                 ///< NoId for none
  uint32_t qualifier;
  uint32_t category; ///< of the symbol
  SymbolType type;
  uint32_t flags; ///< type flags
  std::string name;

  Symbol *symbol = nullptr;
  llvm::Type *scalarType = nullptr;
  /// The storage may have 16 bits.
  bool narrow = false;
  bool interpolated = false;
  uint64_t slot = 0;         ///< in the location word
  uint64_t locationBits = 0; ///< further fields of the location word

  unsigned getDimension() const { return type.dimension; }
  bool isOpaque() const { return type.isSamplerOrTexture() || type.isImage(); }

  /// Mode is one of InterpolationMode.
  void setInterpolation(uint32_t Mode) {
    locationBits |= uint64_t(Mode) << LocationField::Interpolation;
  }
  /// Of the variable's register, which may differ from its type's.
  void setWidth(BuiltInWidth Width, llvm::Type *Int16Ty) {
    if (Width == BuiltInWidth::Declared)
      return;
    narrow = Width == BuiltInWidth::Int16;
    flags &= ~TypeFlag::Bits16;
    if (narrow) {
      flags |= TypeFlag::Bits16;
      scalarType = Int16Ty;
    }
  }
  void setInputSlot(uint64_t Slot) {
    slot = Slot;
    locationBits |= (Slot & 63) << LocationField::InputSlot;
  }
};

} // namespace zcc

#endif
