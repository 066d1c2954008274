//===- TextureGather.cpp - One component of four texels --------------------------===//

#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/Term.h"
#include "Frontend/Builder/TextureForms.h"
#include "Frontend/Builder/Textures.h"
#include "Frontend/Builder/Types.h"

using namespace llvm;

namespace zcc {

using namespace TextureForm;

// Emits one gather, or four if each texel has an offset of its own. Coordinates are put in order
// first: cut to the texture's count, the layer moved up by a half, then the reference inserted.
// With the half, layer 1.6 becomes 2.1 and rounds down to 2, while 1.4 becomes 1.9 and gives 1.
Operand *generateTextureGather(CodeGenHelper &Builder, Operand *Sampler, Operand *Coordinate,
                               Operand *ComponentOrReference, Operand *Offset, uint32_t Flags,
                               bool KeepLayer) {
  constexpr uint32_t FourOffsets = 0x2000, Mode0x100 = 0x20000;
  Builder.mShaderFlags |= ShaderFlag::HasTextureSample;
  LLVMOperand Where = Builder.getOperandValue(Coordinate);
  // Five is the longest case, a cube array with a comparison: three coordinates, the reference and
  // the layer.
  SmallVector<Value *, 5> C(Where.mValues, Where.mValues + Where.mSize);
  if (Flags & WideCoordinates)
    for (Value *&V : C)
      V = resizeNumber(Builder, V, Builder.mInt32Ty);
  // Taken after the widening above, because the layer's half, the offsets and the reference all
  // follow this type.
  Type *Ty = C[0]->getType();
  SamplerKind Kind = getSamplerDimensionInfo(Sampler->mSymbol->type.dimension);
  if (Builder.isVulkanShader()) // may give more of them than the texture has
    C.resize(std::min<size_t>(C.size(), Kind.Coordinates + Kind.Arrayed));
  // The GPU rounds down to a layer.
  if (Kind.Arrayed && !KeepLayer && Ty->isFloatingPointTy())
    C[Kind.Coordinates] =
        Builder.createBinaryOp(Instruction::FAdd, C[Kind.Coordinates], ConstantFP::get(Ty, 0.5));

  // Its length decides how many gathers the loop below emits: four for FourOffsets, otherwise one,
  // even without an offset.
  SmallVector<Value *, 4> Offsets;
  if (Offset && Flags & FourOffsets) {
    Value *Array = Offset->getAddress();
    assert(
        Array &&
        (Array->getType()->isArrayTy() || Array->getType()->getPointerElementType()->isArrayTy()) &&
        "addPtr && (addPtr->getType()->isArrayTy() || "
        "addPtr->getType()->getPointerElementType()->isArrayTy())");
    for (unsigned I = 0; I < 4; ++I) {
      // The array may be a value itself or lie behind a pointer; only the latter needs loads.
      Value *Element = Array->getType()->isArrayTy()
                           ? Builder.createExtractValue(Array, I)
                           : Builder.createLoad(Builder.extractElementAt(Array, I));
      Offsets.push_back(
          packComponents(Builder, getTexelOffset(Builder, Builder.scatterVector(Element), Ty)));
    }
  } else if (Offset) {
    Offsets.push_back(
        packComponents(Builder, getTexelOffset(Builder, Builder.getOperandValue(Offset), Ty)));
  } else {
    // The intrinsic takes an offset operand in any case. This placeholder is an integer as wide as
    // one coordinate.
    Offsets.push_back(
        UndefValue::get(IntegerType::get(Builder.getContext(), Ty->getScalarSizeInBits())));
  }

  // A comparison leaves this at 0, since its operand is the reference and not a component's
  // number.
  Value *Component = Builder.mConstI32Zero;
  if (Flags & Shadow) {
    assert(ComponentOrReference && "a comparison needs a reference");
    Value *Reference =
        resizeNumber(Builder, Builder.getOperandValue(ComponentOrReference).mValues[0], Ty);
    // The reference goes in front of the layer, or to the end if there is none: x, y, reference,
    // layer for a 2D array. Inserting it before the layer was adjusted would make Kind.Coordinates
    // point at the reference.
    C.insert(C.end() - Kind.Arrayed, Reference);
  } else if (ComponentOrReference) {
    Component = Builder.createImplicitCast(Builder.getOperandValue(ComponentOrReference).mValues[0],
                                           Builder.mInt32Ty, !ComponentOrReference->isUint(), true);
  }

  // A comparison on a 2D array of unsigned or float texels without offsets gives 0x20 | 0x400 |
  // 0x800 = 0xC20. Any offset, single or fourfold, adds 0x200.
  uint32_t Descriptor = Kind.Dimension << 4 | Kind.Signed << 7 | Kind.Arrayed << 10 |
                        (Flags & Shadow ? 0x800 : 0) | (Flags & Mode0x100 ? 0x10000 : 0) |
                        (Offset ? 0x200 : 0);
  bool Is16Bit = Flags & Result16Bit, IsInt = Flags & ResultInt, IsUint = Flags & ResultUint;
  Type *ResultTy = FixedVectorType::get(getBasicScalarType(Builder, Is16Bit, IsInt || IsUint), 4);
  Value *Packed = packComponents(Builder, C), *Slots = createTextureSamplerPair(Builder, Sampler);
  LLVMOperand Result;
  for (unsigned I = 0; I < Offsets.size(); ++I) {
    CallInst *Texels = Builder.callIntrinsic(
        zgpu::Intrinsic::zgpu_gather_4x, {ResultTy, Packed->getType(), Offsets[I]->getType()},
        {ConstantInt::get(Builder.mInt32Ty, Descriptor), Builder.mConstI32Zero,
         Builder.mConstI32Zero, Slots, Component, Packed, Offsets[I]});
    markTextureUse(Builder, Texels, Sampler->mSymbol);
    // With an offset for each texel only the one at the coordinates counts.
    if (Offsets.size() == 1)
      Result = Builder.scatterVector(Texels);
    else
      Result.set(I, Builder.createExtractElement(Texels, 3));
  }
  return Builder.createOperandWithPrecision(Result, Is16Bit, IsInt, IsUint);
}

} // namespace zcc
