//===- GenerateStages.cpp - Code for every stage of a program -------------===//
//
// From the last stage to the first, and for each the rendering variant before the
// binning variant: the constants that one stage leaves are there for the next ones.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Program/Link/ConstantLimits.h"
#include "Program/Link/Linker.h"
#include "Request/CompilerContext.h"
#include "Symbols/SymbolTables.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

// Turns the linked stages into machine code and exports the program. generateStages finishes the
// work on whole modules, computes the constant budgets and then calls generateStage for each stage
// and variant, which sets up a compiler, limits its constants, generates or assembles the code and
// exports the result. The budgets are the state that passes from one call to the next: a rendering
// variant takes its share after its export, and limitConstants writes what is left into the next
// module. A result other than 0 ends the link at once.
constexpr uint32_t MostConstants = 512;
void setConstantStoreLimit(Module &M, uint32_t Limit) {
  setNamedInt(M, ModuleName::ConstantStoreLimits, std::min(Limit, MostConstants));
}
void setPreloadConstantLimit(Module &M, uint32_t Limit) {
  setNamedInt(M, ModuleName::HlsqPreloadConstantLimit, std::min(Limit, MostConstants));
}

uint32_t Linker::generateStages() {
  adaptFragmentStage();
  runPreCodegenPipeline();
  passConstantColors();
  // From here on nothing may look for buffer records in these tables. The records of other kinds
  // stay, and the tables themselves are still passed to exportStageResult.
  if (isVulkan)
    for (uint32_t I = 0; I != mNumInShaders; ++I)
      freeStageSymbolTables(stages[I].symbols, kindBit(SymbolKind::BufferBlock) |
                                                   kindBit(SymbolKind::BufferSubElement) |
                                                   kindBit(SymbolKind::BufferBlockArray));

  ConstantBudgets Budgets;
  if (uint32_t Failure = computeConstantLimits(Budgets))
    return Failure;
  // One constant is held back for each profiled stage before any code exists, so that the stages
  // generated first can't use it up. generateStage gives it back when the stage's own turn comes.
  // With two profiled stages, the first one generated still finds one held for the other.
  if (mCompileData.IsDynamicConstRange)
    for (uint32_t I = 0; I != mNumInShaders; ++I)
      if (isProfiled(I))
        Budgets.reserve(1);
  // A driver that can't have any has told no layouts.
  if (mCompileData.getReplacementShadersInfo(replacementShaders) & ~Result::Missing) {
    addError("Error: the list of replacement shaders can't be read\n");
    return LinkResult::Failure;
  }
  // I-- > 0 tests before it decrements, so the unsigned counter ends after stage 0 without being
  // used wrapped. The rendering variant has to go first: mapBinningRegisters needs its object
  // while the binning module is still in its slot.
  for (uint32_t I = mNumInShaders; I-- > 0;)
    for (bool IsBinning : {false, true})
      if (uint32_t Failure = generateStage(I, IsBinning, Budgets))
        return Failure;
  mCompileData.currentStage = NoStage;
  return exportProgram();
}

/// Instrumented code needs a constant of its own: where the profile is.
bool Linker::isProfiled(uint32_t I) const {
  return getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_SHADER_PROFILING) &&
         mCompileData.stages[stages[I].stage].ShaderProfileFlags;
}

/// The assembly text that the request has for a slot, or nothing.
StringRef Linker::getReplacementText(uint32_t Slot) const {
  // The first entry for the slot that has text wins; entries without data are passed over.
  for (const ReplacementShader &Shader : replacementShaders.pReplacementShaders)
    if (Shader.shaderType == Slot && !Shader.data.empty())
      return {Shader.data.data(), Shader.data.size()};
  return {};
}

