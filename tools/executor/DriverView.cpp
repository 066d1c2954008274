//===- DriverView.cpp - A compiled shader as its driver sees it -----------===//

#include "DriverView.h"
#include "Foundation/Architecture.h"
#include "Foundation/Chips.h"
#include "Metadata/Records/StructureTrees.h"
#include "ShaderObject/StageRecords.h"
#include <cstring>
#include <vector>

using namespace llvm;
using namespace zcc;

namespace zgpu::execution {

enum : uint32_t {
  Vertex = 0,
  TessControl = 1,
  TessEvaluation = 2,
  Geometry = 3,
  Fragment = 4,
  Compute = 5,
  Task = 6,
  Mesh = 7,
  NumStages = 10
};

/// Task and mesh shaders run in work-groups, too.
static bool hasWorkGroups(uint32_t Stage) { return Stage >= Compute && Stage <= Mesh; }

//===----------------------------------------------------------------------===//
// The question
//===----------------------------------------------------------------------===//

namespace {

class StageTree {
public:
  explicit StageTree(uint32_t Stage) {
#define ASK(Member) ask<decltype(StageRecords::Member)>(offsetof(StageRecords, Member))
    ASK(memory);
    ASK(registers);
    ASK(constants);
    ASK(constantRanges);
    ASK(branches);
    ASK(hardware);
    ASK(type);
    ASK(behavior);
    ASK(program);
    ASK(uniformBlocks);
    ASK(samplerSlots);
    ASK(textures);
    ASK(buffers);
    ASK(bindless);
    ASK(descriptors);
    if (hasWorkGroups(Stage)) {
      ASK(compute);
      ASK(computeInputs);
    } else {
      ASK(inputs);
      ASK(outputs);
    }
    if (Stage == Vertex)
      ASK(vertexInputs);
    if (Stage < Fragment) {
      ASK(vertexOutputs);
      ASK(distances);
      ASK(views);
      ASK(mergedInputs);
      ASK(glueCode);
      ASK(primitiveSize);
    }
    if (Stage == TessControl) {
      ASK(hull);
      ASK(hullInputs);
    }
    if (Stage == TessEvaluation)
      ASK(domainInputs);
    if (Stage == Geometry) {
      ASK(geometry);
      ASK(geometryOutputs);
    }
    if (Stage == Task || Stage == Mesh)
      ASK(meshPayload);
    if (Stage == Mesh)
      ASK(meshOutputs);
    if (Stage == MeshVertexStage) {
      ASK(vertexOutputs);
      ASK(passThrough);
      ASK(strides);
      ASK(systemOutputs);
    }
    if (Stage == Fragment) {
      ASK(pixelInputs);
      ASK(barycentrics);
      ASK(samples);
      ASK(pixelOutputs);
      ASK(pixel);
      ASK(targets);
      ASK(initialTextures);
      ASK(constantColors);
    }
#undef ASK
    for (unsigned List = 0; List != StageRecords::NumLists - 1; ++List) {
      ask<metadata::GL_SYMBOLLIST>(offsetof(StageRecords, variables) +
                                   List * sizeof(metadata::GL_SYMBOLLIST));
      Entries.back().m_Type = DescriptorStage;
      Entries.back().m_Selector = List + 1;
    }
    Entries.emplace_back();
  }

  const MetadataDescriptor *get() const { return Entries.data(); }

private:
  template <typename T> void ask(uint64_t Offset) {
    MetadataDescriptor &Entry = Entries.emplace_back();
    Entry.m_Type = DescriptorGroup;
    Entry.m_ElementSize = sizeof(T);
    Entry.m_Children = getStructureTree(T::StructureId);
    Entry.m_Offset = Offset;
  }

