//===- MetaInfo.cpp - Records about a shader as a whole ----------------------===//
//
// Numbers that the linker, the back end and the driver read: globals with fixed words,
// and named lists. While a shader is built, its operations set single words; each front
// end writes the records when it has finalized the shader.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/MetaInfo.h"
#include "Foundation/Chips.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Request/CompileData.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

//===----------------------------------------------------------------------===//
// What a shader's layouts say
//===----------------------------------------------------------------------===//

void setTessellationMetaInfo(CodeGenHelper &Builder, const TessInfo &Info) {
  // Point is 1 and the names count up from it, so Line is 2, ClockwiseTriangle 3,
  // CounterClockwiseTriangle 4 and AnyTriangle 5. These numbers go into the records as they are;
  // reordering the names changes what is written.
  enum : uint32_t { Point = 1, Line, ClockwiseTriangle, CounterClockwiseTriangle, AnyTriangle };
  // Both stay 0 when primitiveMode is neither isolines, triangles nor quads.
  uint32_t Domain = 0, Primitive = 0;
  if (Info.primitiveMode == TessInfo::Isolines) {
    Domain = 1;
    Primitive = Line;
  } else if (Info.primitiveMode == TessInfo::Triangles || Info.primitiveMode == TessInfo::Quads) {
    Domain = Info.primitiveMode == TessInfo::Triangles ? 2 : 3;
    // An ordering other than clockwise or unordered counts as counterclockwise. Quads without an
    // ordering, for example, give domain 3 and primitive 5.
    Primitive = Info.ordering == TessInfo::Clockwise    ? ClockwiseTriangle
                : Info.ordering == TessInfo::NoOrdering ? AnyTriangle
                                                        : CounterClockwiseTriangle;
  }
  // Has to come after the choice above, because points replace lines and triangles alike, while
  // the domain stays as it was.
  if (Info.pointMode)
    Primitive = Point;
  // Indexed by the spacing: 0 gives 1, 1 gives 4 and 2 gives 3. A spacing beyond the table gives
  // 0.
  static constexpr uint32_t Partitionings[] = {1, 4, 3};
  uint32_t Partitioning =
      Info.spacing < array_lengthof(Partitionings) ? Partitionings[Info.spacing] : 0;
  // Clockwise and NoOrdering keep their own numbers; any other ordering becomes 1.
  uint32_t Orientation =
      Info.ordering == TessInfo::Clockwise || Info.ordering == TessInfo::NoOrdering ? Info.ordering
                                                                                    : 1;

  // Both tessellation stages can pass the same layout; the shader type picks which record takes
  // it. For other stages neither record changes.
  if (Builder.mShaderType == ZGLC_SHADERTYPE_TessellationEval) {
    Builder.mDSMetaInfo.inputPoints = Info.outputVertices;
    Builder.mDSMetaInfo.domain = Domain;
    Builder.mDSMetaInfo.outputPrimitive = Primitive;
    Builder.mDSMetaInfo.partitioning = Partitioning;
    Builder.mDSMetaInfo.orientation = Orientation;
  } else if (Builder.mShaderType == ZGLC_SHADERTYPE_TessellationControl) {
    // This word and tessFactorBytes are fixed numbers here; the rest of the record follows from
    // the layout.
    Builder.mHSMetaInfo.reserved0 = 64;
    Builder.mHSMetaInfo.outputPoints = Info.outputVertices;
    Builder.mHSMetaInfo.tessFactorBytes = 24;
    Builder.mHSMetaInfo.outputPrimitive = Primitive;
    Builder.mHSMetaInfo.domain = Domain;
    Builder.mHSMetaInfo.partitioning = Partitioning;
    Builder.mHSMetaInfo.orientation = Orientation;
  }
}

