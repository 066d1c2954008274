//===- ParseStages.cpp - From the request to a module for each shader ------===//

#include "Foundation/Chips.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/RayPipelineRecord.h"
#include "Foundation/RayStages.h"
#include "Frontend/Rays/StageCalls.h"
#include "Optimizer/Generic/PassRunner.h"
#include "Program/Passes/Passes.h"
#include "Program/Stages/ModuleDumps.h"
#include "RayPipeline/RayPipeline.h"
#include "Request/CompilerContext.h"
#include "Request/StructuredOptions.h"
#include "Symbols/ShaderMetaInfo.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/SaveAndRestore.h"
#include "llvm/Transforms/InstCombine/InstCombine.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

// Turns the shaders of the request into one module each, kept in modules, with a record at the
// same index of Data.rayShaders. For each shader, parseStages collects the specialization values,
// points the shared CompileData at the source while the front end runs, writes the pipeline's
// limits into the new module, names it and puts in the values of its constants. Stages of the kind
// Traversal compile nothing and only set a bit in wantedTraversals. Push constants come last,
// because whether they can be shared depends on all shaders together. A front end that fails gives
// the code below.
static constexpr uint32_t NotCompiled = 65;

// Bit 0x200 is tested first, so 0x300 gives SkipProcedural. NoTraversal is never the answer here.
// parseStages keeps the result as the subState of each module.
TraversalKind RayPipeline::getTraversalKind() const {
  const uint32_t Skipped = getSkippedGeometry(Data);
  return Skipped & 0x200 ? SkipProcedural : Skipped & 0x100 ? SkipTriangles : TraverseAll;
}

/// The values of specialization constants that the request has for this shader.
static std::vector<SpecializationElement> getSpecializations(const RayShaderStage &Source) {
  std::vector<SpecializationElement> Elements;
  for (const SpecializationValues &Values : Source.specializationValues) {
    SpecializationElement &Element = Elements.emplace_back();
    Element.shaderStageMask = Values.shaderStageMask;
    Element.resourceCategory = Values.resourceCategory;
    Element.resourceIdentityType = Values.resourceIdentityType;
    // Either the id or the name is filled in, as the type says; the other keeps its default.
    if (Values.resourceIdentityType == SpecializationElement::ById)
      Element.resourceConstantId = Values.resourceConstantId;
    else
      Element.resourceName = Values.resourceName;
    // The value isn't copied: the element points into the request's stage, which must outlive it.
    Element.resourceValue = Values.resourceValue.data();
    Element.resourceValueSize = Values.resourceValue.size();
  }
  return Elements;
}

/// The front end compiles the request's shader. So the request stands for this one as long.
static uint32_t compileStage(RayPipeline &Pipeline, const RayShaderStage &Source, uint32_t Kind,
                             ArrayRef<SpecializationElement> Specializations, RayModule &Entry) {
  CompileData &Data = Pipeline.Data;
  // Data.GLSLShader will point to this local. It is declared before the guards below, so it is
  // destroyed after they have put the old pointer back.
  const CSizedBuf Words = {Source.shaderSource.data(), Source.shaderSource.size()};
  constexpr uintptr_t WordBytes = sizeof(uint32_t);
  // The source is read as 32-bit words, so it needs at least one whole word and an address that is
  // a multiple of 4. A buffer of 3 bytes fails, and so does one that begins at an address ending
  // in 2.
  if (Words.size < WordBytes || reinterpret_cast<uintptr_t>(Words.data) % WordBytes) {
    Data.infoLog += "Error: a ray shader is no SPIR-V, or doesn't begin at a word\n";
    return NotCompiled;
  }
  // The front end takes its input from CompileData, which all shaders share. Each guard restores
  // the old value on return, so nothing of this shader is left for the next one.
  const SaveAndRestore<const CSizedBuf *> Shader(Data.GLSLShader, &Words);
  const SaveAndRestore<uint32_t> Type(Data.GLShaderType, getShaderTypeOfRayStage(Kind));
  const SaveAndRestore<uint32_t> Options(Data.GLShaderStage, Stage::Compute);
  const SaveAndRestore<const char *> EntryPoint(Data.EntryPointName, Source.pName);
  // The symbols go straight into the RayModule, where shareConstants and lowerStageResources look
  // for them long after this function has returned.
  const SaveAndRestore<StageSymbolTable *> Symbols(Data.slots[0].symbols, &Entry.symbols);
  const SaveAndRestore<bool> Keeps(Data.keepsModule, true);
  Data.lists.specializationElements = Specializations;
  const uint32_t Code = Pipeline.Context.compileSourceToModule();
  // The list belongs to the caller and is gone after its turn of the loop, so the reference is
  // cleared here and not kept.
  Data.lists.specializationElements = {};
  // Moving the module out also leaves linkModule empty, so a later shader that fails can't be
  // given this one.
  Entry.module = std::move(Data.linkModule);
  // Success needs both a zero code and a module. Whatever code the front end gave, the caller sees
  // just the one for a failed compile.
  return Code || !Entry.module ? NotCompiled : uint32_t(Result::Success);
}