  std::vector<MetadataDescriptor> Entries;
};

} // namespace

const MetadataDescriptor *getStageTree(uint32_t Stage) {
  static const std::vector<StageTree> Trees = [] {
    std::vector<StageTree> All;
    for (uint32_t I = 0; I != NumStages; ++I)
      All.emplace_back(I);
    return All;
  }();
  return Trees[Stage].get();
}

const MetadataDescriptor *getCaptureTree() {
  static const std::array<MetadataDescriptor, 2> Tree = [] {
    using Captures = metadata::PAVONA_SO_DATA;
    std::array<MetadataDescriptor, 2> Tree = {};
    Tree[0].m_Type = DescriptorGroup;
    Tree[0].m_ElementSize = sizeof(Captures);
    Tree[0].m_Children = getStructureTree(Captures::StructureId);
    return Tree;
  }();
  return Tree.data();
}

uint32_t getStageSelector(uint32_t Stage) {
  static constexpr uint32_t Selectors[NumStages] = {17, 18, 19, 20, 22, 23, 48, 49, 51, 50};
  return Selectors[Stage];
}

std::string getPlaceName(uint32_t VirtualRegister) {
  return "place " + std::to_string(VirtualRegister);
}

//===----------------------------------------------------------------------===//
// The object
//===----------------------------------------------------------------------===//

namespace {

constexpr uint32_t FirstUniform = 192, NotDelivered = 252;

class ObjectMaker {
public:
  ObjectMaker(const StageRecords &Records, uint32_t Stage, bool FeedsMemory)
      : R(Records), Stage(Stage), FeedsMemory(FeedsMemory) {}

  ShaderObject make(const GpuCapabilities &Chip, bool HasWideAddresses);

private:
  StringRef getMemory(const metadata::PAVONA_DEVICE_ALLOCATION &A) const {
    return {reinterpret_cast<const char *>(A.allocationHandle), size_t(A.allocationSize)};
  }

  void addInfo(const GpuCapabilities &Chip);
  void addConstants();
  void addCompute();
  void addVertexInputs();
  void addHiddenInputs();
  void addPixelInputs();
  void addInitialTextures();
  void addOutputs();
  /// A system value in registers.
  void addVector(SectionType Section, StringRef Name, uint32_t Register, unsigned Count,
                 bool IsHalf = false, uint32_t Format = FormatFloat);
  ZGPUObjSymbol makeSymbol(const metadata::PAVONA_GENERIC_SYMBOL &From) const;

