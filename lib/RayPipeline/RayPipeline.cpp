//===- RayPipeline.cpp - The steps of a ray pipeline -----------------------===//
//
// Each shader is compiled by the front end alone. What follows treats them as one program.
//
//===----------------------------------------------------------------------===//

#include "RayPipeline/RayPipeline.h"
#include "Foundation/Context.h"
#include "Foundation/RayStages.h"
#include "Optimizer/Generic/PassRunner.h"
#include "Optimizer/Generic/Passes.h"
#include "Optimizer/Lowering/Passes.h"
#include "Optimizer/Pipeline/PassPipelineBuilder.h"
#include "Optimizer/Scalar/Passes.h"
#include "Optimizer/Unified/Passes.h"
#include "Program/Link/Descriptors.h"
#include "Program/NamedPointers/Passes.h"
#include "Program/Passes/Passes.h"
#include "RayPipeline/States/StateFunctions.h"
#include "Request/CompilerContext.h"
#include "Request/StructuredOptions.h"
#include "Request/Trust.h"
#include "llvm/Transforms/Scalar.h"
#include "llvm/Transforms/Utils/UnifyFunctionExitNodes.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

/// Ray shaders have the options of compute shaders.
static constexpr uint32_t OptionStage = Stage::Compute;
/// A stage of the request isn't what its module says, or its resources have no place.
static constexpr uint32_t BadStage = 513;

RayPipeline::RayPipeline(CompileData &Data) : Data(Data), Context(*Data.compilerContext) {
  Data.IsRayPipeline = true;
  // Both are references into Data, so the changes below hold for every later step. The flags for
  // robust access go one way, from the compute options to the code generator's, and one that is
  // already set there stays set.
  StageOptions &Own = Data.stages[OptionStage], &CodeGeneration = Data.stages[CodeGenOptionStage];
  // The shaders are functions of one program, and the counters' address reaches none of them.
  Own.ShaderProfileFlags = CodeGeneration.ShaderProfileFlags = 0;
  // Checks that one half makes and the other forgets are none.
  CodeGeneration.EnableRobustBufferAccess |= Own.EnableRobustBufferAccess;
  CodeGeneration.EnableRobustBufferAccess2 |= Own.EnableRobustBufferAccess2;
}

// The tables are freed here while the list still exists. That covers shaders whose compile failed,
// since parseStages adds the RayModule before it calls the front end.
RayPipeline::~RayPipeline() {
  for (RayModule &Module : modules)
    freeStageSymbolTables(Module.symbols);
}

// Codes are or-ed together, so one that doesn't count as a failure doesn't stop the steps but
// still reaches the caller.
uint32_t RayPipeline::compile() {
  uint32_t Code = parseStages();
  if (!Result::failed(Code))
    Code |= optimizeStages();
  if (!Result::failed(Code))
    Code |= lowerStageResources();
  if (!Result::failed(Code))
    Code |= transformStages();
  if (!Result::failed(Code)) {
    // Lowering has no result code of its own, so code generation always follows it.
    lowerModules();
    Code |= generateCode();
  }
  return Code;
}

// Asks the records and not the modules, so the answer stays right after a module has moved into
// another one.
bool RayPipeline::hasStage(uint32_t Kind) const {
  return any_of(Data.rayShaders,
                [&](const RayPipelineShaderRecord &Shader) { return Shader.stageKind == Kind; });
}

// The decision rests on the compute stage's options alone. The lowering of shader tables and the
// optimization plan both ask here, and so agree on whether checks are needed.
bool isUntrustedPipeline(const CompileData &Data) {
  return isUntrusted(Data, Data.stages[OptionStage]);
}

//===----------------------------------------------------------------------===//
// Optimisation
//===----------------------------------------------------------------------===//