/// Names the module and says in its record whose it is.
static void prepareModule(const RayPipeline &Pipeline, unsigned Index, StringRef Source) {
  const RayPipelineShaderRecord &Shader = Pipeline.Data.rayShaders[Index];
  const RayModule &Entry = Pipeline.modules[Index];
  Module &M = *Entry.module;
  // A shader at index 2 without a file name gets the pipeline's name and "-stage-2"; with subState
  // 1 the module's name then ends in "-stage-2-ss-1".
  std::string Name = Shader.name;
  if (Name.empty())
    Name = Pipeline.getShaderName() + "-stage-" + std::to_string(Index);
  // The name must be set before the dump, which derives its file's name from it.
  M.setModuleIdentifier(Name + "-ss-" + std::to_string(Entry.subState));
  Pipeline.dumpSource(M, Source, ".spv");

  GlobalVariable *Record = findDXMetaInfo(M);
  assert(Record && "a module of the front end has no record");
  // The summary is read, changed in one field and written back, so everything else that the front
  // end has put there stays.
  StageSummary Info = readDXMetaInfoGlobal(Record);
  Info.sourceChecksum = Shader.shaderCRC;
  writeDXMetaInfoGlobal(*Record, Info);
  Pipeline.dump(M, Shader.stageKind, "pre", Entry.subState);
}

/// The front end only asks for the values of constants, unless a type depends on them.
static void specialize(const RayPipeline &Pipeline, uint32_t Kind,
                       ArrayRef<SpecializationElement> Specializations, const RayModule &Entry) {
  GpuPassManager PM;
  addConstantSpecialization(PM, Specializations, Pipeline.Data.isVulkan());
  // Runs after the values are in place, to fold the expressions that have become constant.
  PM.add(createInstructionCombiningPass());
  runPasses(PM, *Entry.module);
  Pipeline.dump(*Entry.module, Kind, "spec", Entry.subState);
}

/// Bytes of the push constants that the shader has.
static uint32_t getPushConstantSize(const StageSymbolTable &Symbols) {
  // The first block in the slot for push constants that has a location decides. A result of 0
  // means that the shader has none.
  for (const GL_SYMBOL &Block : Symbols[SymbolKind::UniformBlock])
    if (Block.uboSlot == UniformBlockSlot::PushConstants && Block.uboLocation)
      return Block.uboLocation->sizeInBytes;
  return 0;
}