void setGeometryInfo(CodeGenHelper &Builder, const GSInfo &Info) {
  // The two tables share one index and must keep the same length and order. Input primitive 3 has
  // 4 vertices and is recorded as 4; input primitive 5 has 6 vertices and is recorded as 5.
  static constexpr uint32_t Vertices[] = {0, 1, 2, 4, 3, 6}, Inputs[] = {0, 1, 2, 4, 3, 5};
  // Just three entries carry a number: 1 becomes 1, 6 becomes 2 and 7 becomes 3. The gaps between
  // them read as 0.
  static constexpr uint32_t Outputs[] = {0, 1, 0, 0, 0, 0, 2, 3};
  // A number outside the table falls back to entry 0, which is 0 in all three tables, so the
  // lookups below stay in range.
  uint32_t In = Info.inputPrimitive < array_lengthof(Inputs) ? Info.inputPrimitive : 0;
  uint32_t Out = Info.outputPrimitive < array_lengthof(Outputs) ? Info.outputPrimitive : 0;
  Builder.mGSMetaInfo.instances = Info.invocations;
  Builder.mGSMetaInfo.inputVertices = Vertices[In];
  Builder.mGSMetaInfo.inputPrimitive = Inputs[In];
  Builder.mGSMetaInfo.outputPrimitive = Outputs[Out];
  Builder.mGSMetaInfo.maxOutputVertices = Info.maxVertices;
}

void setFragmentExecutionModes(CodeGenHelper &Builder, const FSInfo &Info) {
  // The flags are added with an or, so those that operations have set already survive.
  // emitPSMetaInfo may add two more before the record is written.
  Builder.mPSMetaInfo.flags |= (Info.earlyFragmentTests ? PixelTestsDepthEarly : 0) |
                               (Info.postDepthCoverage ? PixelHasPostDepthCoverage : 0) |
                               (Info.reserved ? PixelReadsDepthAttachment : 0);
}

void setComputeShaderInfo(CodeGenHelper &Builder, const ComputeInfo &Info) {
  // mCSData must exist by now, as it is used here without a test. The cast of an id keeps its
  // bits, so -1 would be stored as 0xFFFFFFFF.
  for (unsigned D = 0; D < 3; ++D) {
    Builder.mCSData->workGroupSize[D] = Info.localSize[D];
    Builder.mCSData->workGroupSizeIds[D] = uint32_t(Info.localSizeId[D]);
  }
  // Without shared memory there is no list at all, rather than a list that says 0.
  if (Info.sharedMemorySize)
    addCountNode(Builder, ModuleName::LocalScratchMemUsed, Info.sharedMemorySize);
}

//===----------------------------------------------------------------------===//
// The records
//===----------------------------------------------------------------------===//

static void emitRecord(CodeGenHelper &Builder, StringRef Name, ArrayRef<uint32_t> Words) {
  // The words become an array of 32-bit integers whose length is the number of words, so a
  // record's layout is exactly what getMetaWords returns.
  Constant *Record = ConstantDataArray::get(Builder.getContext(), Words);
  // The constructor inserts the global into the module, which then owns it. External linkage keeps
  // it alive although no code in the module uses it. LLVM renames a second global of the same
  // name, so each record should be emitted once for a module; a reader would not find the second
  // under its name.
  auto *GV = new GlobalVariable(*Builder.getModule(), Record->getType(), true,
                                GlobalValue::ExternalLinkage, Record, Name);
  GV->setAlignment(Align(16));
}

