//===- ResourceQueries.cpp - Questions about textures and buffers --------------===//

#include "Foundation/Chips.h"
#include "Frontend/Builder/BufferPointers.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Frontend/Builder/Term.h"
#include "Frontend/Builder/TextureForms.h"
#include "Frontend/Builder/Textures.h"
#include "Frontend/Builder/Types.h"
#include "Request/CompileData.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;
using namespace TextureForm;

// Builds the answers to questions about textures and buffers: sizes, counts of levels or samples,
// the level that coordinates lead to, the length of an array at the end of a buffer, and whether
// the chip has a format. The texture questions share one path: an intrinsic gets the texture's
// pointer, markTextureUse ties the call to the sampler's symbol, and the result becomes an operand
// whose precision follows Flags. Those for size and level also pass the kind of texture, packed
// into one word here.
static uint32_t getDescriptor(const SamplerKind &Kind) {
  // The dimension starts at bit 4 and must stay below 8 to keep out of bit 7. An unsigned cube
  // array, with dimension 4, gives 0x40 | 0x400 = 0x440.
  return Kind.Dimension << 4 | Kind.Signed << 7 | Kind.Arrayed << 10;
}

Operand *generateTextureSizeQuery(CodeGenHelper &Builder, Operand *Sampler, Operand *Lod,
                                  uint32_t Flags) {
  constexpr uint32_t OfBuffer = 0x1000;
  constexpr unsigned CubeDimension = 4;
  bool Is16Bit = Flags & Result16Bit;
  Type *Ty = getBasicScalarType(Builder, Is16Bit, true);
  Value *Texture = createTexturePointer(Builder, Sampler, false);
  CallInst *Size;
  // A buffer has one size and no levels, so Lod is ignored and the result is a single number.
  if (Flags & OfBuffer) {
    constexpr uint32_t BufferMark = 0xC; // as in the accesses
    Size = Builder.callIntrinsic(
        Intrinsic::zgpu_texture_getbuf, Ty,
        {ConstantInt::get(Builder.mInt32Ty, BufferMark), Builder.mConstI32Zero, Texture});
  } else {
    SamplerKind Kind = getSamplerDimensionInfo(Sampler->mSymbol->type.dimension);
    // A cube is addressed by three coordinates but has just a width and a height. Arrays add their
    // count of layers: a cube array gives 2 + 1 = 3 numbers, and so does a 2D array.
    unsigned Count = (Kind.Dimension == CubeDimension ? 2 : Kind.Coordinates) + Kind.Arrayed;
    // Without a level the intrinsic still needs the argument, so it gets an undefined one.
    Value *Level = Lod ? Builder.createImplicitCast(Builder.getOperandValue(Lod).mValues[0],
                                                    Builder.mInt32Ty, !Lod->isUint(), true)
                       : UndefValue::get(Builder.mInt32Ty);
    // A single number is asked for as a scalar, not as a vector of one.
    Type *ResultTy = Count > 1 ? FixedVectorType::get(Ty, Count) : Ty;
    Size = Builder.callIntrinsic(Intrinsic::zgpu_texture_getsize, ResultTy,
                                 {ConstantInt::get(Builder.mInt32Ty, getDescriptor(Kind)),
                                  Builder.mConstI32Zero, Texture, Level});
  }
  markTextureUse(Builder, Size, Sampler->mSymbol);
  return Builder.createOperandWithPrecision(Builder.scatterVector(Size), Is16Bit, true, false);
}

Operand *generateTextureQueryLevelsOrSamples(CodeGenHelper &Builder, Operand *Sampler,
                                             uint32_t Flags) {
  Builder.mShaderFlags |= ShaderFlag::HasTextureSample;
  bool Is16Bit = Flags & Result16Bit;
  Type *Ty = FixedVectorType::get(getBasicScalarType(Builder, Is16Bit, true), 4);
  CallInst *Info = Builder.callIntrinsic(Intrinsic::zgpu_texture_getinfo, Ty,
                                         {Builder.mConstI32Zero, Builder.mConstI32Zero,
                                          createTexturePointer(Builder, Sampler, false)});
  markTextureUse(Builder, Info, Sampler->mSymbol);
  // One call returns four numbers, and Flags choose which is taken: component 2 for levels, or
  // else component 3 for samples.
  constexpr unsigned LevelCount = 2, SampleCount = 3;
  Value *Count = Builder.createExtractElement(Info, Flags & QueryLevels ? LevelCount : SampleCount);
  return Builder.createOperandWithPrecision(LLVMOperand(Count), Is16Bit, true, false);
}

