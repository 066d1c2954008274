//===- Images.cpp - Textures, samplers, storage images, attachments ---------===//

#include "Foundation/Chips.h"
#include "Frontend/Builder/BuiltInInputs.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/Textures.h"
#include "Frontend/SPIRV/SPVCodegen.h"
#include "Request/CompileData.h"

using namespace llvm;
using zgpu::ChipFlag;
using zgpu::getTargetFeatureFlag;

namespace zcc {

namespace {

/// What the builder's texture operations are told.
enum SampleFlag : uint32_t {
  ExplicitLod = 1,
  HasOffset = 2,
  HasGradients = 4,
  Compares = 8,
  Projects = 0x10,
  Result16Bit = 0x20,
  ResultSigned = 0x40,
  ResultUnsigned = 0x80,
  QueriesSize = 0x100,
  Gathers = 0x200,
  SamplesTexture = 0x400,
  HasSample = 0x800,
  IsBuffer = 0x1000,
  HasFourOffsets = 0x2000,
  QueriesSamples = 0x4000,
  QueriesLevels = 0x8000,
  QueriesLod = 0x10000
};

/// Bits of the mask of image operands.
enum ImageOperandBit : uint32_t {
  OperandBias = 1,
  OperandLod = 2,
  OperandGrad = 4,
  OperandConstOffset = 8,
  OperandOffset = 0x10,
  OperandConstOffsets = 0x20,
  OperandSample = 0x40,
  OperandMinLod = 0x80,
  OperandMakeTexelVisible = 0x200,
  OperandVolatileTexel = 0x800,
  OperandSignExtend = 0x1000
};

} // namespace

bool SPVCodegen::visitImageInst(SPVWords operands, uint32_t opcode) {
  switch (opcode) {
  case OpSampledImage:
    return emitSampledImage(operands);
  case OpImage:
    return emitImage(operands);
  case OpImageSampleImplicitLod:
  case OpImageSampleExplicitLod:
    return emitImageSample(operands, opcode, 0);
  case OpImageSampleDrefImplicitLod:
  case OpImageSampleDrefExplicitLod:
    return emitImageSample(operands, opcode, Compares);
  case OpImageSampleProjImplicitLod:
  case OpImageSampleProjExplicitLod:
    return emitImageSample(operands, opcode, Projects);
  case OpImageSampleProjDrefImplicitLod:
  case OpImageSampleProjDrefExplicitLod:
    return emitImageSample(operands, opcode, Projects | Compares);
  case OpImageFetch:
    return emitImageSample(operands, opcode, ExplicitLod);
  case OpImageGather:
    return emitImageSample(operands, opcode, Gathers);
  case OpImageDrefGather:
    return emitImageSample(operands, opcode, Gathers | Compares);
  case OpImageQuerySizeLod:
  case OpImageQuerySize:
    return emitImageSample(operands, opcode, QueriesSize);
  case OpImageQueryLod:
    return emitImageSample(operands, opcode, QueriesLod);
  case OpImageQueryLevels:
    return emitImageSample(operands, opcode, QueriesLevels);
  case OpImageQuerySamples:
    return emitImageSample(operands, opcode, QueriesSamples);
  case OpImageRead:
  case OpImageWrite:
    return emitImageReadWrite(operands, opcode);
  default:
    return reportUnsupportedInstruction(opcode);
  }
}

//===----------------------------------------------------------------------===//
// Resources as values
//===----------------------------------------------------------------------===//

/// The operand has the image's record and, beside it, the sampler's.
bool SPVCodegen::emitSampledImage(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  assert(R.type->kind == SPVTypeKind::SampledImage &&
         getTypeOf(operands[0]).kind == SPVTypeKind::Image &&
         getTypeOf(operands[1]).kind == SPVTypeKind::Sampler &&
         "a texture with its sampler consists of both");
  Operand *Image = getIdOperand(operands[0]), *Sampler = getIdOperand(operands[1]);
  Operand *O = mCGHelper.createOperand(*Image->getLLVMOperand(), R.flags, Image->getSymbol());
  O->mSampler = Sampler;
  O->mFlags |= Image->mFlags & OperandFlag::WidthMask;
  return setValue(R.id, O);
}

bool SPVCodegen::emitImage(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  assert(R.type->kind == SPVTypeKind::Image &&
         getTypeOf(operands[0]).kind == SPVTypeKind::SampledImage &&
         "an image comes from a texture with its sampler");
  Operand *Sampled = getIdOperand(operands[0]);
  Operand *O = mCGHelper.createOperand(*Sampled->getLLVMOperand(), R.flags, Sampled->getSymbol());
  O->mFlags |= Sampled->mFlags & OperandFlag::WidthMask;
  return setValue(R.id, O);
}

ImageInfo SPVCodegen::getImageInfo(uint32_t id) const {
  const SPVTypeRecord *Type = &getTypeOf(id);
  if (Type->kind == SPVTypeKind::SampledImage)
    Type = &getType(Type->data1);
  ImageInfo Info;
  mTypeManager.getImageInfo(Type, Info);
  return Info;
}

/// A coordinate, level or the like. Long integers are taken for those of an image's texels.
Operand *SPVCodegen::getPlaceOperand(uint32_t id) {
  const SPVTypeRecord &Type = getTypeOf(id);
  const SPVTypeKind Kind = (Type.kind == SPVTypeKind::Vector ? getType(Type.data1) : Type).kind;
  assert((Kind == SPVTypeKind::Int || Kind == SPVTypeKind::Float) &&
         "a place in an image is a number or a vector");
  Operand *O = getIdOperand(id);
  return O->getWidth() == E_WIDTH_DOUBLE ? convertOperandWidth(mCGHelper, O, E_WIDTH_SINGLE) : O;
}

struct SPVCodegen::ImageOperands {
  uint32_t mask = 0;
  uint32_t flags = 0;       ///< SampleFlag
  Operand *level = nullptr; ///< bias, level or sample
  Operand *offset = nullptr, *dPdx = nullptr, *dPdy = nullptr;
};

SPVCodegen::ImageOperands SPVCodegen::readImageOperands(SPVWords operands) {
  ImageOperands Result;
  if (operands.empty())
    return Result;
  Result.mask = operands[0];
  operands = operands.drop_front();
  auto Take = [&] {
    Operand *O = getPlaceOperand(operands[0]);
    operands = operands.drop_front();
    return O;
  };
  if (Result.mask & OperandBias)
    Result.level = Take();
  if (Result.mask & OperandLod) {
    Operand *Lod = Take();
    if (!Result.level) {
      Result.level = Lod;
      Result.flags |= ExplicitLod;
    }
  }
  if (Result.mask & OperandGrad) {
    Result.dPdx = Take();
    Result.dPdy = Take();
    Result.flags |= HasGradients;
  }
  if (Result.mask & (OperandConstOffset | OperandOffset)) {
    Result.offset = Take();
    Result.flags |= HasOffset;
  }
  if (Result.mask & OperandConstOffsets) {
    const SPVTypeRecord &Type = getTypeOf(operands[0]);
    assert(Type.kind == SPVTypeKind::Array && Type.data2 == 4 &&
           getShape(Type.data1) == std::pair(2u, 1u) && "each of four texels has two offsets");
    Result.offset = getIdOperand(operands[0]);
    operands = operands.drop_front();
    Result.flags |= HasOffset | HasFourOffsets;
  }
  if (Result.mask & OperandSample) {
    Result.level = Take();
    Result.flags |= HasSample;
  }
  return Result;
}

//===----------------------------------------------------------------------===//
// Sampling and queries
//===----------------------------------------------------------------------===//

/// A texture of which the module doesn't say whether it is compared: now it is.
static void makeShadowType(SymbolType &Type) {
  static constexpr std::pair<uint16_t, uint16_t> Pairs[] = {{58, 76}, {59, 60}, {65, 77},  {67, 78},
                                                            {79, 80}, {89, 90}, {100, 103}};
  for (auto [Plain, Shadow] : Pairs)
    if (Type.dimension == Plain) {
      Type.dimension = Shadow;
      return;
    }
}

bool SPVCodegen::emitImageSample(SPVWords operands, uint32_t opcode, uint32_t flags) {
  const SPVResult R = readResultHeader(operands);
  const uint32_t ImageId = operands[0];
  operands = operands.drop_front();
  const ImageInfo Info = getImageInfo(ImageId);
  Operand *Image = getIdOperand(ImageId);
  Symbol *Sym = Image->getSymbol();
  assert(Sym && "sid symbol is expected");
  if (Info.dim == DimBuffer)
    flags |= IsBuffer;
  if (Image->is16Bit() || R.isRelaxed())
    flags |= Result16Bit;
  if (R.flags & TypeFlag::Integer)
    flags |= ResultSigned;
  else if (R.flags & TypeFlag::Unsigned)
    flags |= ResultUnsigned;

  const bool IsSampler =
      getTypeOf(ImageId).kind == SPVTypeKind::SampledImage || Sym->type.isCombinedSampler();
  if (flags & (QueriesSize | QueriesLevels | QueriesSamples)) {
    const bool AsksSize = flags & QueriesSize;
    Operand *Level = operands.empty() ? nullptr : getPlaceOperand(operands[0]);
    Operand *Result = !IsSampler ? generateImageSizeQuery(mCGHelper, Image, !AsksSize, flags)
                      : AsksSize ? generateTextureSizeQuery(mCGHelper, Image, Level, flags)
                                 : generateTextureQueryLevelsOrSamples(mCGHelper, Image, flags);
    const SPVTypeRecord &Scalar = getScalarType(*R.type);
    return setValue(R.id, Scalar.data1 == 64 ? widenToType(Result, Scalar) : Result);
  }

  Operand *Coordinate = getPlaceOperand(operands[0]);
  SmallVector<uint32_t, 3> TypeIds{R.typeId, getTypeIdOf(operands[0])};
  assert((!(flags & Projects) ||
          (getTypeOf(operands[0]).kind == SPVTypeKind::Vector && !Coordinate->isInteger())) &&
         "a place that is projected has a divisor");
  operands = operands.drop_front();
  if (flags & QueriesLod)
    return setValue(R.id,
                    generateTextureQueryLod(mCGHelper, Image, Coordinate, flags | SamplesTexture));

  Operand *Reference = nullptr;
  if (flags & (Compares | Gathers)) {
    assert(getTypeOf(operands[0]).kind ==
               (flags & Compares ? SPVTypeKind::Float : SPVTypeKind::Int) &&
           "a texture is compared with a float, and its components have numbers");
    Reference = getIdOperand(operands[0]);
    TypeIds.push_back(getTypeIdOf(operands[0]));
    operands = operands.drop_front();
  }
  const ImageOperands Extra = readImageOperands(operands);
  if (Extra.mask & OperandMinLod)
    return reportLimit("the GPU has no lowest level for a sample (MinLod)");
  if (Extra.mask & OperandSignExtend)
    flags = (flags & ~ResultUnsigned) | ResultSigned;
  flags |= Extra.flags | SamplesTexture;
  applyFloatControls(R.id, TypeIds);
  constexpr uint32_t UnknownDepth = 2;
  if (flags & Compares && Info.depth == UnknownDepth)
    makeShadowType(Sym->type);

  // Five coordinates and two gradients are more than the instruction has places for.
  if (Sym->type.dimension == ST_SAMPLER_CUBE_ARRAY_SHADOW && flags & Compares &&
      flags & HasGradients)
    return reportLimit("the GPU has no comparisons in arrays of cubes with gradients");

  const bool KeepLayer = mCGHelper.getCompileData().DisableArrayRounding;
  if (flags & Gathers) {
    Sym->flags |= SymbolFlag::isSamplerForGather;
    return setValue(R.id, generateTextureGather(mCGHelper, Image, Coordinate, Reference,
                                                Extra.offset, flags, KeepLayer));
  }
  SampleOperands Sample{Image,      Coordinate, Extra.level, Extra.offset,
                        Extra.dPdx, Extra.dPdy, Reference,   flags};
  Sample.IsShadowCubeArray = Sym->type.dimension == ST_SAMPLER_CUBE_ARRAY_SHADOW;
  Sample.KeepLayer = KeepLayer;
  return setValue(R.id, generateTextureSample(mCGHelper, Sample));
}

//===----------------------------------------------------------------------===//
// Storage images
//===----------------------------------------------------------------------===//

/// The builder's operator for loads. Stores follow at the same distance.
static unsigned getImageLoadOperator(const ImageInfo &Info) {
  switch (Info.dim) {
  case Dim1D:
    return Info.arrayed ? EOpImageLoad1DArray : EOpImageLoad1D;
  case DimBuffer:
    return EOpImageLoadBuffer;
  case Dim2D:
    if (Info.multisampled)
      return Info.arrayed ? EOpImageLoad2DMSArray : EOpImageLoad2DMS;
    return Info.arrayed ? EOpImageLoad2DArray : EOpImageLoad2D;
  case DimRect:
    return EOpImageLoad2DRect;
  case Dim3D:
    return EOpImageLoad3D;
  case DimCube:
    return Info.arrayed ? EOpImageLoadCubeArray : EOpImageLoadCube;
  default:
    assert(0 && "unsupported image type!");
    return 0;
  }
}

bool SPVCodegen::emitImageReadWrite(SPVWords operands, uint32_t opcode) {
  const bool IsRead = opcode == OpImageRead;
  SPVResult R{};
  if (IsRead)
    R = readResultHeader(operands);
  const uint32_t ImageId = operands[0];
  Operand *Image = getIdOperand(ImageId), *Coordinate = getPlaceOperand(operands[1]);
  Operand *Texel = IsRead ? nullptr : getIdOperand(operands[2]);
  const SPVTypeRecord &TexelType = getScalarType(getType(getTypeOf(ImageId).data1));
  assert((IsRead || (getShape(getTypeIdOf(operands[2])).second == 1 &&
                     getScalarType(getTypeOf(operands[2])).kind == TexelType.kind)) &&
         "an image has texels of another kind");
  const ImageInfo Info = getImageInfo(ImageId);
  const ImageOperands Extra = readImageOperands(operands.drop_front(IsRead ? 2 : 3));
  assert(!(Extra.mask & (OperandBias | OperandLod | OperandGrad | OperandConstOffsets)) &&
         "Invalid image operand for OpImageRead/Write!");
  if (IsRead)
    applyFloatControls(R.id, {R.typeId, getTypeIdOf(operands[1])});
  if (Info.dim == DimSubpassData) {
    assert(IsRead && "a shader can't write to an input attachment");
    return emitSubpassRead(R, Image, ImageId, Extra);
  }

  if (Symbol *Sym = Image->getSymbol())
    Sym->formatCode = mapImageFormat(Info.format);
  if (Extra.offset) {
    LLVMOperand Sum = mCGHelper.getOperandValue(Coordinate);
    const LLVMOperand Offset = mCGHelper.getOperandValue(
        convertOperandWidth(mCGHelper, Extra.offset, Coordinate->getWidth()));
    for (int I = 0; I != std::min(Sum.mSize, Offset.mSize); ++I)
      Sum.mValues[I] =
          mCGHelper.createBinaryOp(Instruction::Add, Sum.mValues[I], Offset.mValues[I]);
    Sum.mMap = nullptr;
    Coordinate = mCGHelper.createOperandWithWidth(Sum, Coordinate->getWidth(), true, false);
  }
  if (Texel) { // four components, the last one repeated
    LLVMOperand Values = mCGHelper.getOperandValue(Texel);
    const int Last = Values.mSize - 1;
    for (int I = Last + 1; I < 4; ++I)
      Values.set(I, Values.mValues[Last]);
    if (Last < 3)
      Values.mMap = nullptr;
    Texel = mCGHelper.createOperand(Values, Texel->getTypeFlags());
  }

  const unsigned Code =
      getImageLoadOperator(Info) + (IsRead ? 0 : EOpImageStore1D - EOpImageLoad1D);
  const bool Is64Bit = TexelType.data1 == 64;
  Operand *Result = generateImageLoadStore(
      mCGHelper, {Code, Image, Coordinate, Extra.level, Texel, Image->is16Bit(), Is64Bit,
                  bool(Extra.mask & OperandSignExtend),
                  bool(Extra.mask & (OperandMakeTexelVisible | OperandVolatileTexel))});
  return !IsRead || setValue(R.id, Result);
}

//===----------------------------------------------------------------------===//
// Input attachments
//===----------------------------------------------------------------------===//

bool SPVCodegen::emitSubpassRead(const SPVResult &R, Operand *Image, uint32_t imageId,
                                 const ImageOperands &Extra) {
  const CompileData &Data = mCGHelper.getCompileData();
  const bool IsMultisampled = getImageInfo(imageId).multisampled;
  uint32_t Flags = IsMultisampled ? uint32_t(HasSample) : 0;
  if (R.isRelaxed() || Image->is16Bit())
    Flags |= Result16Bit;
  if (R.flags & TypeFlag::Integer)
    Flags |= ResultSigned;
  else if (R.flags & TypeFlag::Unsigned)
    Flags |= ResultUnsigned;

  // An attachment that the GPU still holds is read from there.
  const Symbol *Sym = Image->getSymbol();
  const uint32_t Index = Sym ? Sym->inputAttachmentIndex : ~0u;
  bool Fetches = false;
  uint32_t Format = 0;
  if (Index < mInputAttachmentFormats.size()) {
    const InputAttachment &Attachment = mInputAttachmentFormats[Index];
    Format = Attachment.format;
    Fetches = Attachment.option <= 1 && isFormatSupported(mCGHelper, Format) &&
              getTargetFeatureFlag(IsMultisampled ? ChipFlag::ZF_SUPPORTS_WRITEABLE_MSAA_TEXTURES
                                                  : ChipFlag::ZF_SUPPORTS_FRAMEBUFFER_FETCH);
    if (Attachment.option == 0 && !getTargetFeatureFlag(ChipFlag::ZF_FETCHES_COLOR_ATTACHMENTS))
      Fetches &= Data.FetchFrameBufferViaSP && !Data.EnableSampleShading;
  }

  Operand *Sample = Extra.level;
  if (!Sample && !Fetches) {
    if (mSampleShading || Data.EnableSampleShading) {
      Symbol *SampleId = declareSampleID(mCGHelper, mSymbolManager, true);
      if (!SampleId)
        return false;
      Sample = SampleId->operand;
    } else if (IsMultisampled) {
      Sample = getFirstCoveredSample(mCGHelper, mSymbolManager);
    } else {
      Sample = mCGHelper.createOperand(LLVMOperand(mCGHelper.mConstI32Zero), TypeFlag::Integer);
    }
  }

  // The variable of the shader may be turned with the screen. The attachment isn't.
  const bool HasOwnCoordinate = mCGHelper.mFragCoordOperand != nullptr;
  Operand *Coordinate = HasOwnCoordinate ? declareFragCoordUnpatched(mCGHelper)
                        : usePackedFragCoord(mCGHelper)
                            ? getPackedFragCoordSymbol(mCGHelper, mSymbolManager)->operand
                            : getFragCoordSymbol(mCGHelper)->operand;
  assert(Coordinate && "fragcoordSym is missing.");
  return setValue(R.id,
                  generateSubpassLoad(mCGHelper, {Image, Coordinate, Extra.offset, Sample, Flags,
                                                  !HasOwnCoordinate, Fetches, Format}));
}

} // namespace zcc
