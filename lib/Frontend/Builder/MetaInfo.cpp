//===- MetaInfo.cpp - Records about a shader as a whole ----------------------===//
//
// Numbers that the linker, the back end and the driver read: globals with fixed words,
// and named lists. While a shader is built, its operations set single words; each front
// end writes the records when it has finalized the shader.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Frontend/Builder/CodeGenHelper.h"
#include "Request/CompileData.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

//===----------------------------------------------------------------------===//
// What a shader's layouts say
//===----------------------------------------------------------------------===//

void CodeGenHelper::setTessellationMetaInfo(const TessInfo &Info) {
  enum : uint32_t { Point = 1, Line, ClockwiseTriangle, CounterClockwiseTriangle, AnyTriangle };
  uint32_t Domain = 0, Primitive = 0;
  if (Info.primitiveMode == TessInfo::Isolines) {
    Domain = 1;
    Primitive = Line;
  } else if (Info.primitiveMode == TessInfo::Triangles || Info.primitiveMode == TessInfo::Quads) {
    Domain = Info.primitiveMode == TessInfo::Triangles ? 2 : 3;
    Primitive = Info.ordering == TessInfo::Clockwise    ? ClockwiseTriangle
                : Info.ordering == TessInfo::NoOrdering ? AnyTriangle
                                                        : CounterClockwiseTriangle;
  }
  if (Info.pointMode)
    Primitive = Point;
  static constexpr uint32_t Partitionings[] = {1, 4, 3};
  uint32_t Partitioning =
      Info.spacing < array_lengthof(Partitionings) ? Partitionings[Info.spacing] : 0;
  uint32_t Orientation =
      Info.ordering == TessInfo::Clockwise || Info.ordering == TessInfo::NoOrdering ? Info.ordering
                                                                                    : 1;

  if (mShaderType == ZGLC_SHADERTYPE_TessellationEval) {
    mDSMetaInfo.domain = Domain;
    mDSMetaInfo.outputPrimitive = Primitive;
    mDSMetaInfo.partitioning = Partitioning;
    mDSMetaInfo.orientation = Orientation;
  } else if (mShaderType == ZGLC_SHADERTYPE_TessellationControl) {
    mHSMetaInfo.reserved0 = 64;
    mHSMetaInfo.outputPoints = Info.outputVertices;
    mHSMetaInfo.tessFactorBytes = 24;
    mHSMetaInfo.outputPrimitive = Primitive;
    mHSMetaInfo.domain = Domain;
    mHSMetaInfo.partitioning = Partitioning;
    mHSMetaInfo.orientation = Orientation;
  }
}

void CodeGenHelper::setGeometryInfo(const GSInfo &Info) {
  static constexpr uint32_t Vertices[] = {0, 1, 2, 4, 3, 6}, Inputs[] = {0, 1, 2, 4, 3, 5};
  static constexpr uint32_t Outputs[] = {0, 1, 0, 0, 0, 0, 2, 3};
  uint32_t In = Info.inputPrimitive < array_lengthof(Inputs) ? Info.inputPrimitive : 0;
  uint32_t Out = Info.outputPrimitive < array_lengthof(Outputs) ? Info.outputPrimitive : 0;
  mGSMetaInfo.instances = Info.invocations;
  mGSMetaInfo.inputVertices = Vertices[In];
  mGSMetaInfo.inputPrimitive = Inputs[In];
  mGSMetaInfo.outputPrimitive = Outputs[Out];
  mGSMetaInfo.maxOutputVertices = Info.maxVertices;
}

void CodeGenHelper::setFragmentExecutionModes(const FSInfo &Info) {
  mPSMetaInfo.flags |= (Info.earlyFragmentTests ? PixelTestsDepthEarly : 0) |
                       (Info.postDepthCoverage ? PixelHasPostDepthCoverage : 0) |
                       (Info.reserved ? PixelReadsDepthAttachment : 0);
}

void CodeGenHelper::setComputeShaderInfo(const ComputeInfo &Info) {
  for (unsigned D = 0; D < 3; ++D) {
    mCSData->workGroupSize[D] = Info.localSize[D];
    mCSData->workGroupSizeIds[D] = uint32_t(Info.localSizeId[D]);
  }
  if (Info.sharedMemorySize)
    addCountNode(ModuleName::LocalScratchMemUsed, Info.sharedMemorySize);
}

//===----------------------------------------------------------------------===//
// The records
//===----------------------------------------------------------------------===//

void CodeGenHelper::emitRecord(StringRef Name, ArrayRef<uint32_t> Words) {
  Constant *Record = ConstantDataArray::get(getContext(), Words);
  auto *GV = new GlobalVariable(*getModule(), Record->getType(), true, GlobalValue::ExternalLinkage,
                                Record, Name);
  GV->setAlignment(Align(16));
}

