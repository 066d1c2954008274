//===- Images.cpp - Images that shaders read and write -------------------------===//
//
// A texel comes and goes as four components. Each call says in two words what shape the
// image has and what its texels are.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Meetings.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ResourceUsage.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/Slots.h"
#include "Frontend/Builder/Term.h"
#include "Frontend/Builder/TextureForms.h"
#include "Frontend/Builder/Textures.h"
#include "Frontend/Builder/Types.h"
#include "Request/CompileData.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

namespace {

/// What the GPU calls the shapes of images.
enum ImageDimension : uint32_t { Image2DArray = 7, Image3D = 11, ImageCube = 13 };

/// Bits of an image's access word.
enum ImageAccess : uint32_t {
  // Exactly one of the first four bits goes into the word of a load or store. HalfTexels takes the
  // place of FloatTexels there and isn't added to it.
  FloatTexels = 1,
  IntTexels = 2,
  UintTexels = 4,
  HalfTexels = 8,
  AsTexture = 64, ///< read only
  // Set for write-only images. A store on Vulkan sets it too, unless the image has one of the
  // plain formats.
  WriteAccess = 128,
  PlainTexels = 0x100, ///< one component of 32 bits, as it lies in memory
  LevelsOrSamples = 0x4000
};

} // namespace

// Returns a copy of the resource type. The symbol has to be an image with a known shape, as a
// shape of zero fails the assertion.
static ResourceType getImageType(const Symbol &Image) {
  const ResourceType Type = Image.type.getResource();
  assert(Type.ImageShape && "unknown image type for query");
  return Type;
}

/// FloatTexels, IntTexels or UintTexels.
static uint32_t getTexelKind(const Symbol *Image) {
  // A missing symbol, or one that is no image, counts as float. Callers such as
  // generateImageAtomic can therefore ask without a check of their own.
  if (!Image || !Image->type.isImage())
    return FloatTexels;
  switch (Image->type.getResource().Texels) {
  case ResourceType::Float:
    return FloatTexels;
  case ResourceType::Int:
    return IntTexels;
  case ResourceType::Uint:
    return UintTexels;
  }
  // A new value of Texels needs a case above, since control must not get here.
  llvm_unreachable("texels of no kind");
}

// True only for an image that is read-only, isn't write-only too, and isn't used on Vulkan. A null
// symbol gives false. The answer decides the dimension of layered images, the marking of the
// texture slot and the slot type in the resource usage.
static bool isTexture(const CodeGenHelper &Builder, const Symbol *Image) {
  return Image && Image->has(SymbolFlag::isReadOnly) && !Image->has(SymbolFlag::isWriteOnly) &&
         !Builder.getCompileData().isVulkan();
}

// Image calls get the shape as the first element and the access bits as the second, in one
// constant <2 x i32>.
static Constant *createWordPair(CodeGenHelper &Builder, uint32_t First, uint32_t Second) {
  return ConstantVector::get(
      {ConstantInt::get(Builder.mInt32Ty, First), ConstantInt::get(Builder.mInt32Ty, Second)});
}

/// The coordinates as one vector. One of them gets a second one.
static Value *packImageCoordinates(CodeGenHelper &Builder, Operand *Coordinates, bool MayBeNarrow) {
  // The components are copied, so that widening and padding leave the operand's own record as it
  // is.
  LLVMOperand Where = Builder.getOperandValue(Coordinates);
  SmallVector<Value *, 4> C(Where.mValues, Where.mValues + Where.mSize);
  if (!MayBeNarrow)
    for (Value *&V : C)
      if (V->getType()->getScalarSizeInBits() < 32)
        V = Builder.createImplicitCast(
            V, V->getType()->isIntegerTy() ? Builder.mInt32Ty : Builder.mFloat32Ty,
            !Coordinates->isUint(), true);
  // This comes after the widening, so that the zero has the final type: a single 16-bit x becomes
  // <i32 x, i32 0> when narrow coordinates aren't allowed.
  if (C.size() == 1)
    C.push_back(Constant::getNullValue(C[0]->getType()));
  return packComponents(Builder, C);
}

// Loads and stores pass undef as the default, atomics pass zero. Only the first component of the
// operand is used, widened by its own signedness.
static Value *getSampleNumber(CodeGenHelper &Builder, Operand *Sample, Value *Default) {
  return Sample ? Builder.createImplicitCast(Builder.getOperandValue(Sample).mValues[0],
                                             Builder.mInt32Ty, !Sample->isUint(), true)
                : Default;
}

