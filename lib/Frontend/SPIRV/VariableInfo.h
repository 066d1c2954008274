//===- VariableInfo.h - A variable on its way to a symbol ------------------===//

#ifndef ZCC_FRONTEND_SPIRV_VARIABLEINFO_H
#define ZCC_FRONTEND_SPIRV_VARIABLEINFO_H

#include "Foundation/LocationField.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/SPIRV/SPVCodegen.h"

namespace zcc {

/// How a fragment shader's input is interpolated, as a code of the location word.
enum InterpolationCode : uint32_t {
  NotInterpolated = 0,
  InterpolateFlat = 1,
  InterpolateSmooth = 2,
  InterpolateCentroid = 3,
  InterpolateNoPerspective = 4,
  InterpolateNoPerspectiveCentroid = 5,
  InterpolateSample = 6,
  InterpolateNoPerspectiveSample = 7
};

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
  bool isTexture() const {
    return getDimension() >= 58 && getDimension() <= 152 && getDimension() != 104;
  }
  bool isStorageImage() const { return getDimension() >= 160 && getDimension() <= 214; }
  bool isOpaque() const { return isTexture() || isStorageImage(); }

  void setInterpolation(InterpolationCode Code) {
    locationBits |= uint64_t(Code) << LocationField::Interpolation;
  }
  void setInputSlot(uint64_t Slot) {
    slot = Slot;
    locationBits |= (Slot & 63) << LocationField::InputSlot;
  }
};

} // namespace zcc

#endif