void emitShaderMetaInfo(CodeGenHelper &Builder, uint32_t OutputSlotCount, uint32_t NumViews) {
  Builder.mDXMetaInfo.sourceChecksum = Builder.getStageOptions().ShaderCRC;
  // The test relies on the order of the shader types: those numbered up to TessellationEval get
  // all ones, the later ones a size computed here.
  if (Builder.mShaderType <= ZGLC_SHADERTYPE_TessellationEval) {
    Builder.mDXMetaInfo.outputBytes = ~0u; // the linker decides
  } else {
    // A slot takes 16 bytes, so 3 slots give 48.
    Builder.mDXMetaInfo.outputBytes = OutputSlotCount * 16;
    if (NumViews >= 2 && Builder.mShaderType == ZGLC_SHADERTYPE_Mesh)
      Builder.mSystemValueFlags |= StageFlag::HasStereoRendering;
  }
  Builder.mDXMetaInfo.numViews = NumViews;
  // Both conditions count: the option alone sets no flag when GLAPIType is anything but 1.
  if (Builder.getCompileData().EnableSampleShading && Builder.getCompileData().GLAPIType == 1)
    Builder.mSystemValueFlags |= StageFlag::RunsPerSample;
  emitRecord(Builder, ModuleName::DXMetaInfo, getMetaWords(Builder.mDXMetaInfo));

  Module &M = *Builder.getModule();
  if (Builder.getStageOptions().EnableBGPR)
    M.getOrInsertNamedMetadata(ModuleName::EnableBgpr);
  // Shaders without compute data are left out by the null test. A pack factor of 1 in all places
  // is the default and leaves no list; one differing factor writes them all.
  if (Builder.mCSData &&
      any_of(Builder.mCSData->packFactor, [](uint32_t Factor) { return Factor != 1; }))
    addCountNode(Builder, ModuleName::SmallWorkgroupuPackfactor, Builder.mCSData->packFactor);
  // For a GLAPIType other than 1 the list is always made. For 1 it takes a Vulkan shader without
  // the mark of markHalfPrecisionSymbols, so that mark has to be set before this function runs.
  if (Builder.getCompileData().GLAPIType != 1 ||
      (Builder.isVulkanShader() && !M.getNamedMetadata(ModuleName::HasHalfpSymbols)))
    M.getOrInsertNamedMetadata(ModuleName::AllowFpConvFolding);
}

void emitGSMetaInfo(CodeGenHelper &Builder) {
  // Copied at the last moment, since any operation of the shader may still have written a viewport
  // index or a layer until now. Emitting the record earlier would miss such writes.
  Builder.mGSMetaInfo.writesViewport = Builder.mViewportIndexWritten;
  Builder.mGSMetaInfo.writesLayer = Builder.mLayerWritten;
  emitRecord(Builder, ModuleName::GSMetaInfo, getMetaWords(Builder.mGSMetaInfo));
}
void emitHSMetaInfo(CodeGenHelper &Builder) {
  // The words come from setTessellationMetaInfo, which must have run for this stage before; later
  // changes to mHSMetaInfo don't reach the global.
  emitRecord(Builder, ModuleName::HSMetaInfo, getMetaWords(Builder.mHSMetaInfo));
}

void emitDSMetaInfo(CodeGenHelper &Builder) {
  emitRecord(Builder, ModuleName::DSMetaInfo, getMetaWords(Builder.mDSMetaInfo));
  // The size that was read of the tessellation factors isn't taken from the record's words but
  // goes into a list of its own.
  addCountNode(Builder, ModuleName::GlslTesReadTessfactorSize, Builder.mTessFactorReadSize);
}

void emitPSMetaInfo(CodeGenHelper &Builder) {
  // Here a named list serves as a mark: that it exists is enough, and its operands aren't looked
  // at. Whoever creates it must do so before this record is written, because the flags are fixed
  // in the global below.
  if (Builder.getModule()->getNamedMetadata(ModuleName::HasDualSrcBlending))
    Builder.mPSMetaInfo.flags |= PixelBlendsTwoSources;
  if (Builder.getModule()->getNamedMetadata(ModuleName::ForceFragmentFrequency))
    Builder.mPSMetaInfo.flags |= PixelRunsPerFragment;
  emitRecord(Builder, ModuleName::PSMetaInfo, getMetaWords(Builder.mPSMetaInfo));
}

/// The driver makes room for so many bytes for each work group of the task shader.
static uint32_t getPayloadSize(const DataLayout &DL, ArrayRef<GlobalVariable *> Payloads) {
  // The largest payload counts, not the sum: payloads of 16 and 48 bytes give 48, and a shader
  // without payloads gives 0. The allocation size includes the padding at the end of a type.
  uint64_t Size = 0;
  for (const GlobalVariable *Payload : Payloads)
    Size = std::max<uint64_t>(Size, DL.getTypeAllocSize(Payload->getValueType()));
  return Size;
}