// Gives the four components of the texel for a load and nullptr for a store. A store needs
// O.Stored. A load needs the width flags of O instead, because it has no value to take a width
// from.
Operand *generateImageLoadStore(CodeGenHelper &Builder, const TexelOperands &O) {
  const bool IsLoad = getKind(Operator(O.Operator)) == OperatorKind::ImageLoad;
  assert((IsLoad || O.Stored) && "dataME");
  const bool Is16Bit = IsLoad ? O.Is16Bit : O.Stored->getWidth() == E_WIDTH_HALF;
  const bool Is64Bit = IsLoad ? O.Is64Bit : O.Stored->getWidth() == E_WIDTH_DOUBLE;
  const Symbol *Sym = O.Image->mSymbol;
  assert(Sym && "imageSym Null");
  const bool IsVulkan = Builder.getCompileData().isVulkan(), IsTexture = isTexture(Builder, Sym);
  uint32_t Kind = getTexelKind(Sym);
  // Changing the kind here affects both the access word and the signedness of the returned
  // operand, so it has to come before either is built.
  if (Kind == UintTexels && O.UnsignedAsSigned)
    Kind = IntTexels;
  // Only the result type of a load is built from this. A store takes its type from the packed
  // data.
  Type *ElementTy = Kind == FloatTexels ? getBasicScalarType(Builder, Is16Bit, false)
                                        : getBasicScalarType(Builder, Is16Bit, true, Is64Bit);

  static constexpr uint8_t Dimensions[] = {1, 2, 3, 6, 7, 8, 9, 10, 11, 13, 14};
  // The operator's distance from EOpImageLoad1D is taken modulo the eleven entries, so distances 4
  // and 15 both give 7, which is Image2DArray. The table has to follow the order of the operators.
  uint32_t Dimension = Dimensions[(O.Operator - EOpImageLoad1D) % array_lengthof(Dimensions)];
  // Must be worked out before Dimension is overwritten, as the Vulkan metadata below needs it too.
  // After the replacement ImageCube no longer occurs: a cube goes out as Image2DArray if it is a
  // texture and as Image3D otherwise.
  bool IsLayered = Dimension == Image2DArray || Dimension == ImageCube;
  if (IsLayered)
    Dimension = IsTexture ? Image2DArray : Image3D;

  bool IsPlain = Sym->formatCode == 3 || Sym->formatCode == 9 || Sym->formatCode == 13;
  bool IsRestricted = Sym->has(SymbolFlag::isReadOnly | SymbolFlag::isWriteOnly);
  // Only floats have a bit for 16-bit texels. Integers of 16 bits keep IntTexels or UintTexels,
  // and the call's overload type tells their width.
  uint32_t Access = Kind == FloatTexels && Is16Bit ? uint32_t(HalfTexels) : Kind;
  if (Sym->has(SymbolFlag::isReadOnly) && !IsVulkan)
    Access |= AsTexture;
  if (Sym->has(SymbolFlag::isWriteOnly) || (!IsLoad && IsVulkan && !IsPlain))
    Access |= WriteAccess;
  if (IsPlain && !IsRestricted &&
      (IsLoad || !zgpu::getTargetFeatureFlag(zgpu::ChipFlag::ZF_PLAIN_IMAGE_STORES)))
    Access |= PlainTexels;
  if (IsTexture)
    markTextureSlot(Builder, Sym->symbolID);

  Value *Address = O.Image->getAddress();
  // The chip decides whether 16-bit coordinates may pass unchanged. If it can't take them, they
  // are widened before they are packed.
  Value *Where = packImageCoordinates(
      Builder, O.Coordinate,
      zgpu::getTargetFeatureFlag(zgpu::ChipFlag::ZF_SUPPORTS_NARROW_IMAGE_COORDINATES));
  Value *Number = getSampleNumber(Builder, O.Sample, UndefValue::get(Builder.mInt32Ty));
  Value *Words = createWordPair(Builder, Dimension, Access);
  // getSigned keeps a negative bindingSet intact as a 32-bit number.
  Value *Set = ConstantInt::getSigned(Builder.mInt32Ty, Sym->bindingSet);
  CallInst *Call;
  if (IsLoad) {
    Type *TexelTy = FixedVectorType::get(ElementTy, 4);
    // The listed types choose the overload of the intrinsic: texel, address, coordinates. The
    // texel type has four components whatever the image's format has.
    Call = Builder.callIntrinsic(Intrinsic::zgpu_image_load,
                                 {TexelTy, Address->getType(), Where->getType()},
                                 {Address, Where, Number, Words, Set, Builder.mConstI32Zero});
    // makeVolatile returns the call to go on with, so Call is replaced before metadata is attached
    // to it and before its result is used.
    if (O.IsVolatile || Sym->has(SymbolFlag::isCoherent | SymbolFlag::isVolatile))
      Call = zgpu::makeVolatile(*Call);
    // On Vulkan isTexture is false, so the dimension word already says Image3D for arrays and
    // cubes. This metadata is what still tells on the call that the image was layered.
    if (IsLayered && IsVulkan)
      Call->setMetadata(
          zgpu::ModuleName::Is2dArrayTypeForVkRoImage,
          MDNode::get(Builder.getContext(), ConstantAsMetadata::get(Builder.mConstI32Zero)));
  } else {
    LLVMOperand Data = Builder.getOperandValue(O.Stored);
    Value *Packed = packComponents(Builder, {Data.mValues, size_t(Data.mSize)});
    Call = Builder.callIntrinsic(
        Intrinsic::zgpu_image_store, {Address->getType(), Where->getType(), Packed->getType()},
        {Address, Where, Number, Packed, Words, Set, Builder.mConstI32Zero});
  }
  // Outside Vulkan the call records its slot: the symbol's number, the array size, and whether the
  // slot is a texture or an image.
  if (!Builder.isVulkanShader()) {
    zgpu::ResourceUsage Usage;
    Usage.descriptorSetOffset = Sym->symbolID;
    Usage.descriptorCount = Sym->type.arraySize;
    Usage.slotType = IsTexture;
    zgpu::setResourceUsageMetadata(*Call, Usage);
  }
  if (!IsLoad)
    return nullptr;
  // With both width flags set, 64 bits win. Float texels set neither of the two signedness flags.
  return Builder.createOperandWithWidth(Builder.scatterVector(Call),
                                        Is64Bit   ? E_WIDTH_DOUBLE
                                        : Is16Bit ? E_WIDTH_HALF
                                                  : E_WIDTH_SINGLE,
                                        Kind == IntTexels, Kind == UintTexels);
}