Operand *generateTextureQueryLod(CodeGenHelper &Builder, Operand *Sampler, Operand *Coordinate,
                                 uint32_t Flags) {
  assert(!(Flags & (ResultInt | ResultUint)) &&
         "return type is expected to be two-component float point vector");
  Builder.mShaderFlags |= ShaderFlag::HasTextureSample;
  SamplerKind Kind = getSamplerDimensionInfo(Sampler->mSymbol->type.dimension);
  LLVMOperand Where = Builder.getOperandValue(Coordinate);
  // A copy, so that widening and padding don't change the operand of the caller.
  SmallVector<Value *, 4> C(Where.mValues, Where.mValues + Where.mSize);
  if (Flags & WideCoordinates)
    for (Value *&V : C)
      V = resizeNumber(Builder, V, Builder.mInt32Ty);
  // Taken after the widening, so that the components added below have the same type as the others.
  Type *Ty = C[0]->getType();
  // The GPU has no textures of one dimension, and the layer doesn't change the level.
  if (Kind.Coordinates == 1)
    C.insert(C.begin() + 1,
             Kind.Arrayed ? UndefValue::get(Ty)
             : Builder.getCompileData().EnableFilterCubicPatching && Ty->isFloatingPointTy()
                 ? ConstantFP::get(Ty, 0.5)
                 : Constant::getNullValue(Ty));
  // The query may come without a layer, but an array needs a place for one. The two coordinates of
  // a 2D array become u, v, 0, and those of a 1D array x, undefined, 0. The outer maximum keeps
  // components that are already there from being cut off.
  if (Kind.Arrayed)
    C.resize(std::max<size_t>(C.size(), std::max<unsigned>(Kind.Coordinates, 2) + 1),
             Constant::getNullValue(Ty));
  Value *Packed = packComponents(Builder, C);
  bool Is16Bit = Flags & Result16Bit;
  Type *ResultTy = FixedVectorType::get(getBasicScalarType(Builder, Is16Bit, false), 2);
  CallInst *Level = Builder.callIntrinsic(
      Intrinsic::zgpu_texture_getlod, {ResultTy, Packed->getType()},
      {ConstantInt::get(Builder.mInt32Ty, getDescriptor(Kind)), Builder.mConstI32Zero,
       Builder.mConstI32Zero, createTextureSamplerPair(Builder, Sampler), Packed});
  markTextureUse(Builder, Level, Sampler->mSymbol);
  return Builder.createOperandWithPrecision(Builder.scatterVector(Level), Is16Bit, false, false);
}

Operand *generateRuntimeArrayLength(CodeGenHelper &Builder, Operand *Buffer, uint32_t Stride,
                                    uint32_t ArrayOffset) {
  Value *Address = Buffer ? Buffer->getAddress() : nullptr;
  assert(Address && "ssboOP && ssboOP->getLLVMOperand() && "
                    "ssboOP->getLLVMOperand()->getAddrPointer()");
  // Behind such a pointer the size of the buffer is read and the length computed here. For other
  // addresses the intrinsic below gets stride and offset and does it all.
  if (isVkPointerType(Builder, Address->getType())) {
    Term Size(Builder, getSizeThroughVkPointer(Builder, Address));
    // With 64 bytes, an offset of 16 and a stride of 16, the length is 48 / 16 = 3. The maximum
    // with 0 keeps a negative length from getting out.
    Term Length = (Size - ArrayOffset) / Stride; // a buffer can end before its array begins
    return Builder.createOperandWithPrecision(
        LLVMOperand(Length.call(Intrinsic::zgpu_imax, Length.number(0))), false, true, false);
  }
  // The intrinsic is overloaded by pointer type. Casting to a pointer to words, in the same
  // address space, leaves one form of it per address space.
  Type *PtrTy = Builder.mInt32Ty->getPointerTo(Address->getType()->getPointerAddressSpace());
  if (Address->getType() != PtrTy)
    Address = Builder.createCast(Instruction::BitCast, Address, PtrTy);
  Value *Length = Builder.callIntrinsic(Intrinsic::zgpu_get_ssbo_unsized_array_length,
                                        {Builder.mInt32Ty, PtrTy},
                                        {Address, ConstantInt::get(Builder.mInt32Ty, Stride),
                                         ConstantInt::get(Builder.mInt32Ty, ArrayOffset)});
  return Builder.createOperandWithPrecision(LLVMOperand(Length), false, true, false);
}

bool isFormatSupported(CodeGenHelper &Builder, unsigned Format) {
  switch (Format) {
// Each entry of the included list becomes a case that asks for the chip feature its format depends
// on. A new format therefore goes into the list and not into this function.
#define FETCHABLE_FORMAT(Code, Flag)                                                               \
  case Code:                                                                                       \
    return zgpu::getTargetFeatureFlag(zgpu::ChipFlag::Flag);
#include "Frontend/Builder/FetchableFormats.def"
#undef FETCHABLE_FORMAT
  // A format that isn't in the list counts as unsupported on all chips.
  default:
    return false;
  }
}

} // namespace zcc