void emitASMetaInfo(CodeGenHelper &Builder) {
  // With Override, this value wins over that of another module when the two are linked.
  Builder.getModule()->addModuleFlag(Module::Override, ModuleName::AmplificatilonShader, 1);
  Builder.mASMetaInfo.payloadBytes =
      getPayloadSize(Builder.getModule()->getDataLayout(), Builder.mMeshPayloads);
  // Task and mesh shaders keep their records as named words, not as globals like the other stages.
  // The payload size has to be set first, since the words are taken here.
  addNamedWords(*Builder.getModule(), ModuleName::AsMetadata, getMetaWords(Builder.mASMetaInfo));
}

void emitMSMetaInfo(CodeGenHelper &Builder) {
  Builder.getModule()->addModuleFlag(Module::Override, ModuleName::MeshShader, 1);
  // Uses the same rule as the task shader, so that equal payload declarations give equal sizes on
  // both sides.
  Builder.mMSMetaInfo.payloadBytes =
      getPayloadSize(Builder.getModule()->getDataLayout(), Builder.mMeshPayloads);
  addNamedWords(*Builder.getModule(), ModuleName::MsMetadata, getMetaWords(Builder.mMSMetaInfo));
  // The flag is added just when the option is on; its absence stands for off.
  if (Builder.getCompileData().EnableDeviceIndexAsViewIndex)
    Builder.getModule()->addModuleFlag(Module::Override, ModuleName::HasDeviceIndexAsViewIndex, 1);
}

void emitMSPrimAttrEnabled(CodeGenHelper &Builder) {
  addNamedWords(*Builder.getModule(), ModuleName::MsPrimAttrEnabled,
                getMetaWords(Builder.mMSPrimAttrEnabled));
}

//===----------------------------------------------------------------------===//
// Lists
//===----------------------------------------------------------------------===//

void emitLinkErrors(CodeGenHelper &Builder, ArrayRef<uint32_t> Codes) {
  // An empty list leaves no node, so the presence of the list already tells that there is an error
  // code.
  if (!Codes.empty())
    addCountNode(Builder, ModuleName::GlslLinkError, Codes);
}

void emitAddressSpaceSets(CodeGenHelper &Builder, ArrayRef<uint32_t> Alias,
                          ArrayRef<uint32_t> CoherentVolatile, ArrayRef<uint32_t> Coherent,
                          bool HasAddresses) {
  // Drops empty sets, so HasAddresses can't produce an alias set without any spaces in it.
  auto Emit = [&](StringRef List, ArrayRef<uint32_t> Spaces) {
    if (!Spaces.empty())
      addCountNode(Builder, List, Spaces);
  };
  if (Alias.size() >= 2 || HasAddresses) // nothing aliases itself
    Emit(ModuleName::GlslAddrspaceAliasSet, Alias);
  Emit(ModuleName::GlslAddrspaceCoherentVolatileSet, CoherentVolatile);
  Emit(ModuleName::GlslAddrspaceCoherentSet, Coherent);
}

void emitImageAliasSet(CodeGenHelper &Builder, ArrayRef<Value *> Images) {
  if (Images.empty())
    return;
  // All images of one call go into a single node, which makes them one set. Another call appends
  // another node to the same list and so keeps its images apart.
  SmallVector<Metadata *, 8> Operands;
  for (Value *Image : Images)
    Operands.push_back(ValueAsMetadata::get(Image));
  Builder.getModule()
      ->getOrInsertNamedMetadata(ModuleName::GlslImageAliasSet)
      ->addOperand(MDNode::get(Builder.getContext(), Operands));
}

void emitDisableTiledWorkItemRasterization(CodeGenHelper &Builder) {
  // A chip without tiled rasterization gets no mark, as there is nothing to switch off.
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_TILED_RASTERIZATION))
    Builder.getModule()->getOrInsertNamedMetadata(ModuleName::DisableTiledWiRasterization);
}

