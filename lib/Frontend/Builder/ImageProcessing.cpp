//===- ImageProcessing.cpp - Filters and block matching ---------------------===//
//
// The texture unit can weigh a texel's surroundings, average a box, and tell how much a
// block of one texture differs from a block of another. All of these are one call whose
// mode says which.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Frontend/Builder/CodeGenHelper.h"
#include "Frontend/Builder/TextureForms.h"
#include "Frontend/Builder/Textures.h"

using namespace llvm;

namespace zcc {

/// Both coordinates of a place in one word for each operand.
static Value *packBlockCoords(CodeGenHelper &Builder, Operand *A, Operand *B) {
  constexpr uint32_t Largest = 16383;
  Value *Words = UndefValue::get(Builder.mInt32x2Ty);
  Operand *const Places[] = {A, B};
  for (unsigned Word = 0; Word < 2; ++Word) {
    const LLVMOperand Record = Builder.getOperandValue(Places[Word]);
    Value *Sides[2];
    for (unsigned I = 0; I < 2; ++I)
      Sides[I] = Builder.callIntrinsic(
          zgpu::Intrinsic::zgpu_umin, Builder.mInt32Ty,
          {Builder.createImplicitCast(Record.mValues[I], Builder.mInt32Ty, true, true),
           ConstantInt::get(Builder.mInt32Ty, Largest)});
    Value *High =
        Builder.createBinaryOp(Instruction::Shl, Sides[1], ConstantInt::get(Builder.mInt32Ty, 16));
    Words = Builder.insertElementAt(Words, Builder.createBinaryOp(Instruction::Or, High, Sides[0]),
                                    Word);
  }
  return Words;
}

/// V in 64ths.
static Value *toFixed6(CodeGenHelper &Builder, Value *V) {
  V = Builder.createBinaryOp(Instruction::FMul, V, ConstantFP::get(Builder.mFloat32Ty, 64));
  return Builder.createCast(
      Instruction::FPToUI,
      Builder.callIntrinsic(zgpu::Intrinsic::zgpu_roundne, Builder.mFloat32Ty, V),
      Builder.mInt32Ty);
}

/// The sides of a box, and the weight of a texel in it.
static Value *packFilterScale(CodeGenHelper &Builder, Operand *Scale) {
  LLVMOperand Record = Builder.getOperandValue(Scale);
  for (unsigned I = 0; I < 2; ++I)
    Record.mValues[I] =
        Builder.createImplicitCast(Record.mValues[I], Builder.mFloat32Ty, true, true);
  Value *High = Builder.createBinaryOp(Instruction::Shl, toFixed6(Builder, Record.mValues[1]),
                                       ConstantInt::get(Builder.mInt32Ty, 16));
  Value *Size = Builder.createBinaryOp(Instruction::Or, High, toFixed6(Builder, Record.mValues[0]));
  Value *Area = Builder.createBinaryOp(Instruction::FMul, Record.mValues[0], Record.mValues[1]);
  Value *Weight = Builder.createCast(
      Instruction::FPTrunc, Builder.createBinaryOp(Instruction::FDiv, Builder.mConstF32One, Area),
      Builder.mFloat16Ty);
  Weight = Builder.createCast(Instruction::ZExt,
                              Builder.createCast(Instruction::BitCast, Weight, Builder.mInt16Ty),
                              Builder.mInt32Ty);
  return Builder.insertElementAt(
      Builder.insertElementAt(UndefValue::get(Builder.mInt32x2Ty), Size, 0), Weight, 1);
}

Operand *generateImageProcessing(CodeGenHelper &Builder, const ProcessingOperands &O,
                                 unsigned Operator, bool Is16Bit) {
  Operand *const Block = O.Block, *const FilterOrBlock2 = O.FilterOrBlock2;
  uint32_t Mode;
  switch (Operator) {
  case EOpBlockMatchSAD:
    Mode = 2;
    break;
  case EOpBlockMatchSSD:
    Mode = 3;
    break;
  case EOpMacroSAD:
    Mode = 6;
    break;
  case EOpMacroSSD:
    Mode = 7;
    break;
  case EOpPack4SAD:
    Mode = 8;
    break;
  case EOpPack4SSD:
    Mode = 9;
    break;
  default:
    assert(!Block && "Invalid mode");
    Mode = FilterOrBlock2 ? 1 : 0;
  }
  const bool IsMacroBlock = Mode >= 6, ReturnsPlace = Mode == 6 || Mode == 7;
  for (Operand *Source : {O.Texture, O.Texture2})
    if (Source && Source->mSymbol)
      Source->mSymbol->flags |=
          IsMacroBlock ? SymbolFlag::isSamplerForBlockMacro : SymbolFlag::isSamplerForBlockMatch;

  Type *ElementTy = Is16Bit ? Builder.mFloat16Ty : Builder.mFloat32Ty;
  LLVMOperand Place = Builder.getOperandValue(O.Coordinate);
  for (int I = 0; I < Place.mSize; ++I)
    if (Place.mValues[I]->getType()->getScalarSizeInBits() == 16)
      Place.mValues[I] = Builder.createImplicitCast(
          Place.mValues[I],
          Place.mValues[I]->getType()->isIntegerTy() ? Builder.mInt32Ty : Builder.mFloat32Ty, true,
          true);
  Place.mMap = nullptr;
  Value *Where = Builder.gatherVector(Place, Place.mSize);

  const SamplerKind Kind = getSamplerDimensionInfo(O.Texture->mSymbol->type.dimension);
  const uint32_t Descriptor = Kind.Dimension << 4 | Kind.Signed << 7 | (Kind.Arrayed ? 1024 : 0);
  auto *MapTy = Builder.mInt32x3Ty;
  Value *Second = O.Texture2
                      ? static_cast<Value *>(createTexturePointer(Builder, O.Texture2, false))
                      : UndefValue::get(Builder.mInt32Ty);
  Value *Map = Builder.callIntrinsic(zgpu::Intrinsic::zgpu_icreate_map3, {MapTy, Builder.mInt32Ty},
                                     {createTexturePointer(Builder, O.Texture, false),
                                      createTexturePointer(Builder, O.Texture, true), Second});

  Value *Extra = UndefValue::get(Builder.mInt32x2Ty);
  if (Block && FilterOrBlock2)
    Extra = packBlockCoords(Builder, Block, FilterOrBlock2);
  else if (Block) // packed by generateCalculateBlockInfo
    for (unsigned I = 0; I < 2; ++I)
      Extra = Builder.insertElementAt(
          Extra,
          Builder.createImplicitCast(Builder.getOperandValue(Block).mValues[I], Builder.mInt32Ty,
                                     false, false),
          I);
  else if (FilterOrBlock2)
    Extra = packFilterScale(Builder, FilterOrBlock2);

  Value *Texel = Builder.callIntrinsic(
      zgpu::Intrinsic::zgpu_texture_img,
      {FixedVectorType::get(ElementTy, 4), MapTy, Where->getType(), Extra->getType()},
      {ConstantInt::get(Builder.mInt32Ty, Descriptor), Builder.mConstI32Zero, Builder.mConstI32Zero,
       Builder.mConstI32Zero, Map, ConstantInt::get(Builder.mInt32Ty, Mode), Where, Extra});
  if (IsMacroBlock)
    Builder.mDXMetaInfo.moreFlags |= zgpu::MoreStageFlag::HasBlockMacros;
  else
    Builder.mSystemValueFlags |= zgpu::StageFlag::MatchesBlocks;

  LLVMOperand Result = Builder.scatterVector(Texel);
  if (ReturnsPlace) { // as integers
    for (unsigned I = 1; I < 3; ++I)
      Result.mValues[I] =
          Builder.createCast(Instruction::SIToFP,
                             Builder.createCast(Instruction::BitCast, Result.mValues[I],
                                                Is16Bit ? Builder.mInt16Ty : Builder.mInt32Ty),
                             ElementTy);
    Result.mMap = nullptr;
  }
  return Builder.createOperandWithPrecision(Result, Is16Bit, false, false);
}

Operand *generateCalculateBlockInfo(CodeGenHelper &Builder, Operand *A, Operand *B) {
  Value *Info = Builder.callIntrinsic(zgpu::Intrinsic::zgpu_calculateBlockInfo, {},
                                      packBlockCoords(Builder, A, B));
  return Builder.createOperand(Builder.scatterVector(Info), TypeFlag::Unsigned);
}

} // namespace zcc
