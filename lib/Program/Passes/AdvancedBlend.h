//===- AdvancedBlend.h - Blending that the hardware can't do --------------===//

#ifndef ZCC_PROGRAM_PASSES_ADVANCEDBLEND_H
#define ZCC_PROGRAM_PASSES_ADVANCEDBLEND_H

#include "llvm/IR/IRBuilder.h"

namespace zcc {

/// The equations of KHR_blend_equation_advanced, as the driver counts them.
enum class BlendEquation : uint32_t {
  None,
  Multiply,
  Screen,
  Overlay,
  Darken,
  Lighten,
  ColorDodge,
  ColorBurn,
  HardLight,
  SoftLight,
  Difference,
  Exclusion,
  HslHue,
  HslSaturation,
  HslColor,
  HslLuminosity
};

/// Blends two colours of four components that are multiplied by their alpha. The result has the
/// type of Source.
llvm::Value *emitAdvancedBlend(llvm::IRBuilder<> &Builder, llvm::Value *Source,
                               llvm::Value *Destination, BlendEquation Equation);

} // namespace zcc

#endif
