//===- CollectionRecords.cpp - The shaders of a ray pipeline --------------===//
//
// A collection has several shaders, and each of them functions that the driver starts in turn. A
// shader that has become a part of others has no object.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Crc32.h"
#include "Foundation/RayPipelineRecord.h"
#include "Foundation/RayStages.h"
#include "Foundation/StageRecords.h"
#include "Metadata/Records/Filling.h"
#include "Metadata/Records/StructureTrees.h"
#include "Request/CompileData.h"
#include "ShaderObject/Records.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

uint32_t forEachShaderOfCollection(MetadataContext &Context, function_ref<uint32_t()> Visit) {
  if (!Context.Compile)
    return MetadataResult::OtherProgram;
  uint32_t Result = MetadataResult::Success;
  for (uint32_t I = 0; I != Context.Compile->rayShaders.size() && !Result; ++I) {
    Context.selectObject(I, StageSlot::Default);
    if (Context.getObject())
      Result = Visit();
  }
  Context.selectNothing();
  return Result;
}

namespace {

bool isInlined(const RayPipelineShaderRecord &Shader) { return Shader.isInlined(); }

/// Has the driver's structure this member? Older drivers have shorter ones.
bool knows(const Filling &F, size_t Offset) { return F.Entry.m_ElementSize > Offset; }

//===----------------------------------------------------------------------===//
// Shaders
//===----------------------------------------------------------------------===//

uint32_t fillSubstate(Filling &F, metadata::PAVONA_SHADER_COLLECTION_SUBSTATE_INFO &Record,
                      const SubstateRecord &State, const ObjectSection &Code,
                      const ZGPUShaderInfo &Info) {
  Record.instructionOffset = State.firstWord;
  Record.instructionCount = State.numWords;
  Record.globalOrderingFlags = State.orderingFlags;
  Record.afterCount = State.afterCount;
  Record.afterMask = State.afterMask;
  Record.localMemoryUsedBytes = State.localBytes;
  Record.constRegUsage.numFullConstRegistersUsed = State.constRegs;

  const uint64_t End = uint64_t(State.firstWord) + State.numWords;
  if (End > Code.size() || (State.numWords && Code.entry.entrySize != sizeof(uint64_t)))
    return MetadataResult::Reported;
  if (State.numWords)
    Record.substateCRC = getShaderCodeChecksum(
        {reinterpret_cast<const uint8_t *>(Code.data) + State.firstWord * sizeof(uint64_t),
         State.numWords * sizeof(uint64_t)});

  // The flags are laid out as the driver's structures.
  constexpr uint32_t FirstOfRegisters = 7;
  uint32_t Hardware[3] = {State.flags & ((1u << FirstOfRegisters) - 1)};
  if (State.flags & SubstateBroadcastsLocalMemory)
    Hardware[0] |= 1u << FirstOfRegisters;
  const uint32_t Registers[4] = {State.fullRegisters, State.halfRegisters, Info.stackSize / 4,
                                 State.flags >> FirstOfRegisters & 0x1FFF};
  metadata::PAVONA_HW_SPECIFIC HwInfo;
  metadata::PAVONA_REGISTER_USAGE_PER_FIBER Usage;
  static_assert(sizeof(HwInfo) == sizeof(Hardware) && sizeof(Usage) == sizeof(Registers));
  std::memcpy(&HwInfo, Hardware, sizeof(HwInfo));
  std::memcpy(&Usage, Registers, sizeof(Usage));
  uint32_t Result = F.copyRecords(makeArrayRef(HwInfo), Record.hwInfo) |
                    F.copyRecords(makeArrayRef(Usage), Record.registerUsagePerFiber);
  if (knows(F, offsetof(metadata::PAVONA_SHADER_COLLECTION_SUBSTATE_INFO, rcInfo)))
    Result |= F.copyRecords(makeArrayRef(metadata::PAVONA_RESUMECOUNTER_INFO{State.constantLevels}),
                            Record.rcInfo);
  return Result;
}

/// A member that points to one structure, which has a filler of its own.
template <typename T>
uint32_t fillMember(Filling &F, const T *&Member, uint32_t (*Fill)(Filling &, T &)) {
  return F.fillArray(1, Member,
                     [&](T &Record, uint64_t, Filling &Inner) { return Fill(Inner, Record); });
}

/// No shader has such bases.
uint32_t fillBindlessBaseUsage(Filling &F, metadata::PAVONA_SHADER_COLLECTION_SHADER_INFO &Record) {
  using Bases = metadata::PAVONA_BINDLESSBASE_USAGE_INFO;
  if (!findNestedDescriptor(&F.Entry, Bases::StructureId))
    return MetadataResult::Success;
  return F.copyRecords(makeArrayRef(Bases{}), Record.bindlessBaseUsage);
}

/// From the current object.
uint32_t fillShader(Filling &F, metadata::PAVONA_SHADER_COLLECTION_SHADER_INFO &Record) {
  MetadataContext &Context = F.Context;
  RayPipelineRecord Pipeline;
  ComputeStageRecord Stage;
  ZGPUShaderInfo Info;
  StageSummary Usage;
  ObjectSection States, Code;
  if (uint32_t Failure = Context.getRecord(SECT_RAY_PIPELINE, Pipeline))
    return Failure;
  if (uint32_t Failure = Context.getRecord(SECT_COMPUTE_STAGE, Stage))
    return Failure;
  if (uint32_t Failure = Context.getRecord(SECT_SHADER_INFO, Info))
    return Failure;
  if (uint32_t Failure = Context.getRecord(SECT_STAGE_META_INFO, Usage))
    return Failure;
  if (uint32_t Failure = Context.getSection(SECT_SUBSTATES, States))
    return Failure;
  if (uint32_t Failure = Context.getSection(SECT_SHADER_CODE, Code))
    return Failure;
  constexpr uint32_t NumSubstateIds = 1024;
  if (Pipeline.subState >= NumSubstateIds) {
    Context.report("Fixed substate ID must fit into 10 bits. Need to reduced the substate index or "
                   "expand the metadata.\n");
    return MetadataResult::Reported;
  }

  Record.shaderType = Pipeline.stageKind;
  Record.numSubStates = States.size();
  Record.stackSize = Pipeline.stackBytes;
  Record.shaderCRC = Usage.sourceChecksum;
  Record.hwCRC = Usage.codeChecksum;
  Record.reuseGPRMode = bool(Stage.flags & ComputeSavesRegistersAtBarriers);
  Record.preferredWaveSize = bool(Info.flags & ShaderRunsDoubleWaves);
  Record.fixedSubstateID = Pipeline.subState;
  Record.hasCrossWaveCommunication = bool(Stage.flags & ComputeHasBarrier);
  Record.csWaveSize = Stage.csWaveSize;
  Record.hasCoherentBuffer = bool(Info.flags & ShaderHasCoherentBuffers);

  uint32_t Result = F.fillArray(
      States.size(), Record.subStates,
      [&](metadata::PAVONA_SHADER_COLLECTION_SUBSTATE_INFO &State, uint64_t I, Filling &Inner) {
        return fillSubstate(Inner, State, States.get<SubstateRecord>(I), Code, Info);
      });
  Result |= fillMember(F, Record.shaderHandles, fillNamedShaderHandlesV2);
  Result |= fillMember(F, Record.bindlessUsage, fillBindlessUsageInfo);
  Result |= fillBindlessBaseUsage(F, Record);
  if (knows(F, offsetof(metadata::PAVONA_SHADER_COLLECTION_SHADER_INFO, profilerStats)) &&
      wantsStatistics(*Context.Compile))
    Result |= fillMember(F, Record.profilerStats, fillShaderStats);
  return Result;
}

/// A shader without an object. Drivers follow the pointers of these, too.
uint32_t fillInlinedShader(Filling &F, metadata::PAVONA_SHADER_COLLECTION_SHADER_INFO &Record,
                           const RayPipelineShaderRecord &Shader) {
  Record.shaderType = Shader.stageKind;
  Record.fixedSubstateID = Shader.shaderId;
  Record.shaderCRC = Shader.shaderCRC;
  return F.copyRecords(makeArrayRef(metadata::PAVONA_NAMED_SHADER_HANDLESV2{}),
                       Record.shaderHandles) |
         F.copyRecords(makeArrayRef(metadata::PAVONA_BINDLESS_USAGE_INFO{}), Record.bindlessUsage) |
         fillBindlessBaseUsage(F, Record);
}

uint32_t fillSymbolTable(Filling &F, const metadata::PAVONA_COLLECTION_SYMBOL_TABLE *&Field) {
  std::vector<std::pair<std::u32string, uint32_t>> Names;
  const std::vector<RayPipelineShaderRecord> &Shaders = F.Context.Compile->rayShaders;
  for (uint32_t I = 0; I != Shaders.size(); ++I)
    for (const std::u32string &Name : Shaders[I].exportNames)
      Names.push_back({Name, I});
  if (Names.empty())
    return MetadataResult::Success;
  sort(Names);
  return F.fillArray(
      1, Field, [&](metadata::PAVONA_COLLECTION_SYMBOL_TABLE &Table, uint64_t, Filling &Inner) {
        Table.numEntries = Names.size();
        return Inner.fillArray(
            Names.size(), Table.entries,
            [&](metadata::PAVONA_COLLECTION_SYMBOL_TABLE_ENTRY &Symbol, uint64_t I, Filling &Text) {
              const auto &[Name, Index] = Names[I];
              Symbol.index = Index;
              Symbol.name.length = Name.size();
              return Text.copyArray(
                  makeArrayRef(reinterpret_cast<const uint32_t *>(Name.data()), Name.size()),
                  Symbol.name.string);
            });
      });
}

} // namespace

