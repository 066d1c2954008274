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

using namespace llvm;

namespace zcc {

/// Both coordinates of a place in one word for each operand.
Value *CodeGenHelper::packBlockCoords(Operand *A, Operand *B) {
  constexpr uint32_t Largest = 16383;
  Value *Words = UndefValue::get(mInt32x2Ty);
  Operand *const Places[] = {A, B};
  for (unsigned Word = 0; Word < 2; ++Word) {
    const LLVMOperand Record = getOperandValue(Places[Word]);
    Value *Sides[2];
    for (unsigned I = 0; I < 2; ++I)
      Sides[I] = callIntrinsic(zgpu::Intrinsic::zgpu_umin, mInt32Ty,
                               {createImplicitCast(Record.mValues[I], mInt32Ty, true, true),
                                ConstantInt::get(mInt32Ty, Largest)});
    Value *High = createBinaryOp(Instruction::Shl, Sides[1], ConstantInt::get(mInt32Ty, 16));
    Words = insertElementAt(Words, createBinaryOp(Instruction::Or, High, Sides[0]), Word);
  }
  return Words;
}

/// V in 64ths.
Value *CodeGenHelper::toFixed6(Value *V) {
  V = createBinaryOp(Instruction::FMul, V, ConstantFP::get(mFloat32Ty, 64));
  return createCast(Instruction::FPToUI,
                    callIntrinsic(zgpu::Intrinsic::zgpu_roundne, mFloat32Ty, V), mInt32Ty);
}

/// The sides of a box, and the weight of a texel in it.
Value *CodeGenHelper::packFilterScale(Operand *Scale) {
  LLVMOperand Record = getOperandValue(Scale);
  for (unsigned I = 0; I < 2; ++I)
    Record.mValues[I] = createImplicitCast(Record.mValues[I], mFloat32Ty, true, true);
  Value *High =
      createBinaryOp(Instruction::Shl, toFixed6(Record.mValues[1]), ConstantInt::get(mInt32Ty, 16));
  Value *Size = createBinaryOp(Instruction::Or, High, toFixed6(Record.mValues[0]));
  Value *Area = createBinaryOp(Instruction::FMul, Record.mValues[0], Record.mValues[1]);
  Value *Weight = createCast(Instruction::FPTrunc,
                             createBinaryOp(Instruction::FDiv, mConstF32One, Area), mFloat16Ty);
  Weight =
      createCast(Instruction::ZExt, createCast(Instruction::BitCast, Weight, mInt16Ty), mInt32Ty);
  return insertElementAt(insertElementAt(UndefValue::get(mInt32x2Ty), Size, 0), Weight, 1);
}

Operand *CodeGenHelper::generateImageProcessing(Operand *Texture, Operand *Coordinate,
                                                Operand *Texture2, Operand *Block,
                                                Operand *FilterOrBlock2, unsigned Operator,
                                                bool Is16Bit, bool DescriptorLowBit) {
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
  for (Operand *Source : {Texture, Texture2})
    if (Source && Source->mSymbol)
      Source->mSymbol->flags |=
          IsMacroBlock ? SymbolFlag::isSamplerForBlockMacro : SymbolFlag::isSamplerForBlockMatch;

  Type *ElementTy = Is16Bit ? mFloat16Ty : mFloat32Ty;
  LLVMOperand Place = getOperandValue(Coordinate);
  for (int I = 0; I < Place.mSize; ++I)
    if (Place.mValues[I]->getType()->getScalarSizeInBits() == 16)
      Place.mValues[I] = createImplicitCast(
          Place.mValues[I], Place.mValues[I]->getType()->isIntegerTy() ? mInt32Ty : mFloat32Ty,
          true, true);
  Place.mMap = nullptr;
  Value *Where = gatherVector(Place, Place.mSize);

  const SamplerKind Kind = getSamplerDimensionInfo(Texture->mSymbol->type.dimension);
  const uint32_t Descriptor = uint32_t(DescriptorLowBit) | Kind.Dimension << 4 | Kind.Signed << 7 |
                              (Kind.Arrayed ? 1024 : 0);
  auto *MapTy = mInt32x3Ty;
  Value *Second = Texture2 ? static_cast<Value *>(createTexturePointer(Texture2, false))
                           : UndefValue::get(mInt32Ty);
  Value *Map = callIntrinsic(
      zgpu::Intrinsic::zgpu_icreate_map3, {MapTy, mInt32Ty},
      {createTexturePointer(Texture, false), createTexturePointer(Texture, true), Second});

  Value *Extra = UndefValue::get(mInt32x2Ty);
  if (Block && FilterOrBlock2)
    Extra = packBlockCoords(Block, FilterOrBlock2);
  else if (Block) // packed by generateCalculateBlockInfo
    for (unsigned I = 0; I < 2; ++I)
      Extra = insertElementAt(
          Extra, createImplicitCast(getOperandValue(Block).mValues[I], mInt32Ty, false, false), I);
  else if (FilterOrBlock2)
    Extra = packFilterScale(FilterOrBlock2);

  Value *Texel =
      callIntrinsic(zgpu::Intrinsic::zgpu_texture_img,
                    {FixedVectorType::get(ElementTy, 4), MapTy, Where->getType(), Extra->getType()},
                    {ConstantInt::get(mInt32Ty, Descriptor), mConstI32Zero, mConstI32Zero,
                     mConstI32Zero, Map, ConstantInt::get(mInt32Ty, Mode), Where, Extra});
  if (IsMacroBlock)
    mDXMetaInfo.moreFlags |= zgpu::MoreStageFlag::HasBlockMacros;
  else
    mSystemValueFlags |= zgpu::StageFlag::MatchesBlocks;

  LLVMOperand Result = scatterVector(Texel);
  if (ReturnsPlace) { // as integers
    for (unsigned I = 1; I < 3; ++I)
      Result.mValues[I] = createCast(
          Instruction::SIToFP,
          createCast(Instruction::BitCast, Result.mValues[I], Is16Bit ? mInt16Ty : mInt32Ty),
          ElementTy);
    Result.mMap = nullptr;
  }
  const unsigned Type = Texture->mSymbol->type.dimension;
  return createOperandWithPrecision(Result, Is16Bit, Type >= 171 && Type <= 181,
                                    Type >= 182 && Type <= 192);
}

Operand *CodeGenHelper::generateCalculateBlockInfo(Operand *A, Operand *B) {
  Value *Info = callIntrinsic(zgpu::Intrinsic::zgpu_calculateBlockInfo, {}, packBlockCoords(A, B));
  return createOperand(scatterVector(Info), TypeFlag::Unsigned);
}

} // namespace zcc
