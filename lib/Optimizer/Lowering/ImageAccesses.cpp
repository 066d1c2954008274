//===- ImageAccesses.cpp - Loads, stores and atomics on images ------------===//
//
// Images that the shader only reads take the road of textures, which have a cache of
// their own. All others are read and written as UAVs:
//
//   image.load(@read_only, <2 x i32> %at, ...)  =>  isample(attributes, ..., %slot, 0, %at, 0)
//   image.load(@image, <2 x i32> %at, ...)      =>  load.uav(attributes, ..., %slot, %at)
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/Meetings.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/SymbolInfo.h"
#include "Optimizer/Lowering/ImageLowering.h"
#include "Optimizer/Support/FetchUnits.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// How a sample chooses the level of detail.
enum SampleMode : uint32_t { NoLevel = 0, FetchLevel = 1, ExplicitLevel = 2, Gradients = 3 };

/// In the words of accesses that came from images: of loads and stores, of samples.
static constexpr uint32_t UAVIsImage = 1 << 26, SampleIsImage = 1 << 22;

ImageDimension ImageDimension::get(uint32_t Code) {
  assert(Code && "undefinded image dimension.");
  static constexpr uint8_t Classes[] = {0, 1, 1, 1, 1, 1, 2, 2, 2, 2, 2, 3, 3, 4, 4, 2, 2};
  ImageDimension Result;
  Result.Code = Code;
  Result.Class = Code < std::size(Classes) ? Classes[Code] : 0;
  Result.IsArray = Code == 2 || Code == 5 || Code == 7 || Code == 9 || Code == 14 || Code == 16;
  Result.IsMultisampled = Code == 4 || Code == 5 || Code == 8 || Code == 9 || Code == 12;
  return Result;
}

ImageLowering::ImageLowering(Module &M, const KernelResourceIDs *Kernel)
    : M(M), Kernel(Kernel), HasBindlessUAV(M.getNamedMetadata(ModuleName::BindlessUav)) {
  if (const NamedMDNode *List = M.getNamedMetadata(ModuleName::SymbolsConst))
    for (const MDNode *Node : List->operands()) {
      ZGPUSymbolInfo Info;
      ZGPUSymbolInfo::readFromMDNode(Node, Info);
      if (Info.Var)
        Slots.insert({Info.Var, Info.getLocation()});
    }
  if (const NamedMDNode *List = M.getNamedMetadata(ModuleName::ReadOnlyImage))
    for (const MDNode *Node : List->operands())
      if (auto *Image = getListedVariable(Node))
        ReadOnlyImages.insert(Image);
  if (const NamedMDNode *List = M.getNamedMetadata(ModuleName::AuxSamplerInfo)) {
    auto GetNumber = [&](unsigned Node) -> uint32_t {
      return mdconst::extract<ConstantInt>(List->getOperand(Node)->getOperand(0))->getZExtValue();
    };
    RowSampler = {GetNumber(0), GetNumber(1)};
  }
}

ImageLowering::ImageInfo ImageLowering::getInfo(const CallInst &Call, unsigned Operand) const {
  auto *Words = dyn_cast<Constant>(Call.getArgOperand(Operand));
  auto Code = Words ? getConstantElement(Words, 0) : std::nullopt;
  auto Flags = Words ? getConstantElement(Words, 1) : std::nullopt;
  assert(Code && Flags && "The description of an image isn't constant");
  return {ImageDimension::get(*Code), uint32_t(*Flags)};
}

/// The global behind an operand that may have been selected, cast or indexed.
GlobalVariable &ImageLowering::getImage(const CallInst &Call) const {
  Value *Image = lookThroughImage(Call.getArgOperand(0));
  assert(isa<GlobalVariable>(Image) && "An access names no image");
  return *cast<GlobalVariable>(Image);
}

/// The image's slot, plus its place in an array of images.
Value *ImageLowering::getResourceOperand(CallInst &Call, unsigned IndexOperand) const {
  if (Kernel)
    return Kernel->getResourceOperand(Call);
  IRBuilder<> Builder(&Call);
  Value *Index = Call.getArgOperand(IndexOperand);
  Constant *Slot = Builder.getInt32(Slots.lookup(&getImage(Call)));
  if (auto *Fixed = dyn_cast<ConstantInt>(Index))
    return Builder.getInt32(Fixed->getZExtValue() + cast<ConstantInt>(Slot)->getZExtValue());
  return Builder.CreateAdd(Slot, Index);
}

