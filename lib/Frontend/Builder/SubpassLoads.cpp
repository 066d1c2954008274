//===- SubpassLoads.cpp - Input attachments at the fragment's place ---------===//

#include "Foundation/Intrinsics.h"
#include "Frontend/Builder/CodeGenHelper.h"
#include "Frontend/Builder/TextureForms.h"
#include "Request/CompileData.h"

using namespace llvm;

namespace zcc {

/// Turns places in the picture into places in a picture that has less detail at its edges.
Operand *CodeGenHelper::foveateSubpassCoordinate(Operand *Coordinate) {
  enum : unsigned { Scales = 64, Offsets = 65 }; // named constants, an element for each view
  const uint32_t Views = std::max(Data.NumViews, 1u);
  auto GetFirst = [&](unsigned Number) {
    const SymbolType Ty(ST_VEC2, EvpqHigh, true, EvqUniform, Views);
    Operand *Array = declareNamedConstantArray(getOrCreateNamedConstantSymbol(Number, Ty), 2, Views,
                                               false, false);
    return createLoad(extractElementAt(Array->getAddress(), 0));
  };
  Value *Scale = GetFirst(Scales), *Offset = GetFirst(Offsets);
  const LLVMOperand Pixels = getOperandValue(Coordinate);
  LLVMOperand Result;
  for (unsigned I = 0; I < 2; ++I) {
    Value *V = createCast(Instruction::SIToFP, Pixels.mValues[I], mFloat32Ty);
    V = callIntrinsic(zgpu::Intrinsic::zgpu_mad, mFloat32Ty,
                      {V, createExtractElement(Scale, I), createExtractElement(Offset, I)});
    Result.set(I, createCast(Instruction::FPToSI, V, mInt32Ty));
  }
  return createOperand(Result, TypeFlag::Integer);
}

Operand *CodeGenHelper::generateSubpassLoad(Operand *Image, Operand *FragCoord, Operand *Offset,
                                            Operand *SampleIndex, uint32_t Flags,
                                            bool ConvertFixedPoint, bool DirectLoad,
                                            uint32_t Format) {
  Operand *Coordinate = getIntegerFragCoord(FragCoord, Offset, ConvertFixedPoint);
  if (Data.EnableFSFovPatching)
    Coordinate = foveateSubpassCoordinate(Coordinate);

  if (IsVulkan && Data.NumViews) {
    Value *Layer = mConstI32Zero;
    if (Data.NumViews >= 2 && !Data.EnableDeviceIndexAsViewIndex)
      Layer =
          createImplicitCast(getOperandValue(declareViewIdOVR(*mSymbolManager)->operand).mValues[0],
                             mInt32Ty, false, false);
    LLVMOperand Place = getOperandValue(Coordinate);
    Place.mMap = nullptr;
    Place.set(2, Layer);
    Coordinate = createOperand(Place, TypeFlag::Integer);
  }

  if (!DirectLoad && !SampleIndex)
    SampleIndex = createOperand(LLVMOperand(mConstI32Zero), TypeFlag::Integer);
  if (!DirectLoad)
    return generateTextureSample(Image, Coordinate, SampleIndex, nullptr, nullptr, nullptr, false,
                                 Flags | TextureForm::SampleIndex, Data.DisableArrayRounding,
                                 nullptr);
  Operand *Result = generateSubpassLoadUAV(Image, Coordinate, SampleIndex, Flags);
  constexpr uint32_t StencilFormat = 47; // comes in the second component
  if (Format == StencilFormat)
    Result->setSwizzle({1, NoComponent, NoComponent, NoComponent});
  return Result;
}

Operand *CodeGenHelper::generateSubpassLoadUAV(Operand *Image, Operand *Coordinate,
                                               Operand *SampleIndex, uint32_t Flags) {
  assert(Image->mSymbol && "Can't get image symbol for subpass load!");
  const bool Is16Bit = Flags & TextureForm::Result16Bit;
  const bool IsInt = Flags & TextureForm::ResultInt, IsUint = Flags & TextureForm::ResultUint;
  const bool IsMultisampled = Flags & TextureForm::SampleIndex;

  LLVMOperand Place = getOperandValue(Coordinate);
  if (IsMultisampled) {
    assert(SampleIndex && "sampleIndex for multisample is null");
    Place.mMap = nullptr;
    Place.set(Place.mSize,
              createImplicitCast(getOperandValue(SampleIndex).mValues[0], mInt32Ty, true, true));
  }
  constexpr uint32_t AttachmentAccess = 65, UnsignedBit = 64, MultisampledBit = 0x1000;
  const uint32_t Mode =
      AttachmentAccess ^ ((IsUint ? UnsignedBit : 0) | (IsMultisampled ? MultisampledBit : 0));
  Value *Texel = createUAVAccess(
      FixedVectorType::get(getBasicScalarType(Is16Bit, IsInt || IsUint), 4), Mode,
      ConstantInt::get(mInt32Ty, Image->mSymbol->inputAttachmentIndex),
      createTexturePointer(Image, false), gatherVector(Place, Place.mSize), nullptr);
  return createOperandWithPrecision(scatterVector(Texel), Is16Bit, IsInt, IsUint);
}

/// Loads from the memory behind a descriptor, or stores V there.
Value *CodeGenHelper::createUAVAccess(Type *Ty, uint32_t Mode, Value *BindingSet,
                                      Value *BindlessOffset, Value *Offset, Value *V) {
  Type *VectorTy = Ty->isVectorTy() ? Ty : FixedVectorType::get(Ty, 1);
  Value *ModeWord = ConstantInt::get(mInt32Ty, Mode);
  if (V) {
    if (!Ty->isVectorTy())
      V = insertElementAt(UndefValue::get(VectorTy), V, 0);
    return callIntrinsic(zgpu::Intrinsic::zgpu_store_uav, {Offset->getType(), VectorTy},
                         {ModeWord, BindingSet, BindlessOffset, Offset, V});
  }
  Value *Loaded = callIntrinsic(zgpu::Intrinsic::zgpu_load_uav, {VectorTy, Offset->getType()},
                                {ModeWord, BindingSet, BindlessOffset, Offset});
  return Ty->isVectorTy() ? Loaded : createExtractElement(Loaded, 0);
}

} // namespace zcc
