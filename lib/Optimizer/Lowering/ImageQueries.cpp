//===- ImageQueries.cpp - Sizes, levels and formats of images -------------===//
//
// The GPU answers with its own types and its own order of elements: a texture's size is
// four 16-bit numbers, the layers of an array last. Here the answer becomes what the
// shader asked for:
//
//   %size = image.query(@array, <7, ...>, ...)        ; <3 x i32>: width, height, layers
// =>
//   %all = texture.getsize(attributes, ..., %slot, 0) ; <4 x i16>
//   elements 0, 1 and 3 of it, widened
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Optimizer/Lowering/ImageLowering.h"
#include "llvm/IR/Constants.h"

using namespace llvm;

namespace zgpu {

static constexpr unsigned InOrder[4] = {0, 1, 2, 3};

/// Where the elements of a size stand, by the word of the query: the number of layers is last.
static ArrayRef<unsigned> getSizeLanes(uint32_t Attributes) {
  // The row is the class of the dimension, the column the element that the shader expects. A 2D
  // array that answers {64, 32, x, 5} is read through row 2 as 64, 32, 5; a 1D array takes its
  // layers from element 3 right after the width.
  static constexpr unsigned Arrays[5][4] = {
      {0, 1, 2, 3}, {0, 3, 2, 3}, {0, 1, 3, 3}, {0, 1, 2, 3}, {0, 1, 3, 3}};
  // Bits 4 to 6 hold the class and bit 10 marks an array. A class beyond the table falls back to
  // the plain order.
  const uint32_t Class = Attributes >> 4 & 7;
  return Attributes >> 10 & 1 && Class < std::size(Arrays) ? makeArrayRef(Arrays[Class])
                                                           : makeArrayRef(InOrder);
}

// Builds the value that Old's users expect from the elements of New, where Lanes[I] is the source
// of element I. New must stand before Old, because the conversions are inserted right in front of
// Old.
Value *ImageLowering::adaptQueryResult(CallInst &New, CallInst &Old,
                                       ArrayRef<unsigned> Lanes) const {
  // Equal types aren't enough: a <4 x i16> size of an array still needs its layers moved.
  if (New.getType() == Old.getType() && Lanes == makeArrayRef(InOrder))
    return &New;
  IRBuilder<> Builder(&Old);
  Type *Element = Old.getType()->getScalarType();
  // Integers are widened without a sign, so a 16-bit width of 40000 stays 40000 instead of
  // becoming -25536. An answer that is a single number serves for every lane.
  auto GetLane = [&](unsigned I) {
    Value *Lane = New.getType()->isVectorTy() ? Builder.CreateExtractElement(&New, Lanes[I]) : &New;
    return Element->isFloatingPointTy() ? Builder.CreateFPCast(Lane, Element)
                                        : Builder.CreateZExtOrTrunc(Lane, Element);
  };
  // A scalar result takes Lanes[0] alone, which is why lowerImageQuery puts the lane it picks
  // there.
  auto *Vector = dyn_cast<FixedVectorType>(Old.getType());
  if (!Vector)
    return GetLane(0);
  Value *Result = UndefValue::get(Vector);
  // Lanes has four entries, so elements of the result past the fourth stay undefined.
  for (unsigned I = 0, E = std::min(4u, Vector->getNumElements()); I != E; ++I)
    Result = Builder.CreateInsertElement(Result, GetLane(I), I);
  return Result;
}

/// Kinds of `llvm.zgpu.image.query`.
namespace Query {
enum : uint64_t {
  Height = 0,
  Rows = 2,
  Depth = 3,
  Layers = 4,
  Elements = 5,
  Format = 6,
  Order = 7,
  Size = 8,
  Levels = 9,
  Samples = 10
};
}

/// Kernels ask for one number of a size; the first one where they ask for all.
static unsigned getSizeLaneOfKernel(uint64_t Kind, const ImageDimension &Dimension,
                                    bool IsTexture) {
  // A texture keeps its layers in element 3 whatever its class. The answer for a UAV has three
  // elements, with the layers right behind the dimensions: element 1 for a 1D array, 2 for a 2D
  // array.
  if (Kind >= Query::Elements)
    return IsTexture || !Dimension.IsArray ? 3 : Dimension.Class == 1 ? 1 : 2;
  // The comparison itself is the lane number: true gives 1, the height.
  return Kind == Query::Depth ? 2 : Kind == Query::Height || Kind == Query::Rows;
}

void ImageLowering::lowerImageQuery(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  const uint64_t Kind = cast<ConstantInt>(Call.getArgOperand(2))->getZExtValue();
  ImageInfo Info = getInfo(Call, 1);
  // A cube array is queried as a 2D array, whose layers are the single faces; they are divided by
  // six at the end.
  const bool CountsCubes = Info.Dimension.Code == ImageDimension::CubeArray &&
                           (Kind == Query::Layers || Kind == Query::Size);
  if (CountsCubes)
    Info.Dimension = ImageDimension::get(ImageDimension::Array2D);

  // UAVPath overrides TexturePath, but QueriesTexture wins over both.
  const bool AsksTexture =
      Info.Flags & ImageFlag::QueriesTexture ||
      ((Info.Flags & ImageFlag::TexturePath) && !(Info.Flags & ImageFlag::UAVPath));
  const bool AsksForFormat = Kind == Query::Format || Kind == Query::Order || Kind == Query::Levels;
  Value *Slot = getResourceOperand(Call, 4), *Extra = Call.getArgOperand(3);
  Type *I16 = Builder.getInt16Ty(), *I32 = Builder.getInt32Ty();
  CallInst *New;
  SmallVector<unsigned, 4> Lanes(std::begin(InOrder), std::end(InOrder));
  if (AsksTexture) {
    // The added bit 0 doesn't disturb getSizeLanes, which looks at bits 4 to 6 and 10 of the same
    // word.
    const uint32_t Word = encodeTextureAttributes(Call, Info) | uint32_t(HasBindlessUAV);
    Value *Attributes = Builder.getInt32(Word);
    if (AsksForFormat || Kind == Query::Samples) {
      New = replaceCall(Call, Intrinsic::zgpu_texture_getinfo, {FixedVectorType::get(I16, 4)},
                        {Attributes, Extra, Slot});
    } else if (Info.Dimension.Code == ImageDimension::Buffer) {
      New = replaceCall(Call, Intrinsic::zgpu_texture_getbuf, {I32}, {Attributes, Extra, Slot});
    } else {
      New = replaceCall(Call, Intrinsic::zgpu_texture_getsize, {FixedVectorType::get(I16, 4)},
                        {Attributes, Extra, Slot, Builder.getInt32(0)});
      copy(getSizeLanes(Word), Lanes.begin());
    }
  } else {
    const uint32_t Word = encodeUAVAttributes(Info);
    const unsigned ID = AsksForFormat ? Intrinsic::zgpu_uav_resfmt : Intrinsic::zgpu_uav_resinfo;
    New = replaceCall(Call, ID, {FixedVectorType::get(I32, AsksForFormat ? 2 : 3)},
                      {Builder.getInt32(Word), Extra, Slot});
  }
  if (AsksForFormat || (AsksTexture && Kind == Query::Samples)) {
    // Levels is 9 and Format 6, so entry 3 applies and a texture's level count comes from element
    // 2. The entry for Size is a filler, as that kind never gets here.
    static constexpr unsigned First[] = {1, 0, 0, 2, 3}; // by kind, from Format on
    Lanes[0] = First[Kind - Query::Format];
  }

  const unsigned ID = getIntrinsicID(New);
  // Replaces the lanes chosen above for a whole size, since a kernel wants one number: the depth
  // of a 3D texture, kind 3, comes from element 2.
  if (Kernel && (ID == Intrinsic::zgpu_texture_getsize || ID == Intrinsic::zgpu_uav_resinfo)) {
    copy(InOrder, Lanes.begin());
    Lanes[0] = getSizeLaneOfKernel(Kind, Info.Dimension, AsksTexture);
  }

  Value *Result = adaptQueryResult(*New, Call, Lanes);
  // Array2D put the number of faces into element 2, so 12 faces become 2 cubes.
  if (CountsCubes && Result->getType()->isVectorTy()) {
    Value *Faces = Builder.CreateExtractElement(Result, 2);
    Value *Cubes = Builder.CreateUDiv(Faces, ConstantInt::get(Faces->getType(), 6));
    Result = Builder.CreateInsertElement(Result, Cubes, 2);
  }
  Call.replaceAllUsesWith(Result);
}

// The intrinsic and its operands stay the same; the call is made again with the overloaded types
// listed here, and its answer converted back to the type that the shader used.
void ImageLowering::normalizeQuery(CallInst &Call) {
  Type *I16 = Type::getInt16Ty(M.getContext()), *I32 = Type::getInt32Ty(M.getContext());
  Type *Half = Type::getHalfTy(M.getContext()), *Float = Type::getFloatTy(M.getContext());
  const unsigned ID = getIntrinsicID(&Call);
  SmallVector<Type *, 2> Types;
  bool IsSize = false;
  switch (ID) {
  case Intrinsic::zgpu_texture_getbuf:
    Types = {I32};
    break;
  case Intrinsic::zgpu_texture_getinfo:
    Types = {FixedVectorType::get(I16, 4)};
    break;
  case Intrinsic::zgpu_texture_getsize:
    Types = {FixedVectorType::get(I16, 4)};
    IsSize = true;
    break;
  case Intrinsic::zgpu_texture_getlod:
    // This query is overloaded on its coordinate, too, so the type of operand 4 has to be passed
    // along.
    Types = {FixedVectorType::get(Float, 2), Call.getArgOperand(4)->getType()};
    break;
  case Intrinsic::zgpu_texture_getpos:
    Types = {FixedVectorType::get(Half, 2)};
    break;
  default: // of a UAV: width, height, layers
    Types = {FixedVectorType::get(I32, 3)};
  }
  ArrayRef<unsigned> Lanes = InOrder;
  if (IsSize) {
    // The lanes are chosen while compiling, so the attributes of a size query must be constant.
    auto *Attributes = dyn_cast<ConstantInt>(Call.getArgOperand(0));
    assert(Attributes && "Attributes argument should be const value");
    Lanes = getSizeLanes(Attributes->getZExtValue());
  }
  SmallVector<Value *, 5> Operands(Call.args());
  CallInst *New = replaceCall(Call, ID, Types, Operands);
  Call.replaceAllUsesWith(adaptQueryResult(*New, Call, Lanes));
}

} // namespace zgpu