/// All shaders of a pipeline get the same push constants, so these lie in a part of the constant
/// store that the shaders share, if they fit there.
void RayPipeline::shareConstants() {
  const uint32_t Most = getChipValue(ChipValue::ZV_MAX_HW_SHARED_CONSTANTS_SIZE_IN_BYTES);
  // All or nothing: with a limit of 256 bytes, blocks of 64 and 320 would leave both modules
  // unmarked, as the shaders must agree on where the constants lie.
  if (any_of(modules, [&](const RayModule &M) { return getPushConstantSize(M.symbols) > Most; }))
    return;
  // The mark is the mere presence of the named metadata, which stays empty. Shaders without push
  // constants don't get it.
  for (RayModule &Entry : modules)
    if (getPushConstantSize(Entry.symbols))
      Entry.module->getOrInsertNamedMetadata(ModuleName::EnableSharedConstant);
}

uint32_t RayPipeline::parseStages() {
  RayShaderStageList Request;
  bool IsMissing = false;
  uint32_t Code = Data.getRayShaderStagesVk(Request, &IsMissing);
  // Tested before the code, so that a request without shaders gets its own message and result.
  if (IsMissing) {
    Data.infoLog += "Error: the ray pipeline has no shaders\n";
    return Result::InvalidRequest;
  }
  RayLibraryList Libraries;
  Code |= Data.getLibraryList(Libraries);
  if (Result::failed(Code))
    return Code;
  if (Libraries.numLibraries || Libraries.numCollections) {
    Data.infoLog +=
        "Error: the ray pipeline has libraries: all its shaders must be in the request\n";
    return Result::InvalidRequest;
  }

  for (const RayShaderStage &Source : Request.pStages) {
    constexpr uint32_t KindMask = 0xFFFF;
    // The low 16 bits are the kind of stage. For traversals the high half says which search is
    // wanted.
    const uint32_t Kind = Source.stage & KindMask;
    if (Kind == RayStage::Traversal) {
      // The shift binds tighter than the mask, so a high half of 2 sets bit 2, which is
      // SkipTriangles. The mask keeps the shift count below the 32 bits of the result.
      wantedTraversals |= 1u << (Source.stage >> 16 & 31);
      continue;
    }
    // This record and the RayModule below are added in the same turn, and traversals have left the
    // loop body before either. That keeps the two lists at equal indices, on which all later steps
    // rely.
    RayPipelineShaderRecord &Shader = Data.rayShaders.emplace_back();
    Shader.stageKind = Kind;
    Shader.shaderCRC = Source.shaderCRC;
    Shader.requestShaderCRC = Data.stages[0].ShaderCRC;
    if (Source.CIStage && Source.CIStage->fileName)
      Shader.name = Source.CIStage->fileName;
    RayModule &Entry = modules.emplace_back();
    const std::vector<SpecializationElement> Specializations = getSpecializations(Source);
    Code |= compileStage(*this, Source, Kind, Specializations, Entry);
    // Stops at the first shader that fails. Its RayModule stays in the list, and the destructor of
    // the pipeline frees its symbols.
    if (Result::failed(Code))
      return Code;

    // Must precede prepareModule, which puts the number into the module's name.
    Entry.subState = getTraversalKind();
    RayPipelineRecord Record = {};
    Record.maxAttributeBytes = Data.MaxAttributeSizeInBytes;
    Record.maxPayloadBytes = Data.MaxPayloadSizeInBytes;
    Record.maxRecursionDepth = Data.MaxRecursionDepth;
    Record.skippedGeometry = getSkippedGeometry(Data);
    writeRayPipelineRecord(*Entry.module, Record);
    prepareModule(*this, modules.size() - 1,
                  {Source.shaderSource.data(), Source.shaderSource.size()});
    specialize(*this, Kind, Specializations, Entry);
  }
  // Tested after the loop because searches and shaders may come in any order. A request for
  // searches alone passes with no modules at all.
  if (wantedTraversals && !modules.empty()) {
    Data.infoLog += "Error: a request for searches has other ray shaders, too\n";
    return Result::Missing;
  }
  shareConstants();
  return Code;
}

} // namespace zcc
