//===- DoLinking.cpp - The stages grow together ---------------------------===//
//
// First every stage is prepared by itself: accesses to its inputs and outputs become
// registers. Then the stages are linked, from the last to the first, since what a stage
// must write depends on what the next one still reads. At the end uniforms get their
// places, and vertex stages their variant for the binning pass.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassTimers.h"
#include "Optimizer/Generic/PassRunner.h"
#include "Optimizer/Generic/Passes.h"
#include "Optimizer/Pipeline/PassPipelineBuilder.h"
#include "Optimizer/Transpose/Passes.h"
#include "Program/Link/Linker.h"
#include "Program/Mesh/MeshVaryings.h"
#include "Program/Passes/Passes.h"
#include "Program/Stages/ArrayRegisters.h"
#include "Program/Stages/ModuleDumps.h"
#include "Program/Stages/StepTimer.h"
#include "Request/CompilerContext.h"
#include "Request/Trust.h"
#include "Symbols/Locations.h"
#include "Symbols/SymbolTables.h"
#include "llvm/Analysis/CFG.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/InstCombine/InstCombine.h"
#include "llvm/Transforms/Scalar.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

/// Vertex shaders always have gl_PointSize. The blocks of the next stages have it by an extension.
static void removeUnreadPointSize(StageSymbolTable &Producer, const StageSymbolTable &Consumer) {
  auto IsPointSize = [](const GL_SYMBOL &Symbol) {
    return Symbol.symbolID == BuiltInIndex::PointSize;
  };
  if (any_of(Consumer[SymbolKind::BuiltInInput], IsPointSize))
    return;
  for (GL_SYMBOL &Output : Producer[SymbolKind::BuiltInOutput])
    if (IsPointSize(Output) && !Output.ioBlockName)
      Output.flags &= ~uint64_t(RecordFlag::IOBlock);
}

uint32_t Linker::doLinking() {
  for (uint32_t I = 0; I != mNumInShaders; ++I) {
    prepareStage(I);
    if (!linkLayeredFramebufferFetch(I))
      return LinkResult::Failure;
  }
  if (isFragmentStageRemovable())
    --mNumInShaders;
  for (uint32_t I = mNumInShaders; I-- > 0;)
    if (uint32_t Failure = linkPreparedStage(I))
      return Failure;
  finishStages();
  createBinningVariants();
  linkMultiview();
  return 0;
}

//===----------------------------------------------------------------------===//
// A stage by itself
//===----------------------------------------------------------------------===//

void Linker::prepareStage(uint32_t I) {
  LinkedStage &Entry = stages[I];
  Module &M = *Entry.module;
  if (Entry.kind == Stage::TessEval)
    completeDomainMetaInfo(I);
  if (!separateStages) {
    refreshUsage(I, SymbolKind::Input);
    refreshUsage(I, SymbolKind::Output);
    if (Entry.kind == Stage::TessControl)
      refreshUsage(I, SymbolKind::PatchOutput);
    if (Entry.kind == Stage::TessEval)
      refreshUsage(I, SymbolKind::PatchInput);
  }

  GpuPassManager PM;
  PM.add(createOptimizeNamedPointerIOPass(Entry.kind));
  // A stage that doesn't know the next one writes as if that were a fragment shader.
  const bool MayHaveFragmentsNext =
      getNextKind(I) == NoKind && (pipelineLibraryPart || (isVulkan && separateStages)) &&
      Entry.kind != Stage::Fragment && Entry.kind != Stage::TessControl;
  const bool WritesVaryings = Entry.kind == Stage::Mesh || getNextKind(I) == Stage::Fragment ||
                              MayHaveFragmentsNext || (isVulkan && isTransformFeedbackStage(M, I));
  constexpr uint32_t NotInVaryings = 16 | 64, NotInAttributes = 64; // integers of so many bits
  PM.add(createLowerInt64InputOutputPass(Entry.updater, Entry.symbols,
                                         Entry.kind == Stage::Fragment ? NotInVaryings
                                         : Entry.kind == Stage::Vertex ? NotInAttributes
                                                                       : 0,
                                         WritesVaryings ? NotInVaryings : 0));
  PM.add(createRemoveRedundantFencesPass());
  if (Pass *Patcher = createPatcher(I))
    PM.add(Patcher);
  PM.add(createSetupZGPUIntrinsicsPass(Entry.kind, Entry.updater));
  runPasses(PM, M);

  if (Entry.kind == Stage::Vertex)
    addPositionOutput(Entry.symbols, false, false);
  addSampleMaskInput(I);
  if (Entry.kind == Stage::TessEval) {
    GpuPassManager Combiner;
    Combiner.add(createInstructionCombiningPass());
    runPasses(Combiner, M);
  }
  if (mCompileData.ShaderDumpFlags & DumpFlag::Modules)
    dumpModuleBitcode(M, getDumpSuffix(mCompileData, "-setup"));
  if (!isVulkan && I + 1 != mNumInShaders)
    removeUnreadPointSize(Entry.symbols, stages[I + 1].symbols);
  if (Entry.kind <= Stage::TessEval)
    Entry.updater.writePerVertexLayout(Entry.symbols, SymbolKind::BuiltInOutput, separateStages);
  if (Entry.kind >= Stage::TessControl && Entry.kind <= Stage::Geometry)
    Entry.updater.writePerVertexLayout(Entry.symbols, SymbolKind::BuiltInInput, separateStages);
}