uint32_t fillCollectionShaderList(Filling &F,
                                  metadata::PAVONA_SHADER_COLLECTION_SHADER_LIST &Record) {
  using List = metadata::PAVONA_SHADER_COLLECTION_SHADER_LIST;
  if (!F.Context.Compile || !F.Context.IsCollection)
    return MetadataResult::Success;
  const std::vector<RayPipelineShaderRecord> &Shaders = F.Context.Compile->rayShaders;
  Record.numShaders = Shaders.size();
  uint32_t Result = F.fillArray(Shaders.size(), Record.shaders,
                                [&](metadata::PAVONA_SHADER_COLLECTION_SHADER_INFO &Info,
                                    uint64_t I, Filling &Inner) -> uint32_t {
                                  const RayPipelineShaderRecord &Shader = Shaders[I];
                                  if (isInlined(Shader))
                                    return fillInlinedShader(Inner, Info, Shader);
                                  F.Context.selectObject(I, StageSlot::Default);
                                  const uint32_t Result = fillShader(Inner, Info);
                                  F.Context.selectNothing();
                                  return Result;
                                });
  if (knows(F, offsetof(List, symbolTable)))
    Result |= fillSymbolTable(F, Record.symbolTable);
  Record.numInlinedShaders = count_if(Shaders, isInlined);
  Record.numBuiltInShaders = count_if(Shaders, [](const RayPipelineShaderRecord &Shader) {
    return Shader.stageKind == RayStage::Traversal;
  });
  return Result;
}