void addRayOptimizationPasses(const CompileData &Data, PassPlan &Plan) {
  PassPipelineBuilder Builder;
  Builder.OptLevel = Data.OptLevel;
  Builder.AlwaysInlineFirst = true;
  // Copied from the data and not simply set, so the plan fits compiles that aren't ray pipelines,
  // too.
  Builder.IsForRays = Data.IsRayPipeline;
  Builder.IsUntrusted = isUntrustedPipeline(Data);
  Builder.SkipLoopUnroll = true;
  Builder.DisableLateMemCpyOpt = true;
  // Must come last, as the plan is filled according to the settings above.
  Builder.populateOptimizationPipeline(Plan);
}

uint32_t RayPipeline::optimizeStages() {
  uint32_t Code = Result::Success;
  for (unsigned I = 0; I != modules.size(); ++I) {
    Module &M = *modules[I].module;
    const uint32_t Kind = Data.rayShaders[I].stageKind;
    // A module whose stage differs from the request's is noted but doesn't end the loop. The
    // others are still optimized and dumped, and compile stops afterwards if the code counts as a
    // failure.
    if (getRayStageKind(M) != Kind)
      Code |= BadStage;
    // Each module gets a plan of its own, built from the same options.
    PassPlan Plan;
    addRayOptimizationPasses(Data, Plan);
    runPasses(Plan, M);
    dump(M, Kind, "opt", modules[I].subState);
  }
  return Code;
}

//===----------------------------------------------------------------------===//
// Resources
//===----------------------------------------------------------------------===//

/// The same resource as links have it.
static BindGroupElement convert(const capture::BindGroupElement &Given) {
  BindGroupElement E;
  E.shaderStageMask = Given.shaderStageMask;
  E.bindlessIndex = Given.bindlessIndex;
  E.elementType = Given.elementType;
  E.elementCount = Given.elementCount;
  E.elementOffset = Given.elementOffset;
  E.descriptorSetOffset = Given.descriptorSetOffset;
  E.baseShaderRegister = Given.baseShaderRegister;
  E.shaderRegisterSpace = Given.registerSpace;
  E.unsizedArraySizeIndex = Given.unsizedArraySizeIndex;
  E.slotType = Given.slotType;
  E.hwSlot = Given.hwSlot;
  E.subsampled = Given.subsampled;
  E.subsampledCB = Given.subsampledCB;
  E.packedImage = Given.packedImage;
  E.strideInBytes = Given.strideInBytes;
  E.dynamicOffsetArrayIndex = Given.dynamicOffsetArrayIndex;
  E.isDynamic = Given.isDynamic;
  E.isPartiallyBound = Given.isPartiallyBound;
  // The cast below reads each transform as three 32-bit words, which works only if the structure
  // is exactly 12 bytes long.
  static_assert(sizeof(capture::ColorSpaceTransform) == sizeof(*E.colorSpaceTransform));
  // The transforms are used only if there is one for each element, with a count of 0 taken as 1.
  // Three transforms for four elements leave the pointer as it was. The pointer leads into the
  // driver's data, which must outlive the converted element.
  if (Given.colorSpaceTransform.size() >= std::max(E.elementCount, 1u))
    E.colorSpaceTransform =
        reinterpret_cast<const uint32_t(*)[3]>(Given.colorSpaceTransform.data());
  return E;
}

/// Drivers say where the resources of ray pipelines are by structures, or by the lists of links.
static uint32_t readPlaces(CompileData &Data, LinkInput &Input) {
  ArrayRef<capture::BindGroupElement> Places;
  ArrayRef<AuxBindGroupElement> AuxPlaces;
  // The operator | evaluates both sides, so both lists are fetched even if one of them gives an
  // error.
  const uint32_t Code = Data.getBindGroupElements(Places) | Data.getAuxBindGroupElements(AuxPlaces);
  // An empty list replaces nothing, so what the lists of links say stays in force.
  if (!Places.empty()) {
    Input.bindGroupElements.assign(map_iterator(Places.begin(), convert),
                                   map_iterator(Places.end(), convert));
    // Data now refers to memory that Input owns. Input must therefore live, and its vector stay
    // unchanged, for as long as the lists are in use.
    Data.lists.bindGroupElements = Input.bindGroupElements;
  }
  if (!AuxPlaces.empty())
    Data.lists.auxBindGroupElements = AuxPlaces;
  return Code;
}