uint32_t ImageLowering::encodeTextureAttributes(const CallInst &Call, ImageInfo Info) const {
  if (Call.hasMetadataOtherThanDebugLoc() &&
      Call.getMetadata(ModuleName::Is2dArrayTypeForVkRoImage) && isReadOnlyImageLoad(Call, Info))
    Info.Dimension = ImageDimension::get(ImageDimension::Array2D);
  const bool IsSampled = Info.Flags & (ImageFlag::Sampled1 | ImageFlag::Sampled4);
  const bool IsRawBuffer = Call.getMetadata(ModuleName::OpenclResourceRawBuffer);
  const bool IsTexelBuffer = !Kernel && Info.Dimension.Code == ImageDimension::Buffer;
  return (IsTexelBuffer ? 3 << 2 : IsRawBuffer << 2) | Info.Dimension.Class << 4 | IsSampled << 7 |
         Info.Dimension.IsArray << 10 | (Info.Flags >> 11 & 1) << 14;
}

uint32_t ImageLowering::encodeUAVAttributes(ImageInfo Info) const {
  const bool IsSampled = Info.Flags & (ImageFlag::Sampled1 | ImageFlag::Sampled4);
  const bool TakesUAVPath =
      bool(Info.Flags & ImageFlag::TexturePath) == bool(Info.Flags & ImageFlag::UAVPath);
  return uint32_t(HasBindlessUAV) | (Info.Dimension.Code == ImageDimension::Buffer ? 3 << 1 : 0) |
         Info.Dimension.Class << 3 | IsSampled << 6 | (Info.Flags >> 8 & 1) << 7 |
         Info.Dimension.IsArray << 8 | TakesUAVPath << 9 | (Info.Flags >> 12 & 1) << 10 |
         Info.Dimension.IsMultisampled << 12 | (Info.Flags & 0x1FFF) << 13;
}

bool ImageLowering::isReadOnlyImageLoad(const CallInst &Call, const ImageInfo &Info) const {
  auto *Image = dyn_cast<GlobalVariable>(Call.getArgOperand(0));
  return getIntrinsicID(&Call) == Intrinsic::zgpu_image_load &&
         Info.Dimension.Code != ImageDimension::Buffer && Image && ReadOnlyImages.count(Image);
}

CallInst *ImageLowering::replaceCall(CallInst &Old, unsigned ID, ArrayRef<Type *> Types,
                                     ArrayRef<Value *> Operands) const {
  IRBuilder<> Builder(&Old);
  CallInst *New = Builder.CreateCall(Intrinsic::getDeclaration(&M, ID, Types), Operands);
  New->addFnAttr(Attribute::NoUnwind);
  New->setMetadata(ModuleName::ResourceUsage, Old.getMetadata(ModuleName::ResourceUsage));
  return isVolatileCall(Old) ? makeVolatile(*New) : New;
}

/// The coordinate, with the number of the sample behind it for multisampled images.
Value *ImageLowering::addSampleIndex(CallInst &Call, ImageInfo Info) const {
  Value *At = Call.getArgOperand(1);
  if (!Info.Dimension.IsMultisampled)
    return At;
  IRBuilder<> Builder(&Call);
  return appendSampleIndex(Call.getArgOperand(2), At, Builder);
}

CallInst *ImageLowering::createSample(CallInst &Call, uint32_t Attributes, Value *Extra,
                                      Value *Slot, uint32_t Mode, Value *At, Value *Level) const {
  IRBuilder<> Builder(&Call);
  const bool IsFloat = At->getType()->isFPOrFPVectorTy();
  if (IsFloat && !Slot->getType()->isVectorTy())
    Slot = Builder.CreateInsertElement(
        UndefValue::get(FixedVectorType::get(Builder.getInt32Ty(), 2)), Slot, uint64_t(0));
  SmallVector<Type *, 4> Types = {Call.getType(), At->getType(), Level->getType()};
  if (!IsFloat)
    Types.insert(&Types[1], Slot->getType());
  return replaceCall(
      Call, IsFloat ? Intrinsic::zgpu_fsample : Intrinsic::zgpu_isample, Types,
      {Builder.getInt32(Attributes), Extra, Extra, Slot, Builder.getInt32(Mode), At, Level});
}