//===----------------------------------------------------------------------===//
// What all shaders have in common
//===----------------------------------------------------------------------===//

uint32_t fillCollectionData(Filling &F, metadata::PAVONA_SHADER_COLLECTION_DATA &Record) {
  MetadataContext &Context = F.Context;
  if (!Context.Compile || !Context.IsCollection || Context.Compile->rayShaders.empty())
    return MetadataResult::Success;
  const std::vector<RayPipelineShaderRecord> &Shaders = Context.Compile->rayShaders;
  const auto First = find_if_not(Shaders, isInlined);
  if (First == Shaders.end()) {
    Record.pipelineCRC = Shaders.back().requestShaderCRC;
    return MetadataResult::Success;
  }
  Record.pipelineCRC = First->requestShaderCRC;

  RayPipelineRecord Pipeline;
  ComputeStageRecord Stage;
  Context.selectObject(First - Shaders.begin(), StageSlot::Default);
  uint32_t Result = Context.getRecord(SECT_RAY_PIPELINE, Pipeline);
  if (!Result)
    Result = Context.getRecord(SECT_COMPUTE_STAGE, Stage);
  Context.selectNothing();
  if (Result)
    return Result;
  Record.localSizeX = Stage.workGroupSize[0];
  Record.localSizeY = Stage.workGroupSize[1];
  Record.localSizeZ = Stage.workGroupSize[2];
  Record.maxPayloadSizeInBytes = Pipeline.maxPayloadBytes;
  Record.maxAttributeSizeInBytes = Pipeline.maxAttributeBytes;
  Record.maxRecursionDepth = Pipeline.maxRecursionDepth;
  Record.rayDataSize = Pipeline.rayBytes;
  Record.skipTriangles = Pipeline.skippedGeometry >> 8;
  Record.skipProcedural = Pipeline.skippedGeometry >> 9;
  Record.allocateTraversalStackBuffer = Context.Compile->EnableTraversalStackBufferForShaderGraph;
  return Result;
}

} // namespace zcc
