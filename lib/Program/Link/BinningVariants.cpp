//===- BinningVariants.cpp - A cheaper copy of the vertex stages ----------===//
//
// A frame is drawn tile by tile. Before that a binning pass finds out which triangles
// touch which tile, and only needs positions. It runs copies of the stages before the
// rasteriser, from which everything else is removed:
//
//   vertex shader     position, uv, normal     =>     position
//
// Where that wouldn't save anything the shader itself serves both passes.
//
//===----------------------------------------------------------------------===//

#include "Foundation/ModuleNames.h"
#include "Foundation/PassTimers.h"
#include "Optimizer/Generic/PassRunner.h"
#include "Optimizer/Generic/Passes.h"
#include "Program/Link/Linker.h"
#include "Program/Passes/Passes.h"
#include "Request/CompilerContext.h"
#include "Symbols/Locations.h"
#include "Symbols/SymbolTables.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Scalar.h"
#include "llvm/Transforms/Utils/Cloning.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

//===----------------------------------------------------------------------===//
// Is a variant worth it?
//===----------------------------------------------------------------------===//

/// How many locations these variables take.
static uint32_t countLocations(ArrayRef<GL_SYMBOL> Symbols) {
  uint32_t Count = 0;
  for (const GL_SYMBOL &Symbol : Symbols)
    Count += Symbol.numLocations;
  return Count;
}

/// Nothing is drawn, so there is nothing that the variant could leave out.
bool Linker::isVertexOnly() const {
  uint32_t Last = stages[mNumInShaders - 1].kind;
  return isVulkan && !pipelineLibraryPart && Last != Stage::Fragment && Last != Stage::Compute;
}

bool Linker::hasTessellationVariants() const {
  auto IsAskedFor = [&](uint32_t I) {
    return mCompileData.stages[stages[I].stage].EnableTessellationBinning;
  };
  return mNumInShaders == 4 && stages[2].kind == Stage::TessEval && IsAskedFor(0) &&
         IsAskedFor(2) && mCompileData.stages[stages[2].stage].EnableBinningShader;
}

void Linker::createBinningVariants() {
  LinkedStage &First = stages[0];
  const StageOptions &Options = mCompileData.stages[First.stage];
  bool IsForced = mCompileData.ForceBinningShader;
  auto GetCaptures = [&](uint32_t I) {
    return isTransformFeedbackStage(*stages[I].module, I) ? &transformFeedbackRecord : nullptr;
  };
  auto MarkAsReused = [&](uint32_t I) {
    stages[I].module->getOrInsertNamedMetadata(ModuleName::RenderSameAsBinning);
  };

  if (hasTessellationVariants()) {
    bool IsCheaper = stripNonPositionOutputs(stages[2].updater, GetCaptures(2), false);
    for (uint32_t I = 3; I-- > 0;) // each variant must know what the next one reads
      if (IsForced || (IsCheaper && !isVertexOnly()))
        createBinningVariant(I, true);
      else
        MarkAsReused(I);
    return;
  }
  bool IsTessellation = First.kind == Stage::TessControl || First.kind == Stage::TessEval;
  if (!Options.EnableBinningShader ||
      !(First.kind == Stage::Vertex || (IsTessellation && Options.EnableTessellationBinning)))
    return;
  StageSize Size = {countLocations(First.symbols[SymbolKind::Input]),
                    countLocations(First.symbols[SymbolKind::Output]),
                    uint32_t(First.symbols[SymbolKind::BuiltInOutput].size())};
  if (IsForced ||
      (!isVertexOnly() && !isRenderSameAsBinning(First.updater, GetCaptures(0), Size,
                                                 mCompileData.DisableReuseSimpleVSAsBS)))
    createBinningVariant(0, false);
  else
    MarkAsReused(0);
}

//===----------------------------------------------------------------------===//
// Making it
//===----------------------------------------------------------------------===//

/// A copy of the stage's module, with a symbol table of its own.
Module &Linker::cloneForBinning(uint32_t I) {
  LinkedStage &Entry = stages[I];
  bool IsCaptured = isTransformFeedbackStage(*Entry.module, I);
  copyStageSymbolTables(Entry.binningSymbols, Entry.symbols,
                        kindBit(SymbolKind::Input) | kindBit(SymbolKind::Output) |
                            kindBit(SymbolKind::BuiltInInput) | kindBit(SymbolKind::BuiltInOutput));
  addPositionOutput(Entry.binningSymbols, true, IsCaptured);

  TimeRegion Timing(getPassTimer("Binning - clone module"));
  modules.push_back(CloneModule(*Entry.module));
  Module &Clone = *modules.back();
  Clone.getOrInsertNamedMetadata(ModuleName::Binning);
  CompileSlot &Slot = mCompileData.slots[stageSlot(Entry.stage, true)];
  Slot.module = &Clone;
  Slot.symbols = &Entry.binningSymbols;
  return Clone;
}

void Linker::createBinningVariant(uint32_t I, bool IsTessellated) {
  LinkedStage &Entry = stages[I];
  Module &Clone = cloneForBinning(I);
  ModuleUpdaterHelper &Updater = Entry.binningUpdater;
  Updater.initialize(&Clone, &mCompileData, Entry.kind, Entry.stage, isVulkan);
  CaptureMap *Captures = isTransformFeedbackStage(Clone, I) ? &transformFeedbackRecord : nullptr;

  bool HasChanged = false, OnlyPosition = false;
  if (Entry.kind == Stage::TessControl) {
    HasChanged = stripOutputsUnreadByTES(Updater, stages[I + 1].binningUpdater);
  } else if (Entry.kind == Stage::Vertex && IsTessellated) {
    HasChanged = stripOutputsUnreadByTCS(Updater, stages[I + 1].binningUpdater);
  } else if (Entry.kind == Stage::Vertex || IsTessellated) {
    HasChanged = stripNonPositionOutputs(Updater, Captures, true);
    OnlyPosition = true;
  }
  if (HasChanged) {
    GpuPassManager PM;
    PM.add(createEarlyCSEPass());
    PM.add(createDeadCodePass());
    PM.add(createLoopDeletionPass());
    PM.add(
        createOptimizeNamedPointerIOPass(Entry.kind)); // the stage before writes only what is left
    runPasses(PM, Clone);
  }

  updateSymbolUsageFromModule(Clone, Entry.binningSymbols, SymbolKind::Input, false, nullptr);
  updateSymbolUsageFromModule(Clone, Entry.binningSymbols, SymbolKind::Output, false, Captures);
  bool CapturesPosition =
      Captures && any_of(*Captures, [](const auto &Capture) {
        return Capture.second.symbol && Capture.second.symbol->has(RecordFlag::FixedFunction);
      });
  if (OnlyPosition && !CapturesPosition)
    relocateBuiltInOutputs(Updater, Entry.binningSymbols);
}

} // namespace zcc