/// The load unit could fetch it as well.
static void markBalanceCandidate(CallInst &Sample) {
  constexpr uint32_t ReadOnlyResource = 2;
  LLVMContext &Context = Sample.getContext();
  auto GetWord = [&](uint32_t Word) {
    return ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(Context), Word));
  };
  Sample.setMetadata(ModuleName::BalanceCandidate,
                     MDNode::get(Context, {GetWord(ReadOnlyResource), GetWord(0)}));
  Sample.getModule()->getOrInsertNamedMetadata(ModuleName::HasBalanceCandidate);
}

void ImageLowering::lowerToSample(CallInst &Call, ImageInfo Info, bool IsReadOnly) {
  IRBuilder<> Builder(&Call);
  Value *At = addSampleIndex(Call, Info);
  const bool IsFloat = At->getType()->isFPOrFPVectorTy();
  uint32_t Mode = Info.Dimension.IsMultisampled ? ExplicitLevel : NoLevel;
  Value *Level = Builder.getInt32(0);
  if (Info.Dimension.IsMultisampled) {
    Level = UndefValue::get(Builder.getInt32Ty()); // the sample stands in the coordinate
  } else if (Info.Flags & ImageFlag::HasLevel) {
    Mode = IsFloat ? ExplicitLevel : FetchLevel;
  } else if (Info.Flags & ImageFlag::HasGradients) {
    assert(IsFloat && "Gradient with int coords are not supported for sampler");
    Mode = Gradients;
  }

  Value *Slot = getResourceOperand(Call, 5);
  const uint32_t Attributes = encodeTextureAttributes(Call, Info) | SampleIsImage |
                              uint32_t(IsReadOnly || HasBindlessUAV);
  CallInst *Sample = createSample(Call, Attributes, Call.getArgOperand(4), Slot, Mode, At, Level);
  if (!IsFloat && IsReadOnly && Mode <= FetchLevel && match(Sample->getArgOperand(6), m_Zero()))
    markBalanceCandidate(*Sample);
  if (!IsFloat && RowSampler && IsReadOnly && Info.Dimension.Code == ImageDimension::Plain2D &&
      !Call.getMetadata(ModuleName::Is2dArrayTypeForVkRoImage))
    PlainFetches.push_back(Sample);
  Call.replaceAllUsesWith(Sample);
}

/// Kernels give the level in a vector of its own.
void ImageLowering::lowerKernelLoad(CallInst &Call, ImageInfo Info) {
  constexpr uint32_t HasOffset = 1 << 9;
  IRBuilder<> Builder(&Call);
  if (!(Info.Flags & ImageFlag::TexturePath) || Info.Flags & ImageFlag::UAVPath)
    return lowerToUAVLoad(Call, Info, Builder.getInt32(0));
  Value *At = Call.getArgOperand(1), *Level = Builder.getInt32(0);
  const bool IsFloat = At->getType()->isFPOrFPVectorTy();
  uint32_t Mode = NoLevel, Attributes = encodeTextureAttributes(Call, Info) | SampleIsImage;
  if (Info.Flags & ImageFlag::HasLevel) {
    Mode = IsFloat ? ExplicitLevel : FetchLevel;
    Value *Levels = Call.getArgOperand(4);
    assert(Levels->getType()->isVectorTy() && "lodVec->getType()->isVectorTy()");
    Level = Builder.CreateBitCast(Builder.CreateExtractElement(Levels, uint64_t(0)),
                                  Builder.getInt32Ty());
  } else if (Info.Flags & ImageFlag::HasGradients) {
    assert(IsFloat && "Gradient with int coords are not supported for sampler");
    Mode = Gradients;
  }
  if (Info.Dimension.Code == ImageDimension::WithOffset) { // it stands behind the coordinate
    Attributes |= HasOffset;
    Level = Builder.CreateShuffleVector(At, ArrayRef<int>{2, 3});
    At = Builder.CreateShuffleVector(At, ArrayRef<int>{0, 1});
  }
  Call.replaceAllUsesWith(createSample(Call, Attributes, Builder.getInt32(0),
                                       getResourceOperand(Call, 5), Mode, At, Level));
}

