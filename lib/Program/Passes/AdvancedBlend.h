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

/// Reads the colour that a pixel has. Place: its column and row, and its sample when there are
/// several. Set and Descriptors name the framebuffer's texture.
llvm::Value *emitFramebufferRead(llvm::IRBuilder<> &Builder, llvm::ArrayRef<llvm::Value *> Place,
                                 uint32_t Set, llvm::Value *Descriptors);

/// Blends two colours of four components that are multiplied by their alpha. The result has the
/// type of Source.
llvm::Value *emitAdvancedBlend(llvm::IRBuilder<> &Builder, llvm::Value *Source,
                               llvm::Value *Destination, BlendEquation Equation);

} // namespace zcc

#endif
