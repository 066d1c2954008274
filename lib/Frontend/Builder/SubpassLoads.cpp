//===- SubpassLoads.cpp - Input attachments at the fragment's place ---------===//

#include "Foundation/Intrinsics.h"
#include "Frontend/Builder/BufferPointers.h"
#include "Frontend/Builder/BuiltInInputs.h"
#include "Frontend/Builder/NamedConstants.h"
#include "Frontend/Builder/TextureForms.h"
#include "Frontend/Builder/Textures.h"
#include "Frontend/Builder/Types.h"
#include "Request/CompileData.h"
#include "Symbols/NamedConstants.h"

using namespace llvm;

namespace zcc {

/// Turns places in the picture into places in a picture that has less detail at its edges.
static Operand *foveateSubpassCoordinate(CodeGenHelper &Builder, Operand *Coordinate) {
  // NumViews is 0 when the compilation has no views. At least one is assumed here, so that the
  // arrays declared below never have a length of zero.
  const uint32_t Views = std::max(Builder.getCompileData().NumViews, 1u);
  // Both constants are declared as arrays with one vec2 for each view. The value loaded is element
  // 0.
  auto GetFirst = [&](unsigned Number) {
    const SymbolType Ty(ST_VEC2, EvpqHigh, true, EvqUniform, Views);
    Operand *Array = declareNamedConstantArray(
        Builder, getOrCreateNamedConstantSymbol(Builder, Number, Ty), 2, Views, false, false);
    return Builder.createLoad(Builder.extractElementAt(Array->getAddress(), 0));
  };
  Value *Scale = GetFirst(NamedConstant::SubpassFragCoordFovScaleFactor),
        *Offset = GetFirst(NamedConstant::SubpassFragCoordFovOffset);
  // Only x and y are mapped. The result has exactly two components, so a layer has to be added
  // after this step or it would be lost.
  const LLVMOperand Pixels = Builder.getOperandValue(Coordinate);
  LLVMOperand Result;
  // The place goes through floats: scale it, add the offset, then cut the fraction off. Pixel 101
  // with a scale of 0.5 and an offset of 0.25 gives 50.75, hence pixel 50.
  for (unsigned I = 0; I < 2; ++I) {
    Value *V = Builder.createCast(Instruction::SIToFP, Pixels.mValues[I], Builder.mFloat32Ty);
    V = Builder.callIntrinsic(
        zgpu::Intrinsic::zgpu_mad, Builder.mFloat32Ty,
        {V, Builder.createExtractElement(Scale, I), Builder.createExtractElement(Offset, I)});
    Result.set(I, Builder.createCast(Instruction::FPToSI, V, Builder.mInt32Ty));
  }
  return Builder.createOperand(Result, TypeFlag::Integer);
}

// First the fragment's integer position is settled, then a layer may join it, and last the texel
// is read, either as a texture sample or, with DirectLoad, through a UAV access.
Operand *generateSubpassLoad(CodeGenHelper &Builder, const SubpassOperands &O) {
  Operand *Coordinate = getIntegerFragCoord(Builder, O.FragCoord, O.Offset, O.ConvertFixedPoint);
  if (Builder.getCompileData().EnableFSFovPatching)
    Coordinate = foveateSubpassCoordinate(Builder, Coordinate);

  // One view is enough to get a layer, which is then the constant 0. From two views on it is the
  // view's index, unless the device index stands in for that; then it stays 0 too.
  if (Builder.isVulkanShader() && Builder.getCompileData().NumViews) {
    Value *Layer = Builder.mConstI32Zero;
    if (Builder.getCompileData().NumViews >= 2 &&
        !Builder.getCompileData().EnableDeviceIndexAsViewIndex)
      Layer = Builder.createImplicitCast(
          Builder.getOperandValue(declareViewIdOVR(Builder, *Builder.mSymbolManager)->operand)
              .mValues[0],
          Builder.mInt32Ty, false, false);
    // The layer becomes component 2, right behind x and y.
    LLVMOperand Place = Builder.getOperandValue(Coordinate);
    Place.mMap = nullptr;
    Place.set(2, Layer);
    Coordinate = Builder.createOperand(Place, TypeFlag::Integer);
  }

  // This route sets SampleIndex whatever the caller's flags say, so the operand must exist:
  // without one, sample 0 is read. The direct route below leaves the flags alone and needs an
  // index only if they have SampleIndex.
  if (!O.DirectLoad) {
    SampleOperands Sample{O.Image, Coordinate, O.SampleIndex};
    if (!Sample.LodBiasOrSample)
      Sample.LodBiasOrSample =
          Builder.createOperand(LLVMOperand(Builder.mConstI32Zero), TypeFlag::Integer);
    Sample.Flags = O.Flags | TextureForm::SampleIndex;
    Sample.KeepLayer = Builder.getCompileData().DisableArrayRounding;
    return generateTextureSample(Builder, Sample);
  }
  Operand *Result = generateSubpassLoadUAV(Builder, O.Image, Coordinate, O.SampleIndex, O.Flags);
  constexpr uint32_t StencilFormat = 47; // comes in the second component
  if (O.Format == StencilFormat)
    Result->setSwizzle({1, NoComponent, NoComponent, NoComponent});
  return Result;
}

Operand *generateSubpassLoadUAV(CodeGenHelper &Builder, Operand *Image, Operand *Coordinate,
                                Operand *SampleIndex, uint32_t Flags) {
  // The symbol is needed for its binding set, which is an operand of the access.
  assert(Image->mSymbol && "Can't get image symbol for subpass load!");
  const bool Is16Bit = Flags & TextureForm::Result16Bit;
  const bool IsInt = Flags & TextureForm::ResultInt, IsUint = Flags & TextureForm::ResultUint;
  const bool IsMultisampled = Flags & TextureForm::SampleIndex;

  LLVMOperand Place = Builder.getOperandValue(Coordinate);
  // The sample's number goes behind the last coordinate: component 2 after x and y, component 3 if
  // there is a layer.
  if (IsMultisampled) {
    assert(SampleIndex && "sampleIndex for multisample is null");
    Place.mMap = nullptr;
    Place.set(Place.mSize,
              Builder.createImplicitCast(Builder.getOperandValue(SampleIndex).mValues[0],
                                         Builder.mInt32Ty, true, true));
  }
  // The bits are toggled, not added. 65 already contains 64, so an unsigned result clears that
  // bit: 65 becomes 1. Multisampling turns 65 into 0x1041, and both together give 0x1001.
  constexpr uint32_t AttachmentAccess = 65, UnsignedBit = 64, MultisampledBit = 0x1000;
  const uint32_t Mode =
      AttachmentAccess ^ ((IsUint ? UnsignedBit : 0) | (IsMultisampled ? MultisampledBit : 0));
  // Signed and unsigned results share one integer type here; the flags given to the returned
  // operand tell them apart.
  Value *Texel = createUAVAccess(
      Builder, FixedVectorType::get(getBasicScalarType(Builder, Is16Bit, IsInt || IsUint), 4), Mode,
      ConstantInt::getSigned(Builder.mInt32Ty, Image->mSymbol->bindingSet),
      createTexturePointer(Builder, Image, false), Builder.gatherVector(Place, Place.mSize),
      nullptr);
  return Builder.createOperandWithPrecision(Builder.scatterVector(Texel), Is16Bit, IsInt, IsUint);
}

} // namespace zcc