void Linker::refreshUsage(uint32_t I, uint32_t Kind) {
  updateSymbolUsageFromModule(*stages[I].module, stages[I].symbols, Kind, false,
                              Kind == SymbolKind::Output ? &transformFeedbackRecord : nullptr);
}

//===----------------------------------------------------------------------===//
// A stage and its successor
//===----------------------------------------------------------------------===//

uint32_t Linker::linkPreparedStage(uint32_t I) {
  LinkedStage &Entry = stages[I];
  CompileSlot &Slot = mCompileData.slots[stageSlot(Entry.stage)];
  TimeRegion Timing(getPassTimer("Linker - Do Linking"));
  StepTimer Statistics(Slot.compileStatistics);
  ContextSlotScope Scope(Entry.module->getContext(), ContextSlot::StepStatistics,
                         Slot.compileStatistics);

  tfWritesPosition = tfWritesPointSize = false;
  if (isTransformFeedbackStage(*Entry.module, I)) {
    transformFeedbackRecord.clear();
    if (uint32_t Failure = linkTransformFeedback(I))
      return Failure;
  }

  const bool IsVulkanFragment = isVulkan && Entry.kind == Stage::Fragment;
  bool HasLostOutputs = false;
  if (I + 1 == mNumInShaders && isVertexOnly() && !separateStages &&
      !mCompileData.DisableOutputOptimizationForPSO) {
    keepOnlyCapturedOutputs(Entry);
    HasLostOutputs = true;
  } else if (IsVulkanFragment) {
    HasLostOutputs = removeDisabledColorOutputs(Entry);
  }

  LinkedInterface Interface;
  uint32_t Failure = linkStage(I, Interface);
  Slot.module = Entry.module;
  Slot.symbols = &Entry.symbols;
  if (Failure)
    return Failure;
  if (IsVulkanFragment && !pipelineLibraryPart)
    HasLostOutputs |= remapColorOutputs(Entry);
  if (!separateStages)
    dropUnneededPrimitiveIdReservation(I);

  {
    TimeRegion GlueTiming(getPassTimer("Linker - Glue Code"));
    if (uint32_t GlueFailure = Entry.updater.insertGlueCode(
            Entry.symbols, getNextKind(I), Interface.vertexSize, separateStages,
            getTargetFeatureFlag(ChipFlag::ZF_STAGE_INPUTS_IN_LOCAL_MEMORY)))
      return GlueFailure;
  }
  if (uint32_t MeshFailure = placeMeshInterface(I))
    return MeshFailure;
  forgetChosenLocations(I);
  if (Interface.anyRemoved || HasLostOutputs ||
      Entry.module->getNamedMetadata(ModuleName::HasSpecConst)) {
    cleanUpLinkedModule(Entry);
    // What only served the outputs that are gone needs no output of the stage before.
    GpuPassManager PM;
    PM.add(createOptimizeNamedPointerIOPass(Entry.kind));
    runPasses(PM, *Entry.module);
  }
  if (!separateStages) {
    refreshUsage(I, SymbolKind::Output);
    if (Entry.kind == Stage::Mesh || Entry.kind == Stage::TessControl)
      refreshUsage(I, SymbolKind::PatchOutput);
    if (I + 1 != mNumInShaders) {
      refreshUsage(I + 1, SymbolKind::Input);
      if (getNextKind(I) == Stage::TessEval || stages[I + 1].stage == Stage::MeshFragment)
        refreshUsage(I + 1, SymbolKind::PatchInput);
    }
  }
  return 0;
}

/// What a mesh shader writes and its fragment shader reads, which may not know each other yet.
uint32_t Linker::placeMeshInterface(uint32_t I) {
  LinkedStage &Entry = stages[I];
  const bool IsLast = I + 1 == mNumInShaders;
  const MeshInterface Own = {&Entry.updater, &Entry.symbols};
  if (Entry.kind == Stage::Fragment && !I) // its mesh shader is in another program
    pipelineLibraryPart ? placePrimitiveInputsByLocation(Own) : readSeparatePrimitives(Own);
  if (Entry.kind != Stage::Mesh)
    return 0;

  if (!IsLast) {
    layoutMeshOutputs(Own, {&stages[I + 1].updater, &stages[I + 1].symbols});
  } else if (pipelineLibraryPart) {
    layoutMeshOutputsByLocation(Own);
  } else if (!separateStages) {
    layoutMeshOutputs(Own, {});
  } else if (StringRef Unplaced = layoutSeparateMeshOutputs(Own); !Unplaced.empty()) {
    reportLinkError(LinkStatus::ExceedsMaximum, "output", Unplaced);
    addError("Error: Linking failed.");
    return LinkResult::Failure;
  }
  return 0;
}