void CodeGenHelper::addVectorNode(StringRef List, ArrayRef<uint32_t> Words) {
  Constant *Vector = ConstantDataVector::get(getContext(), Words);
  getModule()->getOrInsertNamedMetadata(List)->addOperand(
      MDNode::get(getContext(), ConstantAsMetadata::get(Vector)));
}

void CodeGenHelper::emitShaderMetaInfo(uint32_t OutputSlotCount, uint32_t NumViews) {
  mDXMetaInfo.sourceChecksum = getStageOptions().ShaderCRC;
  if (mShaderType <= ZGLC_SHADERTYPE_TessellationEval) {
    mDXMetaInfo.outputBytes = ~0u; // the linker decides
  } else {
    mDXMetaInfo.outputBytes = OutputSlotCount * 16;
    if (NumViews >= 2 && mShaderType == ZGLC_SHADERTYPE_Mesh)
      mSystemValueFlags |= StageFlag::HasStereoRendering;
  }
  mDXMetaInfo.numViews = NumViews;
  if (Data.EnableSampleShading && Data.GLAPIType == 1)
    mSystemValueFlags |= StageFlag::RunsPerSample;
  emitRecord(ModuleName::DXMetaInfo, getMetaWords(mDXMetaInfo));

  Module &M = *getModule();
  if (getStageOptions().EnableBGPR)
    M.getOrInsertNamedMetadata(ModuleName::EnableBgpr);
  if (mCSData && any_of(mCSData->packFactor, [](uint32_t Factor) { return Factor != 1; }))
    addCountNode(ModuleName::SmallWorkgroupuPackfactor, mCSData->packFactor);
  if (Data.GLAPIType != 1 || (IsVulkan && !M.getNamedMetadata(ModuleName::HasHalfpSymbols)))
    M.getOrInsertNamedMetadata(ModuleName::AllowFpConvFolding);
}

void CodeGenHelper::emitGSMetaInfo() {
  mGSMetaInfo.writesViewport = mViewportIndexWritten;
  mGSMetaInfo.writesLayer = mLayerWritten;
  emitRecord(ModuleName::GSMetaInfo, getMetaWords(mGSMetaInfo));
}
void CodeGenHelper::emitHSMetaInfo() {
  emitRecord(ModuleName::HSMetaInfo, getMetaWords(mHSMetaInfo));
}

void CodeGenHelper::emitDSMetaInfo() {
  emitRecord(ModuleName::DSMetaInfo, getMetaWords(mDSMetaInfo));
  addCountNode("zgpu.glsl.tes.read.tessfactor.size", mTessFactorReadSize);
}

void CodeGenHelper::emitPSMetaInfo() {
  if (getModule()->getNamedMetadata(ModuleName::HasDualSrcBlending))
    mPSMetaInfo.flags |= PixelBlendsTwoSources;
  if (getModule()->getNamedMetadata(ModuleName::ForceFragmentFrequency))
    mPSMetaInfo.flags |= PixelRunsPerFragment;
  emitRecord(ModuleName::PSMetaInfo, getMetaWords(mPSMetaInfo));
}

/// The driver makes room for so many bytes for each work group of the task shader.
static uint32_t getPayloadSize(const DataLayout &DL, ArrayRef<GlobalVariable *> Payloads) {
  uint64_t Size = 0;
  for (const GlobalVariable *Payload : Payloads)
    Size = std::max<uint64_t>(Size, DL.getTypeAllocSize(Payload->getValueType()));
  return Size;
}

void CodeGenHelper::emitASMetaInfo() {
  getModule()->addModuleFlag(Module::Override, ModuleName::AmplificatilonShader, 1);
  mASMetaInfo.payloadBytes = getPayloadSize(getModule()->getDataLayout(), mMeshPayloads);
  addVectorNode(ModuleName::AsMetadata, getMetaWords(mASMetaInfo));
}

void CodeGenHelper::emitMSMetaInfo() {
  getModule()->addModuleFlag(Module::Override, ModuleName::MeshShader, 1);
  mMSMetaInfo.payloadBytes = getPayloadSize(getModule()->getDataLayout(), mMeshPayloads);
  addVectorNode(ModuleName::MsMetadata, getMetaWords(mMSMetaInfo));
  if (Data.EnableDeviceIndexAsViewIndex)
    getModule()->addModuleFlag(Module::Override, ModuleName::HasDeviceIndexAsViewIndex, 1);
}

void CodeGenHelper::emitMSPrimAttrEnabled() {
  addVectorNode(ModuleName::MsPrimAttrEnabled, getMetaWords(mMSPrimAttrEnabled));
}

