//===- PreCodegen.cpp - The last passes before code generation ------------===//
//
// What is still said by name becomes an access to hardware: rows of the constant store,
// slots of buffers, addresses in local memory.
//
//===----------------------------------------------------------------------===//

#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/SymbolInfo.h"
#include "Optimizer/Generic/PassPlan.h"
#include "Optimizer/Generic/PassRunner.h"
#include "Optimizer/Generic/Passes.h"
#include "Optimizer/Lowering/Passes.h"
#include "Optimizer/Pipeline/Passes.h"
#include "Optimizer/Scalar/Passes.h"
#include "Optimizer/Unified/Passes.h"
#include "Program/Link/Linker.h"
#include "Program/Mesh/Passes.h"
#include "Program/NamedPointers/Passes.h"
#include "Program/Passes/Passes.h"
#include "Program/Stages/ModuleDumps.h"
#include "Request/CompilerContext.h"
#include "Request/InfoSink.h"
#include "Symbols/Locations.h"
#include "Symbols/NameTables.h"
#include "Symbols/NamedConstants.h"
#include "Symbols/ShaderMetaInfo.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/InstCombine/InstCombine.h"
#include "llvm/Transforms/Scalar.h"
#include "llvm/Transforms/Scalar/Scalarizer.h"
#include "llvm/Transforms/Utils.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm/Transforms/Utils/UnifyFunctionExitNodes.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

void Linker::runPreCodegenPipeline() {
  for (uint32_t I = 0; I != mNumInShaders; ++I)
    for (bool IsBinning : {false, true})
      if (Module *M = mCompileData.slots[stageSlot(stages[I].stage, IsBinning)].module)
        prepareForCodegen(*M, I, IsBinning);
  const uint32_t Last = mNumInShaders - 1;
  if (!canPackFragmentInputs(Last))
    return;
  const LinkedStage &Producer = stages[Last - 1];
  for (bool IsBinning : {false, true})
    if (Module *M = mCompileData.slots[stageSlot(Producer.stage, IsBinning)].module)
      placeOutputsForPackedInputs(*M, *stages[Last].module);
}

/// How many components of each location a stage writes.
static VaryingWidths getWrittenWidths(const Module &M) {
  VaryingWidths Widths;
  if (const NamedMDNode *List = M.getNamedMetadata(ModuleName::SymbolsOutput))
    for (const MDNode *Node : List->operands()) {
      ZGPUSymbolInfo Info;
      ZGPUSymbolInfo::readFromMDNode(Node, Info);
      if (!Info.Var || Info.Category == LGT_BUILTIN_OUTPUT)
        continue;
      uint32_t &Width = Widths[Info.getLocation() / ZGLC_NUM_CHANNELS];
      Width = std::max(Width, Info.getLocation() % ZGLC_NUM_CHANNELS + Info.ElementCount);
    }
  return Widths;
}

/// Where the shader finds the driver's own sampler, which reads texels by whole numbers.
static void nameRowSampler(Module &M, const ZGPUCompiler::Context &Driver) {
  constexpr uint32_t UsualSize = 64; // of a descriptor, when the driver doesn't say it
  const uint32_t Size =
      Driver.SamplerDescriptorSizeInBytes ? Driver.SamplerDescriptorSizeInBytes : UsualSize;
  NamedMDNode *List = M.getOrInsertNamedMetadata(ModuleName::AuxSamplerInfo);
  for (uint32_t Number :
       {Driver.AuxSamplerDescriptorBaseId, Driver.AuxSamplerDescriptorOffsetInBytes / Size})
    List->addOperand(MDNode::get(M.getContext(), ConstantAsMetadata::get(ConstantInt::get(
                                                     Type::getInt32Ty(M.getContext()), Number))));
}

static bool hasVariables(const Module &M) {
  return any_of(M, [](const Function &F) {
    return !F.isDeclaration() &&
           any_of(F.getEntryBlock(), [](const Instruction &I) { return isa<AllocaInst>(I); });
  });
}

/// What lowering leaves behind in every stage.
static void cleanUpLoweredModule(Module &M) {
  PassPlan Plan;
  Plan.add(createSplitPhisPass);
  Plan.add(createNarrowFetchesPass);
  Plan.add([] { return createSeparateConstOffsetFromGEPPass(); });
  Plan.add([] { return createPlainGVNPass(/*SimplifiesAll=*/true); });
  if (hasVariables(M)) // the last reads of some may be gone
    Plan.add(createDeadStoresPass);
  Plan.add(createResourceVectorizerPass);
  Plan.add(createDeadCodeEliminationPass);
  if (!M.getNamedMetadata(ModuleName::DisableOptForLargeShader))
    Plan.add([] { return createCFGSimplificationPass(); });
  Plan.add(createUnifyFunctionExitNodesPass); // the program ends in one place
  runPasses(Plan, M);
}

/// Shared variables that the chip has no room for lie in global memory, and the driver must know
/// how much each work-group needs.
static void noteGlobalScratch(const Module &M, StageSymbolTable &Symbols) {
  for (GL_SYMBOL &Symbol : Symbols[SymbolKind::NamedConstant])
    if (Symbol.namedConst &&
        (Symbol.namedConst->number == NamedConstant::SharedMemGlobalBasePtr32 ||
         Symbol.namedConst->number == NamedConstant::SharedMemGlobalBasePtr64))
      Symbol.globalScratchSize = getNamedInt(M, ModuleName::GlobalScratchMemUsed).value_or(0);
}