// Flags matters only when IsLevelsOrSamples is set. A size has as many components as the image
// type says, a number of levels or samples has one.
Operand *generateImageSizeQuery(CodeGenHelper &Builder, Operand *Image, bool IsLevelsOrSamples,
                                uint32_t Flags) {
  const Symbol *Sym = Image->mSymbol;
  assert(Sym && "imageSym Null");
  const ResourceType Kind = getImageType(*Sym);
  enum : uint32_t { SizeOfImage = 4, SizeOfTexture = 8, Levels = 9, Samples = 10 };
  uint32_t Question = SizeOfImage, Access = 0;
  // This looks at isReadOnly alone, while isTexture also refuses write-only images. An image with
  // both flags thus gets both access bits, but is asked with SizeOfImage and doesn't have its
  // texture slot marked.
  if (Sym->has(SymbolFlag::isReadOnly) && !Builder.getCompileData().isVulkan())
    Access |= AsTexture;
  if (isTexture(Builder, Sym)) {
    markTextureSlot(Builder, Sym->symbolID);
    Question = SizeOfTexture;
  }
  if (Sym->has(SymbolFlag::isWriteOnly))
    Access |= WriteAccess;
  if (IsLevelsOrSamples) {
    // This replaces the question about the size. If Flags names neither levels nor samples, the
    // earlier question stays and only its first component is returned.
    Access |= LevelsOrSamples;
    if (Flags & TextureForm::QueryLevels)
      Question = Levels;
    else if (Flags & TextureForm::QuerySamples)
      Question = Samples;
  }
  Value *Address = Image->getAddress();
  // The call's type has all size components even when one number is asked for. That number is then
  // read from component 0.
  Type *Ty = FixedVectorType::get(Builder.mInt32Ty, Kind.SizeComponents);
  CallInst *Call = Builder.callIntrinsic(Intrinsic::zgpu_image_query, {Ty, Address->getType()},
                                         {Address, createWordPair(Builder, Kind.ImageShape, Access),
                                          ConstantInt::get(Builder.mInt32Ty, Question),
                                          ConstantInt::getSigned(Builder.mInt32Ty, Sym->bindingSet),
                                          Builder.mConstI32Zero});
  const LLVMOperand Answer = IsLevelsOrSamples ? LLVMOperand(Builder.createExtractElement(Call, 0))
                                               : Builder.scatterVector(Call);
  return Builder.createOperandWithPrecision(Answer, false, true, false);
}