void ImageLowering::lowerToUAVLoad(CallInst &Call, ImageInfo Info, Value *Extra) {
  Value *Attributes =
      ConstantInt::get(Type::getInt32Ty(M.getContext()), encodeUAVAttributes(Info) | UAVIsImage);
  Value *Slot = getResourceOperand(Call, 5), *At = addSampleIndex(Call, Info);
  Call.replaceAllUsesWith(replaceCall(Call, Intrinsic::zgpu_load_uav,
                                      {Call.getType(), At->getType()},
                                      {Attributes, Extra, Slot, At}));
}

void ImageLowering::lowerImageLoad(CallInst &Call) {
  const ImageInfo Info = getInfo(Call, 3);
  if (getIntrinsicID(&Call) == Intrinsic::zgpu_opencl_image_load)
    return lowerKernelLoad(Call, Info);
  const bool IsTexture =
      (Info.Flags & ImageFlag::TexturePath) && !(Info.Flags & ImageFlag::UAVPath);
  if (IsTexture || (Info.Dimension.IsMultisampled &&
                    !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_WRITEABLE_MSAA_TEXTURES)))
    return lowerToSample(Call, Info, /*IsReadOnly=*/false);
  if (!Info.Dimension.IsMultisampled && isReadOnlyImageLoad(Call, Info))
    return lowerToSample(Call, Info, /*IsReadOnly=*/true);
  lowerToUAVLoad(Call, Info, Call.getArgOperand(4));
}

void ImageLowering::lowerImageStore(CallInst &Call) {
  const ImageInfo Info = getInfo(Call, 4);
  Value *Attributes =
      ConstantInt::get(Type::getInt32Ty(M.getContext()), encodeUAVAttributes(Info) | UAVIsImage);
  Value *Slot = getResourceOperand(Call, 6), *At = addSampleIndex(Call, Info);
  Value *Data = Call.getArgOperand(3);
  replaceCall(Call, Intrinsic::zgpu_store_uav, {At->getType(), Data->getType()},
              {Attributes, Call.getArgOperand(5), Slot, At, Data});
}

void ImageLowering::lowerImageAtomic(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  const ImageInfo Info = getInfo(Call, 4);
  Value *Slot = getResourceOperand(Call, 7), *At = addSampleIndex(Call, Info);
  Value *Pair = Call.getArgOperand(3);
  Value *Operands[] = {Builder.getInt32(encodeUAVAttributes(Info)),
                       Call.getArgOperand(6),
                       Slot,
                       cast<ConstantInt>(Call.getArgOperand(5)),
                       At,
                       Builder.CreateExtractElement(Pair, uint64_t(0)),
                       Builder.CreateExtractElement(Pair, 1),
                       Call.getArgOperand(Call.arg_size() - 1)};
  Call.replaceAllUsesWith(
      replaceCall(Call, Intrinsic::zgpu_atomic_op_uav, {At->getType()}, Operands));
}

void ImageLowering::lowerImageAtomic64(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  const ImageInfo Info = getInfo(Call, 5);
  Value *Slot = getResourceOperand(Call, 8), *At = addSampleIndex(Call, Info);
  Value *Data = Call.getArgOperand(3);
  Value *Operands[] = {Builder.getInt32(encodeUAVAttributes(Info)),
                       Call.getArgOperand(7),
                       Slot,
                       cast<ConstantInt>(Call.getArgOperand(6)),
                       At,
                       Data,
                       Call.getArgOperand(4),
                       Call.getArgOperand(Call.arg_size() - 1)};
  Call.replaceAllUsesWith(replaceCall(Call, Intrinsic::zgpu_atomic64_op_uav,
                                      {Data->getType(), At->getType()}, Operands));
}

} // namespace zgpu
