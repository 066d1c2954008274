//===- FramebufferFetch.cpp - What the fragment's pixel holds already ----------===//

#include "Frontend/Builder/BuiltInInputs.h"
#include "Frontend/Builder/TextureForms.h"
#include "Frontend/Builder/Textures.h"
#include "Frontend/Builder/Types.h"
#include "Request/CompileData.h"

using namespace llvm;

namespace zcc {

// Reads the current contents of the fragment's pixel as a texture sample, with the integer pixel
// position as coordinate and flags that follow the result type.
Operand *generateFramebufferFetch(CodeGenHelper &Builder, Operand *Sampler, Operand *FragCoord,
                                  Operand *SampleIndex, const GlslType &ResultTy) {
  constexpr uint32_t FromFramebuffer = 0x40000;
  uint32_t TypeFlags = 0, Flags = FromFramebuffer | TextureForm::SampleIndex;
  getTypeFlagsForNode(Builder, ResultTy, TypeFlags);
  if (TypeFlags & TypeFlag::Bits16)
    Flags |= TextureForm::Result16Bit;
  // Unsigned is tested first, because unsigned types can carry the Integer flag too.
  if (TypeFlags & TypeFlag::Unsigned)
    Flags |= TextureForm::ResultUint;
  else if (TypeFlags & TypeFlag::Integer)
    Flags |= TextureForm::ResultInt;
  // Passing true means an unpacked FragCoord must still hold sixteenths, as before patchFragCoord.
  SampleOperands Pixel{Sampler, getIntegerFragCoord(Builder, FragCoord, nullptr, true),
                       SampleIndex};
  Pixel.Flags = Flags;
  Pixel.KeepLayer = Builder.getCompileData().DisableArrayRounding;
  return generateTextureSample(Builder, Pixel);
}

} // namespace zcc