// Returns the value that the texel had before the operation. Unlike the load, store and size
// query, this accepts an image without a symbol and then uses shape 0 and binding set 0.
Operand *generateImageAtomic(CodeGenHelper &Builder, Operand *Image, Operand *Coordinate,
                             Operand *Sample, const AtomicOperation &Operation) {
  const Symbol *Sym = Image->mSymbol;
  Value *Address = Image->getAddress();
  // The width comes from what the address points to, not from the data operand, which is converted
  // to it below.
  bool Is64Bit = Address->getType()->getPointerElementType()->isIntegerTy(64);
  // ForceInt wins over ForceUint, and either wins over the kind that the image was declared with.
  uint32_t Kind = Operation.ForceInt    ? uint32_t(IntTexels)
                  : Operation.ForceUint ? uint32_t(UintTexels)
                                        : getTexelKind(Sym);
  Type *WordTy = Is64Bit ? Builder.mInt64Ty : Builder.mInt32Ty;
  bool IsFloat = false;
  // Turns an operand into a word of WordTy and notes in IsFloat whether it was a float. A missing
  // operand gives zero. Halves are extended first, because a bit cast needs equal widths: a half
  // 1.0 becomes the float 1.0 and then the word 0x3F800000.
  auto GetBits = [&](Operand *O) -> Value * {
    if (!O)
      return Constant::getNullValue(WordTy);
    Value *V = Builder.getOperandValue(O).mValues[0];
    if (V->getType()->isHalfTy())
      V = Builder.createCast(Instruction::FPExt, V, Builder.mFloat32Ty);
    if (V->getType()->isIntegerTy())
      return Builder.createImplicitCast(V, WordTy, !O->isUint(), true);
    IsFloat = true;
    return Builder.createCast(Instruction::BitCast, V, WordTy);
  };
  // Signed and unsigned ones differ by the kind of texels.
  static constexpr uint8_t Operations[] = {3, 10, 11, 7, 8, 9, 5, 6};
  // The distance from EOpImageAtomicAdd picks the code: 0 gives 3, 3 gives 7. The index isn't
  // checked, so the operator must be one of the eight that start there.
  Value *Code =
      ConstantInt::get(Builder.mInt32Ty, Operations[Operation.Operator - EOpImageAtomicAdd]);

  Value *Where = packImageCoordinates(Builder, Coordinate, true);
  // Both calls have to come before IsFloat is read at the end.
  Value *Bits = GetBits(Operation.Data), *Expected = GetBits(Operation.Compare);
  Value *Number = getSampleNumber(Builder, Sample, Builder.mConstI32Zero);
  const uint32_t Shape = Sym ? getImageType(*Sym).ImageShape : 0;
  SmallVector<Value *, 10> Args{Address, Where, Number};
  // The 64-bit intrinsic takes data and comparison value as two arguments. The 32-bit one takes
  // them as one <2 x i32>, with the data in element 0 and the comparison value in element 1, which
  // stays zero if there is none.
  if (Is64Bit) {
    Args.append({Bits, Expected});
  } else {
    Value *Pair = Builder.insertElementAt(Constant::getNullValue(Builder.mInt32x2Ty), Bits, 0);
    Args.push_back(Operation.Compare ? Builder.insertElementAt(Pair, Expected, 1) : Pair);
  }
  Args.append({createWordPair(Builder, Shape, Kind), Code,
               ConstantInt::getSigned(Builder.mInt32Ty, Sym ? Sym->bindingSet : 0),
               Builder.mConstI32Zero, ConstantInt::get(Builder.mInt32Ty, Operation.Semantics)});
  Value *Old = Builder.callIntrinsic(Is64Bit ? Intrinsic::zgpu_image_atomics64
                                             : Intrinsic::zgpu_image_atomics,
                                     {Address->getType(), Where->getType()}, Args);
  Builder.getModule()->getOrInsertNamedMetadata(zgpu::ModuleName::HasAtomic);
  // The atomic writes memory, so values that were cached from earlier reads may no longer hold.
  Builder.invalidateValueCaches();
  // The intrinsic works on integer words, so the old bits of a float texel are turned back into a
  // float.
  if (IsFloat)
    Old = Builder.createCast(Instruction::BitCast, Old, Builder.mFloat32Ty);
  return Builder.createOperandWithWidth(LLVMOperand(Old), Is64Bit ? E_WIDTH_DOUBLE : E_WIDTH_SINGLE,
                                        Kind == IntTexels, Kind == UintTexels);
}

} // namespace zcc