uint32_t RayPipeline::lowerStageResources() {
  LinkInput Input;
  if (!fillLinkInput(Data, Input)) {
    Data.infoLog += "Error: a list of the request can't be read\n";
    return Result::Failed;
  }
  uint32_t Code = readPlaces(Data, Input);
  // The condition also covers the code of readPlaces, so no module is touched when the places
  // couldn't be read.
  for (unsigned I = 0; I != modules.size() && !Result::failed(Code); ++I) {
    RayModule &Entry = modules[I];
    Module &M = *Entry.module;
    const uint32_t Kind = Data.rayShaders[I].stageKind, Type = getShaderTypeOfRayStage(Kind);
    ModuleUpdaterHelper Updater;
    Updater.initialize(&M, &Data, Type, OptionStage, Data.isVulkan());
    BindlessLinkContext Resources{Updater, Entry.symbols, Data, Type, Data.isVulkan(), nullptr};
    // Anything but 0 is a failure. The loop is left with a break and not a return, so that the
    // lists are still cleared below.
    if (assignBindlessDescriptors(Resources)) {
      Code = BadStage;
      break;
    }
    // Filled by the two calls below and then read by the pass for named pointers through its
    // address, so the layout has to be complete before the passes run.
    CBLocInfo Uniforms;
    Updater.layoutDefaultUniformBlock(Uniforms);
    Updater.setDynamicDescriptorConstants(Uniforms);
    dump(M, Kind, "res", Entry.subState);

    GpuPassManager PM;
    PM.add(createLowerNamedPointersPass(&Data, &Uniforms,
                                        getNamedPointerOptions(Data, OptionStage, Type)));
    PM.add(createLowerHighLevelIntrinsicsPass());
    runPasses(PM, M);
    dump(M, Kind, "lnp", Entry.subState);
  }
  // The lists refer to Input, which ends with this function.
  Data.lists = {};
  return Code;
}

//===----------------------------------------------------------------------===//
// The last passes
//===----------------------------------------------------------------------===//

void RayPipeline::runLoweringPasses(Module &M) {
  // Comes first because it changes the module, and the expansion options are worked out from the
  // module as it is then.
  lowerWaitingRays(M, Data);
  UnifiedExpansionOptions Options = getExpansionOptions(M, Data, OptionStage, *Data.context);
  Options.AggregateAtomics32 = !Data.DisableRPCooperativeAtomics;
  GpuPassManager PM;
  if (Data.EnableRayPipelineDCB)
    PM.add(createVROAPass());
  PM.add(createLowerInt64IntrinsicsPass());
  PM.add(createUnifiedExpansionPass(Options));
  // Splits the constant part off each address, after which the next pass merges the equal rest.
  // With 4-byte elements, p[i + 1] and p[i + 2] become one shared p + i with offsets of 4 and 8
  // bytes, which lets the vectorizer see that they are neighbours.
  PM.add(createSeparateConstOffsetFromGEPPass());
  PM.add(createEarlyCSEPass());
  PM.add(createResourceVectorizerPass());
  // Removes the address arithmetic and loads that the passes above have left without a user.
  PM.add(createDeadCodeEliminationPass());
  // Gives each function a single return block, after all passes that might still change its
  // control flow here.
  PM.add(createUnifyFunctionExitNodesPass());
  runPasses(PM, M);
}

void RayPipeline::lowerModules() {
  for (unsigned I = 0; I != modules.size(); ++I) {
    const uint32_t Kind = Data.rayShaders[I].stageKind;
    // Either module can be null: this one when it has moved into others, the second when the
    // shader has none. Each is lowered by the same passes and dumped under its own tag.
    if (Module *M = modules[I].module.get()) {
      runLoweringPasses(*M);
      dump(*M, Kind, "lower", modules[I].subState);
    }
    if (Module *M = modules[I].uberModule.get()) {
      runLoweringPasses(*M);
      dump(*M, Kind, "uber-lower", modules[I].subState);
    }
  }
}

} // namespace zcc