// Generates one variant of one stage and leaves its compiler in shaders. The compiler has to know
// its neighbours, its variant and its shader data before the limits are set and code is generated.
uint32_t Linker::generateStage(uint32_t I, bool IsBinning, ConstantBudgets &Budgets) {
  LinkedStage &Entry = stages[I];
  uint32_t SlotNumber = stageSlot(Entry.stage, IsBinning);
  CompileSlot &Slot = mCompileData.slots[SlotNumber];
  // Not every stage has both variants; an empty slot is no failure.
  if (!Slot.module)
    return 0;
  Module &M = *Slot.module;

  std::unique_ptr<Compiler> Shader = createCompiler(Entry.kind, Entry.stage);
  mCompileData.currentStage = Entry.stage;
  // M stays in use below although the compiler now holds the module, so the compiler must keep it
  // until the end of this method.
  Shader->setModule(takeModule(M));
  Shader->nextStage = I + 1 == mNumInShaders ? uint32_t(Stage::None) : stages[I + 1].stage;
  Shader->fragmentSeparable = separateStages || getNextKind(0) == Stage::TessControl;
  Shader->hasCullFromEnd = separateStages || pipelineLibraryPart;
  Shader->isBinning = IsBinning;
  Shader->readShaderData();
  if (Entry.kind == Stage::Vertex)
    (IsBinning ? Entry.binningUpdater : Entry.updater).addDummyVertexIdInput();
  // Has to come before limitConstants, or the stage would be denied the constant that was held for
  // it. Only the rendering variant does this, so each reservation is given back once.
  if (!IsBinning && mCompileData.IsDynamicConstRange && isProfiled(I))
    Budgets.reserve(-1); // it was kept for this stage
  limitConstants(M, I, IsBinning, Budgets);
  if (isTransformFeedbackStage(M, I)) {
    Shader->setTransformFeedbackInfo(tfBuffers);
    if (uint32_t Failure = Shader->setupTransformFeedback(&transformFeedbackRecord))
      return Failure;
  }
  if (M.getNamedMetadata(ModuleName::HasImageVectorizationViaGather4x))
    mCompileData.program.vectorizesImagesViaGather4x = true;
  collectResourceUsage(M, IsBinning);
  if (!inputAttachments.empty()) {
    NamedMDNode *List = M.getOrInsertNamedMetadata(ModuleName::InputTargetInfo);
    // Each place becomes an operand of its own in the module's list. The member is cleared
    // afterwards, or the next variant would get these places as well.
    for (const InputAttachmentPlace &Place : inputAttachments)
      List->addOperand(MDNode::get(
          M.getContext(), ConstantAsMetadata::get(ConstantDataVector::get(M.getContext(), Place))));
    inputAttachments.clear();
  }
  setNamedInt(M, ModuleName::BalanceMode, mCompileData.IntrBalancingMode);
  if (mCompileData.EnableAggressiveUgprPromotion)
    M.addModuleFlag(Module::Override, ModuleName::PromotesAggressively, 1);

  // Replacement text takes the place of code generation only; limits, metadata and export are the
  // same for both. assembleCode returns true when it fails.
  if (StringRef Text = getReplacementText(SlotNumber); Text.empty()) {
    if (uint32_t Failure = Shader->generateCode())
      return Failure;
  } else if (Shader->assembleCode(Text)) {
    addError("Error: the assembly text for slot " + Twine(SlotNumber) + " isn't correct\n");
    return 1;
  }
  if (uint32_t Failure =
          Shader->exportStageResult(IsBinning ? &Entry.binningSymbols : &Entry.symbols, SlotNumber))
    return Failure;
  // Needs the finished object, so it follows the export. Binning variants take nothing from the
  // budget.
  if (!IsBinning && mCompileData.IsDynamicConstRange)
    Budgets.take(Slot.getObject());
  // Relies on the binning slot lying directly behind the rendering slot. The registers are mapped
  // before the compiler lets go of the rendering module, which is read here once more.
  Module *Binning = IsBinning ? nullptr : mCompileData.slots[SlotNumber + 1].module;
  if (Binning && mCompileData.EnableSingleCommandStreamBinning)
    if (uint32_t Failure = mapBinningRegisters(*Binning, *Shader->getModule(), Slot.getObject()))
      return Failure;
  Slot.module = nullptr;
  Shader->setModule(nullptr);
  shaders.push_back(std::move(Shader));
  return 0;
}

/// Without a shared budget every stage has the whole store, less what its own constants take.
void Linker::limitConstants(Module &M, uint32_t I, bool IsBinning, const ConstantBudgets &Budgets) {
  bool IsShared = mCompileData.IsDynamicConstRange;
  uint32_t SharedConstants =
      M.getNamedMetadata(ModuleName::EnableSharedConstant) ? Budgets.sharedBase[I] / 16 : 0;
  uint32_t Store = Budgets.store, Preload = Budgets.preload;
  // Binning doesn't draw on what the stages have left: with one command stream it gets the two
  // budgets named Before, otherwise the whole ones.
  if (IsBinning) {
    bool OneStream = mCompileData.EnableSingleCommandStreamBinning;
    Store = OneStream ? Budgets.storeBefore : Budgets.wholeStore;
    Preload = OneStream ? Budgets.preloadBefore : Budgets.wholePreload;
  } else if (!IsShared) {
    // A lone compute stage shares its memory with the constants.
    std::optional<uint32_t> Present = getNamedInt(M, ModuleName::ConstantStoreLimits);
    // This can only lower a limit that is already there: with a store of 256, a limit of 512
    // becomes 256 and one of 128 stays. Other rendering variants without a shared budget keep the
    // limits they came with.
    if (Budgets.isLoneCompute && Present && Store < *Present)
      setConstantStoreLimit(M, Store);
    return;
  }
  // Taking the smaller value keeps the unsigned difference from wrapping: a store of 100 less 120
  // shared constants gives 0.
  Store -= std::min(Store, SharedConstants);
  const Workarounds Faults = getTargetFeatures().getWorkarounds();
  // Some chips need a lower limit for a vertex stage that is followed directly by the fragment
  // stage. With separate stages the follower isn't fixed, so the limit holds there too. A store of
  // 512 becomes 508, and one of 300 stays.
  if (!IsBinning && stages[I].kind == Stage::Vertex && Faults.VertexConstLimit508() &&
      (separateStages || getNextKind(I) == Stage::Fragment)) {
    Store = std::min(Store, 508u);
    Preload = std::min(Preload, 508u);
  }
  setConstantStoreLimit(M, Store);
  setPreloadConstantLimit(M, Preload);
}

} // namespace zcc