/// The driver sees only the locations that the shader itself has given.
void Linker::forgetChosenLocations(uint32_t I) {
  auto Forget = [&](uint32_t Entry, uint32_t Kind) {
    resetUndeclaredLocations(stages[Entry].symbols[Kind]);
  };
  auto IsGraphics = [](uint32_t Kind) { return Kind <= Stage::Geometry; };
  uint32_t Kind = stages[I].kind, Next = getNextKind(I);
  if (IsGraphics(Kind))
    Forget(I, SymbolKind::Output);
  if (I == 0 && (Kind == Stage::Fragment || (IsGraphics(Kind) && Kind != Stage::Vertex)))
    Forget(I, SymbolKind::Input);
  if (I + 1 != mNumInShaders && (Next == Stage::Fragment || IsGraphics(Next)))
    Forget(I + 1, SymbolKind::Input);
  if (Kind == Stage::TessControl)
    Forget(I, SymbolKind::PatchOutput);
  if (Kind == Stage::TessEval)
    Forget(I, SymbolKind::PatchInput);
  if (Kind == Stage::Vertex || Kind == Stage::TessEval || Kind == Stage::Geometry)
    Forget(I, SymbolKind::BuiltInOutput);
  if (Kind == Stage::Fragment)
    Forget(I, SymbolKind::BuiltInInput);
}

/// Does `main` have a loop that the clean-up could delete?
static bool mainHasLoop(const Module &M) {
  const Function *Main = M.getFunction(ModuleName::Main);
  assert(Main && "No Main Function Exist");
  SmallVector<std::pair<const BasicBlock *, const BasicBlock *>, 8> BackEdges;
  FindFunctionBackedges(*Main, BackEdges);
  return !BackEdges.empty();
}

void Linker::cleanUpLinkedModule(LinkedStage &Entry) {
  Module &M = *Entry.module;
  GpuPassManager PM;
  const bool HasLoop = mainHasLoop(M);
  if (M.getNamedMetadata(ModuleName::HasSpecConst)) {
    addConstantSpecialization(PM, mCompileData.lists.specializationElements, isVulkan);
    PM.add(createMemoryAccessTransposePass());
    PM.add(createThreadJumpsPass());
    if (HasLoop) {
      const StageOptions &Options = mCompileData.stages[Entry.stage];
      PassPipelineBuilder Builder;
      Builder.IsUntrusted = isUntrusted(mCompileData, Options);
      Builder.ArrayRegisters = getArrayRegisters(Options, M);
      PassPlan Unrolling;
      Builder.populateUnrolling(Unrolling);
      Unrolling.addTo(PM);
    }
    PM.add(createUnreachedBlocksPass());
    PM.add(createGpuConstantPropagationPass());
    PM.add(createInstructionCombiningPass());
    PM.add(createThawValuesPass());
  }
  if (HasLoop) {
    PM.add(createDeadCodeEliminationPass());
    PM.add(createLoopDeletionPass());
  }
  PM.add(createDeadCodePass());
  PM.add(createCFGSimplificationPass());
  runPasses(PM, M);
}

//===----------------------------------------------------------------------===//
// All stages
//===----------------------------------------------------------------------===//

void Linker::finishStages() {
  if (languageVersionClass <= 1 && !separateStages)
    refreshUsage(0, SymbolKind::Input);
  for (uint32_t I = 0; I != mNumInShaders; ++I) {
    LinkedStage &Entry = stages[I];
    addStageNamedConstants(I);
    Entry.updater.layoutDefaultUniformBlock(Entry.constantBuffers);
    applyConstantBufferLocations(I);
  }
  for (uint32_t I = 0; I != mNumInShaders; ++I)
    keepSymbols(stages[I].symbols, SymbolKind::UniformBlock,
                [](const GL_SYMBOL &Block) { return !Block.isChosenBlock(); });
}

void Linker::dropUnneededPrimitiveIdReservation(uint32_t I) {
  constexpr StringLiteral Reservation = ModuleName::NeedReservePrimitiveID;
  Module &M = *stages[I].module;
  uint32_t Kind = stages[I].kind, Next = getNextKind(I);
  if (Kind > Stage::TessEval || I + 1 == mNumInShaders || pipelineLibraryPart ||
      ModuleUpdaterHelper::hasDXMetaFlag(M))
    return;
  auto Reads = [&](uint32_t Entry) {
    return Entry < mNumInShaders && ModuleUpdaterHelper::hasDXMetaFlag(*stages[Entry].module);
  };
  bool IsNeeded = false;
  switch (Kind) {
  case Stage::TessControl:
    IsNeeded = Reads(I + 1) || Reads(I + 2);
    break;
  case Stage::Vertex:
    IsNeeded = (Next == Stage::TessControl || Next == Stage::Geometry) &&
               (Reads(I + 1) || stages[I + 1].module->getNamedMetadata(Reservation));
    break;
  case Stage::TessEval:
    IsNeeded = Next == Stage::Geometry && Reads(I + 1);
    break;
  }
  if (!IsNeeded)
    if (NamedMDNode *List = M.getNamedMetadata(Reservation))
      M.eraseNamedMetadata(List);
}

} // namespace zcc