void emitPromotionCandidates(CodeGenHelper &Builder) {
  // An entry may be present and false; such a global stays out. Each candidate gets a node of its
  // own, in contrast to the image sets above.
  for (auto [GV, IsCandidate] : Builder.mVec2x32Candidates)
    if (IsCandidate)
      Builder.getModule()
          ->getOrInsertNamedMetadata(ModuleName::R32G32PromoCandidate)
          ->addOperand(MDNode::get(Builder.getContext(), ValueAsMetadata::get(GV)));
}

void addOutputTopologyVertexCount(CodeGenHelper &Builder, int32_t Count) {
  addCountNode(Builder, ModuleName::OutputTopologyVertexCount, uint32_t(Count));
}
void setTileShadingRateX(CodeGenHelper &Builder, uint32_t Rate) {
  addCountNode(Builder, ModuleName::TileshadingShadingrateX, Rate);
}
void setTileShadingRateY(CodeGenHelper &Builder, uint32_t Rate) {
  addCountNode(Builder, ModuleName::TileshadingShadingrateY, Rate);
}
void setTileShadingRateZ(CodeGenHelper &Builder, uint32_t Rate) {
  addCountNode(Builder, ModuleName::TileshadingShadingrateZ, Rate);
}

void markHalfPrecisionSymbols(CodeGenHelper &Builder) {
  // Creates an empty list as a mark; calling it again changes nothing. emitShaderMetaInfo looks
  // for it and must therefore come later.
  Builder.getModule()->getOrInsertNamedMetadata(ModuleName::HasHalfpSymbols);
}

//===----------------------------------------------------------------------===//
// The size of a subgroup
//===----------------------------------------------------------------------===//

void initSubgroupSizeMetadata(CodeGenHelper &Builder) {
  const GpuCapabilities &Chip = getTargetFeatures();
  int32_t Mode = Builder.getCompileData().SubgroupSizeMode;
  // Modes 1 to 4 stand for 16, 32, 64 and 128: mode 2 gives a logarithm of 5 and a size of 32.
  // Larger modes count as 4. Mode 0 is clamped to 1 here, but the chip's values replace that
  // result below.
  uint32_t Log2 = std::clamp(Mode, 1, 4) + 3;
  uint32_t Size = 1u << Log2;
  // Size and logarithm are replaced together so that they keep matching. A chip with a fixed size
  // overrules the requested mode.
  if (!Mode || Chip.getFlag(ChipFlag::ZF_HAS_FIXED_SUBGROUP_SIZE)) {
    Size = Chip.getUnsignedValue(ChipValue::ZV_SUBGROUP_SIZE);
    Log2 = Chip.getUnsignedValue(ChipValue::ZV_SUBGROUP_SIZE_LOG2);
  }
  // Depends on the mode alone: a chip with a fixed size doesn't get this mark when a mode was
  // requested.
  if (!Mode)
    Builder.getModule()->getOrInsertNamedMetadata(ModuleName::SubgroupsizeIsCompilerchoice);
  // Both lists are written in one go, so that readSubgroupSizeMetadata finds either of them after
  // one initialization.
  setNamedInt(*Builder.getModule(), ModuleName::Subgroupsize, Size);
  setNamedInt(*Builder.getModule(), ModuleName::SubgroupsizeLog2, Log2);
}

static uint32_t readSubgroupSizeMetadata(CodeGenHelper &Builder, StringRef Name) {
  // The first question fills in the lists, so callers needn't initialize them. Lists that are
  // there already are kept.
  if (!Builder.getModule()->getNamedMetadata(Name))
    initSubgroupSizeMetadata(Builder);
  const NamedMDNode *List = Builder.getModule()->getNamedMetadata(Name);
  if (!List || !List->getNumOperands())
    return 0;
  // The first operand of the first node must be an integer constant; extract asserts on anything
  // else.
  return mdconst::extract<ConstantInt>(List->getOperand(0)->getOperand(0))->getZExtValue();
}

uint32_t getSubgroupSize(CodeGenHelper &Builder) {
  return readSubgroupSizeMetadata(Builder, ModuleName::Subgroupsize);
}

} // namespace zcc