//===----------------------------------------------------------------------===//
// Lists
//===----------------------------------------------------------------------===//

void CodeGenHelper::emitLinkErrors(ArrayRef<uint32_t> Codes) {
  if (!Codes.empty())
    addCountNode(ModuleName::GlslLinkError, Codes);
}

void CodeGenHelper::emitAddressSpaceSets(ArrayRef<uint32_t> Alias,
                                         ArrayRef<uint32_t> CoherentVolatile,
                                         ArrayRef<uint32_t> Coherent) {
  auto Emit = [&](StringRef List, ArrayRef<uint32_t> Spaces) {
    if (Spaces.size() >= 2)
      addCountNode(List, Spaces);
  };
  Emit(ModuleName::GlslAddrspaceAliasSet, Alias);
  Emit(ModuleName::GlslAddrspaceCoherentVolatileSet, CoherentVolatile);
  Emit(ModuleName::GlslAddrspaceCoherentSet, Coherent);
}

void CodeGenHelper::emitImageAliasSet(ArrayRef<Value *> Images) {
  if (Images.empty())
    return;
  SmallVector<Metadata *, 8> Operands;
  for (Value *Image : Images)
    Operands.push_back(ValueAsMetadata::get(Image));
  getModule()
      ->getOrInsertNamedMetadata(ModuleName::GlslImageAliasSet)
      ->addOperand(MDNode::get(getContext(), Operands));
}

void CodeGenHelper::emitDisableTiledWorkItemRasterization() {
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_TILED_RASTERIZATION))
    getModule()->getOrInsertNamedMetadata(ModuleName::DisableTiledWiRasterization);
}

void CodeGenHelper::emitPromotionCandidates() {
  for (auto [GV, IsCandidate] : mVec2x32Candidates)
    if (IsCandidate)
      getModule()
          ->getOrInsertNamedMetadata(ModuleName::R32G32PromoCandidate)
          ->addOperand(MDNode::get(getContext(), ValueAsMetadata::get(GV)));
}

void CodeGenHelper::addOutputTopologyVertexCount(int32_t Count) {
  addCountNode(ModuleName::OutputTopologyVertexCount, uint32_t(Count));
}
void CodeGenHelper::setTileShadingRateX(uint32_t Rate) {
  addCountNode(ModuleName::TileshadingShadingrateX, Rate);
}
void CodeGenHelper::setTileShadingRateY(uint32_t Rate) {
  addCountNode(ModuleName::TileshadingShadingrateY, Rate);
}
void CodeGenHelper::setTileShadingRateZ(uint32_t Rate) {
  addCountNode(ModuleName::TileshadingShadingrateZ, Rate);
}

void CodeGenHelper::markHalfPrecisionSymbols() {
  getModule()->getOrInsertNamedMetadata(ModuleName::HasHalfpSymbols);
}

//===----------------------------------------------------------------------===//
// The size of a subgroup
//===----------------------------------------------------------------------===//

void CodeGenHelper::initSubgroupSizeMetadata() {
  const GpuCapabilities &Chip = getTargetFeatures();
  int32_t Mode = Data.SubgroupSizeMode;
  uint32_t Log2 = std::clamp(Mode, 1, 4) + 3;
  uint32_t Size = 1u << Log2;
  if (!Mode || Chip.getFlag(ChipFlag::ZF_HAS_FIXED_SUBGROUP_SIZE)) {
    Size = Chip.getUnsignedValue(ChipValue::ZV_SUBGROUP_SIZE);
    Log2 = Chip.getUnsignedValue(ChipValue::ZV_SUBGROUP_SIZE_LOG2);
  }
  if (!Mode)
    getModule()->getOrInsertNamedMetadata(ModuleName::SubgroupsizeIsCompilerchoice);
  auto Set = [&](StringRef Name, uint32_t V) {
    getModule()->getOrInsertNamedMetadata(Name)->clearOperands();
    addCountNode(Name, V);
  };
  Set(ModuleName::Subgroupsize, Size);
  Set(ModuleName::SubgroupsizeLog2, Log2);
}

uint32_t CodeGenHelper::readSubgroupSizeMetadata(StringRef Name) {
  if (!getModule()->getNamedMetadata(Name))
    initSubgroupSizeMetadata();
  const NamedMDNode *List = getModule()->getNamedMetadata(Name);
  if (!List || !List->getNumOperands())
    return 0;
  return mdconst::extract<ConstantInt>(List->getOperand(0)->getOperand(0))->getZExtValue();
}

uint32_t CodeGenHelper::getSubgroupSize() {
  return readSubgroupSizeMetadata(ModuleName::Subgroupsize);
}

} // namespace zcc