  const StageRecords &R;
  uint32_t Stage;
  bool FeedsMemory;
  ShaderObject Object;
};

} // namespace

static void setName(ZGPUObjSymbol &Symbol, StringRef Name) {
  std::memcpy(Symbol.name, Name.data(), std::min(Name.size(), sizeof(Symbol.name) - 1));
}

static void setRegisters(ZGPUObjSymbol &Symbol, uint32_t Register, unsigned Count) {
  Symbol.firstRegister = Register / 4;
  Symbol.numComponents = Count;
  for (unsigned I = 0; I != 4; ++I)
    Symbol.swizzle[I] = I < Count ? (Register + I) % 4 : 4;
}

void ObjectMaker::addVector(SectionType Section, StringRef Name, uint32_t Register, unsigned Count,
                            bool IsHalf, uint32_t Format) {
  ZGPUObjSymbol Symbol = {};
  setName(Symbol, Name);
  setRegisters(Symbol, Register, Count);
  Symbol.registerClass = IsHalf ? SymbolInHalfGPR : SymbolInGPR;
  Symbol.dataFormat = Format;
  Symbol.location = PlaceMask;
  Symbol.type = ~0u; // not the user's
  Object.appendRecord(Section, Symbol);
}

/// Place i of an input or output is a varying, an attribute or a colour.
ZGPUObjSymbol ObjectMaker::makeSymbol(const metadata::PAVONA_GENERIC_SYMBOL &From) const {
  ZGPUObjSymbol Symbol = {};
  setName(Symbol, getPlaceName(From.virtualRegisterIndex));
  Symbol.location = From.virtualRegisterIndex;
  setRegisters(Symbol, From.physicalRegisterIndex, std::min(From.numRegs, 4u));
  Symbol.registerClass = From.physicalRegisterPrecision ? SymbolInHalfGPR : SymbolInGPR;
  Symbol.dataFormat = FormatFloat;
  Symbol.aliasMask = From.constantMask.word;
  Symbol.flags = From.psInputDeco << 3;
  if (From.physicalRegisterIndex == ~0u) {
    Symbol.registerClass = SymbolIsInterpolated;
    Symbol.firstRegister = From.vpcIndex;
  }
  return Symbol;
}

/// Waves for which the registers suffice.
static uint32_t countWaves(const ZGPUShaderInfo &Info, bool IsDouble, const GpuCapabilities &Chip) {
  const uint32_t HalvesInFull = (Info.halfRegs + 1) / 2;
  const uint32_t Footprint = Info.privateRegs ? Info.fullRegs
                             : Info.flags & ShaderHasSingleRegisterPool
                                 ? std::max(Info.fullRegs, HalvesInFull)
                                 : Info.fullRegs + HalvesInFull;
  const uint32_t Most = Chip.getUnsignedValue(ChipValue::MaxWaves);
  if (!Footprint)
    return Most;
  return std::min(Most, Chip.getUnsignedValue(ChipValue::ZV_REGISTER_CAPACITY) /
                            (IsDouble ? 2 * Footprint : Footprint) *
                            Chip.getUnsignedValue(ChipValue::ProcessorCount));
}

void ObjectMaker::addInfo(const GpuCapabilities &Chip) {
  ZGPUShaderInfo Info = {};
  Info.fullRegs = (R.registers.numFullScalarRegsUsed + 3) / 4;
  Info.halfRegs = (R.registers.numHalfScalarRegsUsed + 3) / 4;
  Info.stackSize = R.registers.scratchSizeInDWORDs * 4;
  Info.privateRegs = R.registers.vGPREn;
  Info.constRegs = R.constants.numFullConstRegistersUsed;
  Info.preambleEnd = R.hardware.SHPEOffset;
  Info.flags = (R.registers.usesSingleRegisterPool ? ShaderHasSingleRegisterPool : 0) |
               (R.hardware.enableSPMLMode ? ShaderBroadcastsLocalMemory : 0);
  constexpr uint32_t DoubleWaves = 2;
  bool IsDouble = hasWorkGroups(Stage) ? R.compute.preferredWaveSize : R.pixel.preferredWaveSize;
  Info.waveSize = Chip.getUnsignedValue(ChipValue::FibersPerWave) | (IsDouble ? DoubleWaves : 1)
                                                                        << 16;
  Info.maxWaves = countWaves(Info, IsDouble, Chip);
  Object.appendRecord(SECT_SHADER_INFO, Info);
}

void ObjectMaker::addConstants() {
  StringRef Literals = getMemory(R.memory.dcb);
  for (size_t At = 0; At + 16 <= Literals.size(); At += 16) {
    std::array<uint32_t, 4> Row;
    std::memcpy(&Row, Literals.data() + At, 16);
    Object.appendRecord(SECT_DEF_CONST_BUF_TAB, Row);
  }
  for (uint64_t I = 0; I != R.constantRanges.numConstantBufferCacheEntries; ++I) {
    const auto &Range = R.constantRanges.constantBufferCacheEntries[I];
    Object.appendRecord(SECT_CONST_BUF_DESCRIPTORS,
                        ConstBufferDescriptor{Range.targetVecReg * 4,
                                              1,
                                              SymbolInConst,
                                              Range.sourceSlot,
                                              Range.sourceVec4Offset * 16,
                                              1,
                                              Range.numVec4Regs * 4,
                                              {}});
  }
  for (uint32_t I = 0; I != R.branches.numConstantExpressions; ++I) {
    const auto &Condition = R.branches.constantExpressions[I];
    Object.appendRecord(SECT_BRANCHES,
                        std::array<uint32_t, 5>{Condition.maskBit, Condition.sourceSlot,
                                                Condition.sourceByteOffset, Condition.refValue,
                                                Condition.op});
  }
}

void ObjectMaker::addCompute() {
  auto getUniform = [](bool IsNeeded, uint32_t Index) {
    return IsNeeded ? FirstUniform + Index : NotDelivered;
  };
  const auto &In = R.computeInputs;
  ComputeStageRecord Record = {};
  Record.workGroupSize[0] = R.compute.localSizeX;
  Record.workGroupSize[1] = R.compute.localSizeY;
  Record.workGroupSize[2] = R.compute.localSizeZ;
  Record.localMemoryBytes = R.compute.localMemoryUsedBytes;
  Record.flags = R.compute.reuseGPRMode ? ComputeSavesRegistersAtBarriers : 0;
  Record.groupId = getUniform(In.needsWGID, In.wgIDUGPRIndex);
  Record.localSize = getUniform(In.needsWGSize, In.wgSizeUGPRIndex);
  Record.groupOffset = getUniform(In.needsWGOffset, In.wgOffsetUGPRIndex);
  Record.localId = In.needsLocalId ? In.localIdRegID : NotDelivered;
  Record.localLinearId = In.needsLocalLinearId ? In.localLinearIdRegID : NotDelivered;
  Record.numGroups = NotDelivered;
  Object.appendRecord(SECT_COMPUTE_STAGE, Record);
}

void ObjectMaker::addVertexInputs() {
  const auto &In = R.vertexInputs;
  if (In.needsVertexID)
    addVector(SECT_INPUT_SYMBOLS, "gl_VertexID", In.vertexIDRegID, 1);
  if (In.needsInstanceID)
    addVector(SECT_INPUT_SYMBOLS, "gl_InstanceID", In.instanceIDRegID, 1);
}

/// Who an invocation is, among the primitives of its wave.
void ObjectMaker::addHiddenInputs() {
  auto add = [this](StringRef Name, bool IsNeeded, uint32_t Register) {
    if (IsNeeded)
      addVector(SECT_INPUT_SYMBOLS, Name, Register, 1);
  };
  const auto &Domain = R.domainInputs;
  add("gl_ViewID_OVR", R.views.needsViewID && ~R.views.viewIDRegID, R.views.viewIDRegID);
  add("place in wave", R.mergedInputs.needsMergedShaderInfo, R.mergedInputs.mergedShaderInfoRegID);
  add("gl_PrimitiveID", R.mergedInputs.needsPrimitiveID, R.mergedInputs.primitiveIDRegID);
  add("patch", R.hullInputs.needsRelPatchID, R.hullInputs.relpatchIDRegID);
  add("patch", Domain.needsRelPatchID, Domain.relPatchIDRegID);
  add("gl_TessCoord.x", Domain.needsDomainU, Domain.domainURegID);
  add("gl_TessCoord.y", Domain.needsDomainV, Domain.domainVRegID);
}

void ObjectMaker::addPixelInputs() {
  const auto &In = R.pixelInputs;
  auto add = [this](StringRef Name, uint32_t Register, unsigned Count, bool IsHalf = false) {
    addVector(SECT_INPUT_SYMBOLS, Name, Register, Count, IsHalf);
  };
  // A pair of registers, also when only the second component is read.
  if (In.needsFragCoord)
    add("gl_FragCoord.xy", In.fragCoordRegID, 2);
  if (In.needsPackedFragcoordXY)
    add("gl_FragCoord.xy packed", In.packedFragcoordXYRegID * 2, 2, true);
  if (In.needsZrhW)
    add("gl_FragCoord.zw", In.zrhWRegID, 2);
  if (In.needsFaceness)
    add("gl_FrontFacing", In.facenessRegID, 1, true);
  if (R.samples.needsSampleID || In.needsSampleIDIfMSAA)
    add("gl_SampleID", R.samples.sampleIDRegID, 1, true);
  if (R.samples.needsCoverageMask)
    add("gl_SampleMaskIn", R.samples.coverageMaskRegID, 1);
  if (R.samples.needsCenterW)
    add("centre w", R.samples.centerWRegID, 1);
  if (In.needsFoveationQuality)
    add("gl_ShadingRateEXT", In.foveationQualityRegID, 1);
  auto addVarying = [this](bool IsNeeded, uint32_t Slot, uint32_t Place, uint32_t Count = 1) {
    if (!IsNeeded || Slot == ~0u)
      return;
    metadata::PAVONA_GENERIC_SYMBOL Varying = {};
    Varying.virtualRegisterIndex = Place;
    Varying.physicalRegisterIndex = ~0u;
    Varying.vpcIndex = Slot;
    Varying.numRegs = Count;
    Object.appendRecord(SECT_INPUT_SYMBOLS, makeSymbol(Varying));
  };
  addVarying(In.needsViewID, In.viewIDVPCIndex, ViewPlace);
  addVarying(In.needsPointSpriteUV, In.pointSpriteUVVPCIndex, PointPlace, 2);
  addVarying(In.needsPrimitiveID, In.primitiveIDVPCIndex, PrimitivePlace);
  addVarying(In.needsBaryCentricCoord, In.baryCentricCoordVPCIndex, BarycentricPlace, 3);
  for (unsigned Kind = 0; Kind != R.barycentrics.numIjRegIDs; ++Kind)
    if (R.barycentrics.ijUsageMask.word >> Kind & 1)
      addVector(SECT_SPECIAL_INPUT_SYMBOLS, "ij " + std::to_string(Kind),
                R.barycentrics.ijRegIDs[Kind], 2);
}

/// Fetches that run before the first word.
void ObjectMaker::addInitialTextures() {
  const auto &Data = R.initialTextures;
  if (!Data.numLoads && !Data.constColorBypass)
    return;
  for (uint32_t I = 0; I != Data.numLoads; ++I) {
    const metadata::PAVONA_INITIAL_TEXTURE_LOAD &L = Data.loads[I];
    uint32_t Swizzles = L.TexSwizzleX | L.TexSwizzleY << 3 | L.TexSwizzleZ << 6 |
                        L.TexSwizzleW << 9 | L.ConstSwizzleX << 12 | L.ConstSwizzleY << 15 |
                        L.ConstSwizzleZ << 18 | L.ConstSwizzleW << 21;
    constexpr uint32_t XYZW = 0 | 1 << 3 | 2 << 6 | 3 << 9;
    Object.appendRecord(
        SECT_INITIAL_TEXTURES,
        ZGPU_PS_INITIAL_TEXTURE_ENTRY{L.uvVirtualRegAndComp, L.samplerID, L.textureID, L.destRegID,
                                      L.destMask, !L.isHalfPrecision, L.opcode, L.constMulTexEnable,
                                      L.constMulTexEnable ? Swizzles : XYZW, L.isBindlessLoad,
                                      L.bindlessIndexSampler, L.bindlessIndexTexture});
  }
  ZGPU_PS_INITIAL_TEXTURE_DATA Header = {};
  Header.constSlot = Data.constSlotID;
  Header.thirdCoordSlot = Data.constSlotID4Coord;
  Header.flags = Data.constColorBypass ? InitialConstColor : 0;
  Object.appendRecord(SECT_INITIAL_TEXTURE_DATA, Header);
}

void ObjectMaker::addOutputs() {
  static constexpr uint32_t Formats[] = {FormatFloat, FormatFloat,  FormatInt32,
                                         FormatInt16, FormatUInt32, FormatUInt16};
  for (uint32_t I = 0; I != R.outputs.numSymbols; ++I) {
    ZGPUObjSymbol Symbol = makeSymbol(R.outputs.symbols[I]);
    uint32_t Target = R.outputs.symbols[I].virtualRegisterIndex;
    if (Stage == Fragment && Target < R.targets.numRenderTargets &&
        R.targets.formats[Target] < std::size(Formats))
      Symbol.dataFormat = Formats[R.targets.formats[Target]];
    Object.appendRecord(SECT_OUTPUT_SYMBOLS, Symbol);
  }
  const auto &V = R.vertexOutputs;
  if (V.outputsPosition)
    addVector(SECT_OUTPUT_SYMBOLS, "gl_Position", V.positionRegID, 4);
  if (V.outputsPointSize)
    addVector(SECT_OUTPUT_SYMBOLS, "gl_PointSize", V.pointSizeRegID, 1);
  // A stage that runs once for all views has a position for each.
  for (uint32_t I = 0; I != R.views.numPositionOutputs; ++I)
    addVector(SECT_OUTPUT_SYMBOLS, "gl_Position of view " + std::to_string(I),
              R.views.positionSymbols[I].physicalRegisterIndex, 4);
  // Clip distances, and the cull distances behind them.
  for (uint64_t I = 0; I != R.distances.numRegs; ++I)
    addVector(SECT_OUTPUT_SYMBOLS, I ? "distances1" : "distances0", R.distances.regIDs[I],
              countTrailingOnes(R.distances.compMasks[I]));
  if (R.geometryOutputs.outputsMiscFlags)
    addVector(SECT_OUTPUT_SYMBOLS, "emission", R.geometryOutputs.miscFlagsRegID, 1, false,
              FormatUInt32);
  const auto &P = R.pixelOutputs;
  if (P.outputsZ)
    addVector(SECT_OUTPUT_SYMBOLS, "gl_FragDepth", P.zOutputRegID, 1);
  if (P.outputsCoverageMask)
    addVector(SECT_OUTPUT_SYMBOLS, "gl_SampleMask", P.outputCoverageMaskRegID, 1, false,
              FormatUInt32);
  for (uint64_t I = 0; I != R.constantColors.numConstColorOutputEntries; ++I) {
    std::array<uint32_t, 5> Words;
    std::memcpy(&Words, &R.constantColors.constColorOutputEntries[I], sizeof(Words));
    Object.appendRecord(SECT_CONST_COLOR_OUTPUTS, Words);
  }
}

ShaderObject ObjectMaker::make(const GpuCapabilities &Chip, bool HasWideAddresses) {
  constexpr uint32_t GraphicsMode = 6;
  auto Type = Stage == Vertex        ? ObjectShaderType::Vertex
              : Stage == Fragment    ? ObjectShaderType::Fragment
              : hasWorkGroups(Stage) ? ObjectShaderType::Compute
                                     : ObjectShaderType::Geometry;
  ShaderObjectHeader &Header = Object.header;
  Header = {};
  Header.version = ObjectFormatVersion;
  Header.magic = ObjectMagic;
  Header.shaderType = uint32_t(Type);
  Header.mode = GraphicsMode;
  Header.architecture = getArchitecture(Chip);
  Header.chipId = Chip.getChipId();
  Header.flags = HasWideAddresses ? uint32_t(ObjectIs64Bit) : 0;

  StringRef Code = getMemory(R.memory.hwShader);
  std::vector<uint64_t> Words(Code.size() / sizeof(uint64_t));
  std::memcpy(Words.data(), Code.data(), Words.size() * sizeof(uint64_t));
  // In front of the glue code stands the end for programs that don't need it.
  const size_t FirstGlueWord = R.glueCode.hwShaderSizeWithoutGlueCode / sizeof(uint64_t);
  if (FeedsMemory && FirstGlueWord && FirstGlueWord < Words.size())
    Words[FirstGlueWord - 1] = 0;
  Object.setCode(Words);
  addInfo(Chip);
  addConstants();
  if (hasWorkGroups(Stage)) {
    addCompute();
    return std::move(Object);
  }
  for (uint32_t I = 0; I != R.inputs.numSymbols; ++I)
    Object.appendRecord(SECT_INPUT_SYMBOLS, makeSymbol(R.inputs.symbols[I]));
  addVertexInputs();
  addHiddenInputs();
  addPixelInputs();
  addInitialTextures();
  addOutputs();
  return std::move(Object);
}

ShaderObject makeObject(const StageRecords &Records, uint32_t Stage, uint32_t ChipId,
                        bool HasWideAddresses, bool FeedsMemory) {
  for (const GpuCapabilities &Chip : getAllChips())
    if (Chip.getChipId() == ChipId)
      return ObjectMaker(Records, Stage, FeedsMemory).make(Chip, HasWideAddresses);
  return {};
}

} // namespace zgpu::execution