void Linker::prepareForCodegen(Module &M, uint32_t I, bool IsBinning) {
  LinkedStage &Entry = stages[I];
  ArrayRef<SpecializationElement> Values = mCompileData.lists.specializationElements;
  bool HasNamedValues =
      any_of(Values, [](const SpecializationElement &V) { return V.resourceIdentityType != 1; });
  bool IsComputeLike = Entry.kind >= Stage::Compute && Entry.kind <= Stage::Mesh;
  auto Specialize = [&] {
    return createOpenGLSpecializationPass(Values, SpecializeBy::Name, isVulkan);
  };

  if (mCompileData.EnableVectorizeImage2DViaGather4x)
    nameRowSampler(M, *context.driverContext);
  // Where nothing is reached, an instruction may be its own operand, which no later pass expects.
  for (Function &F : M)
    if (!F.isDeclaration())
      removeUnreachableBlocks(F);
  GpuPassManager PM;
  if (I + 1 != mNumInShaders && canPackFragmentInputs(I + 1))
    PM.add(createPreFSDownScalePass());
  PM.add(createLowerExpectIntrinsicPass());
  if (HasNamedValues)
    PM.add(Specialize());
  if (const GlobalVariable *metaGV = Entry.kind == Stage::Mesh ? findDXMetaInfo(M) : nullptr)
    if (uint32_t NumViews = readDXMetaInfoGlobal(metaGV).numViews; NumViews > 1) {
      PM.add(createUnifyFunctionExitNodesPass());
      PM.add(createMeshMultiViewExpansionPass(NumViews));
      PM.add(createLoopUnrollPass());
      PM.add(createSROAPass());
    }
  const bool ReadsPrimitives = M.getModuleFlag(ModuleName::MfsPrimattrstride);
  if (Entry.kind == Stage::Task || Entry.kind == Stage::Mesh || ReadsPrimitives) {
    PM.add(createLowerMeshIntrinsicsPass(Entry.updater));
    PM.add(createInstructionCombiningPass());
  }
  if (M.getNamedMetadata(ModuleName::HasCoopMat)) {
    PM.add(createLowerCooperativeMatricesPass());
    PM.add(createLoopUnrollPass()); // only now it's known how many elements each lane has
    PM.add(createSROAPass());
    PM.add(createScalarizerPass());
    PM.add(createInstructionCombiningPass());
    PM.add(createDeadCodeEliminationPass());
  }
  NamedPointerOptions Pointers = getNamedPointerOptions(mCompileData, Entry.stage, Entry.kind);
  Pointers.InputsInMemory = Entry.stage == Stage::MeshFragment || isMultiview;
  PM.add(createLowerNamedPointersPass(&mCompileData, IsBinning ? nullptr : &Entry.constantBuffers,
                                      Pointers));
  PM.add(createLowerHighLevelIntrinsicsPass());
  if (M.getModuleFlag(ModuleName::HasI64Capability))
    PM.add(createLowerInt64IntrinsicsPass());
  if (IsComputeLike) {
    PM.add(createMemoryFenceOptimizationPass());
    PM.add(createOptimizeRasterizationOrderPass());
  }
  PM.add(createByteProductsPass());
  PM.add(createUnifiedExpansionPass(
      getExpansionOptions(M, mCompileData, Entry.stage, *context.driverContext)));
  if (mCompileData.stages[Entry.stage].EnablePackedSampleInst)
    PM.add(createSamplePackingPass(
        /*AllowsHalfCoordinates=*/!M.getNamedMetadata(ModuleName::HasHalfpSymbols)));
  if (HasNamedValues)
    PM.add(Specialize());
  runPasses(PM, M);
  noteGlobalScratch(M, Entry.symbols);
  cleanUpLoweredModule(M);

  if (canPackFragmentInputs(I)) {
    GpuPassManager Packing;
    Packing.add(createPackPSInputsPass(getWrittenWidths(*stages[I - 1].module)));
    runPasses(Packing, M);
  }
  if (mCompileData.stages[Entry.stage].EnableWarnings) {
    GpuPassManager Warnings;
    Warnings.add(createStaticAnalysisPass());
    runPasses(Warnings, M);
    reportWarnings(M);
  }
  std::string Info;
  if (expandVariableDescriptorAccesses(M, Info)) {
    mCompileData.infoLog += Info;
    context.dumpString(Info.c_str());
  }
  if (mCompileData.ShaderDumpFlags & DumpFlag::Modules)
    dumpStageModule(M, IsBinning ? Entry.binningSymbols : Entry.symbols, Entry.kind, IsBinning,
                    "Pre BE Codegen", context);
}

void Linker::reportWarnings(const Module &M) {
  const NamedMDNode *Warnings = M.getNamedMetadata(ModuleName::Warnings);
  if (!Warnings)
    return;
  InfoSink Log(mCompileData.infoLog);
  for (const MDNode *Node : Warnings->operands())
    if (auto *Code = mdconst::dyn_extract_or_null<ConstantInt>(Node->getOperand(0)))
      Log.message(InfoSink::Warning, getWarningText(Code->getZExtValue()));
}

} // namespace zcc
