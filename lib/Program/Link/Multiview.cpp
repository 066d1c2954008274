//===- Multiview.cpp - One draw for several views -------------------------===//
//
// The hardware runs the last vertex stage once for each view and gives it the view's
// number. The fragment stage gets that number as a varying, in front of the position, and
// reads the framebuffer's layer of its view.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/LocationField.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Optimizer/Generic/PassRunner.h"
#include "Optimizer/Generic/Passes.h"
#include "Program/Link/Linker.h"
#include "Program/Passes/Passes.h"
#include "Request/CompilerContext.h"
#include "Symbols/Locations.h"
#include "Symbols/NamedConstants.h"
#include "Symbols/ShaderMetaInfo.h"
#include "Symbols/SymbolTables.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Scalar.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

static uint32_t getViewCount(const Module &M) {
  const GlobalVariable *metaGV = findDXMetaInfo(M);
  assert(metaGV && "metaGV bogus Null check");
  return readDXMetaInfoGlobal(metaGV).numViews;
}

// Reads the summary, adds its flags and writes it back; the other fields stay. HasManyPositions is
// added only for a stage that computes all views in one run.
static void markMultiviewStage(Module &M, bool IsExpanded = false) {
  GlobalVariable *metaGV = findDXMetaInfo(M);
  assert(metaGV && "metaGV bogus Null check");
  StageSummary Info = readDXMetaInfoGlobal(metaGV);
  Info.flags |= StageFlag::HasStereoRendering | (IsExpanded ? StageFlag::HasManyPositions : 0);
  writeDXMetaInfoGlobal(*metaGV, Info);
}

//===----------------------------------------------------------------------===//
// The view's number as a varying
//===----------------------------------------------------------------------===//

namespace {
/// A record and the node that it came from.
struct ListedSymbol {
  MDNode *Node = nullptr;
  ZGPUSymbolInfo Info;
};
} // namespace

/// The last variable with this id; without a node when there is none.
static ListedSymbol findSymbol(Module &M, StringRef List, uint32_t Id) {
  ListedSymbol Found;
  if (NamedMDNode *Nodes = M.getNamedMetadata(List))
    for (MDNode *Node : Nodes->operands()) {
      ZGPUSymbolInfo Info;
      ZGPUSymbolInfo::readFromMDNode(Node, Info);
      // Records without a variable are passed over. The search goes on after a match, so a later
      // record replaces an earlier one.
      if (Info.Var && Info.getId() == Id)
        Found = {Node, std::move(Info)};
    }
  return Found;
}

// Changing Info alone doesn't reach the module. A new node is made from it and takes the place of
// the old one in the named lists.
static void rewrite(Module &M, ListedSymbol &Symbol) {
  replaceInNamedLists(M, Symbol.Node, ZGPUSymbolInfo::writeToMDNode(M.getContext(), Symbol.Info));
}

/// Places an input that is the same for the whole triangle. Location counts components.
static void placeFlatInput(Module &M, ListedSymbol &Input, uint32_t Location) {
  // These fields are cleared before the new ones are or-ed in; otherwise bits of the old place
  // would mix with the new. Everything else in the word is kept.
  constexpr uint64_t Replaced = LocationField::Location | 0xFFull << LocationField::VPCPlace |
                                0xFull << LocationField::Interpolation;
  Input.Info.LocationWord =
      (Input.Info.LocationWord & ~Replaced) | LocationField::makeFlatInput(Location);
  Input.Info.Category = LGT_INTERPOLATED_VARYING;
  rewrite(M, Input);
}

/// The view's number takes the place of the position, which moves on. Fragment can be null.
static void placeViewIndexInput(Module &Producer, Module *Fragment) {
  // A fragment shader that doesn't read the view's number needs no room for it, and the outputs
  // stay where they are. With a null Fragment nobody can tell yet, so they move in any case. The
  // number gets the position's location before the loop below changes it.
  ListedSymbol View;
  if (Fragment) {
    View = findSymbol(*Fragment, ModuleName::SymbolsInput, Semantic::ViewId);
    if (!View.Node)
      return;
  }
  ListedSymbol Position = findSymbol(Producer, ModuleName::SymbolsOutput, Semantic::Position);
  if (View.Node)
    placeFlatInput(*Fragment, View, Position.Info.getLocation());
  ListedSymbol PointSize = findSymbol(Producer, ModuleName::SymbolsOutput, Semantic::PointSize);
  for (ListedSymbol *Output : {&Position, &PointSize})
    if (Output->Node) {
      uint64_t &Word = Output->Info.LocationWord;
      Word = LocationField::withLocation(Word, Word + 4);
      rewrite(Producer, *Output);
    }
}

//===----------------------------------------------------------------------===//
// The program
//===----------------------------------------------------------------------===//

static bool hasHardwareViews(const CompileData &Data) {
  // Capturing varyings rules out hardware views. linkMultiview and linkLayeredFramebufferFetch
  // both ask here, so they agree on whether the program has views.
  return Data.EnableHWStereoRendering && getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_MULTIVIEW) &&
         !Data.TFDataVaryingCount;
}

/// Lets the stage compute all views at once, if the request wants that and the shader allows it.
bool Linker::expandViews(Module &M, uint32_t I, uint32_t NumViews, uint32_t ViewMask,
                         Module *Fragment) {
  // False means that the stage still computes one view in each run, and the caller has to deal
  // with the view mask itself.
  if (!mCompileData.EnableMultiPositionOutput && !mCompileData.EnableMode1MultiViewForNonPosition)
    return false;
  ViewExpansionOptions Options;
  Options.NumViews = NumViews;
  Options.ViewMask = ViewMask;
  Options.IsGeometryStage = stages[I].kind == Stage::Geometry;
  Options.IsVertexToFragment =
      mNumInShaders == 2 && stages[I].kind == Stage::Vertex && getNextKind(I) == Stage::Fragment;
  Options.WithVaryings = mCompileData.EnableMode1MultiViewForNonPosition;
  Options.Fragment = Fragment;
  {
    // The expansion runs by itself because its outcome decides what follows: the pass leaves named
    // metadata in the module when it has done its work.
    GpuPassManager PM;
    PM.add(createMultiViewExpansionPass(Options));
    runPasses(PM, M);
  }
  if (!M.getNamedMetadata(ModuleName::EnableMulitplePosition))
    return false;
  // Cleans up after an expansion. Loops are unrolled first, so that indices made from their
  // counters are constants when SROA splits arrays; the later passes remove what has become equal
  // or dead.
  GpuPassManager PM;
  PM.add(createLoopUnrollPass());
  PM.add(createSROAPass());
  PM.add(createEarlyCSEPass());
  PM.add(createDeadCodeEliminationPass());
  PM.add(createCFGSimplificationPass());
  runPasses(PM, M);
  return true;
}

void Linker::linkMultiview() {
  uint32_t FirstKind = stages[0].kind;
  bool EndsWithFragment = stages[mNumInShaders - 1].kind == Stage::Fragment;
  if (!hasHardwareViews(mCompileData) ||
      (FirstKind >= Stage::Compute && FirstKind <= Stage::Mesh) ||
      (stages[0].stage == Stage::Fragment && pipelineLibraryPart &&
       !stages[0].symbols[SymbolKind::PatchInput].empty()))
    return;
  // Parts whose neighbours aren't known take the other road. A library part without a fragment
  // stage stays on this one, which is why Fragment can be null below.
  if (separateStages || (pipelineLibraryPart && EndsWithFragment))
    return linkSeparateMultiview();

  // The stage before the rasteriser says how many views there are.
  if (mNumInShaders == 1 && EndsWithFragment)
    return;
  // The flag counts as 1 or 0. For vertex, geometry and fragment shaders this is 3 - 1 - 1 = 1,
  // the geometry stage; for a lone vertex shader it is 1 - 1 - 0 = 0.
  uint32_t Last = mNumInShaders - 1 - EndsWithFragment;
  LinkedStage &Producer = stages[Last];
  Module *Fragment = EndsWithFragment ? stages[mNumInShaders - 1].module : nullptr;
  // Without views, with more than the chip can do or without a position the program is linked as
  // an ordinary one. Nothing has been changed up to here, so returning is enough.
  uint32_t NumViews = getViewCount(*Producer.module);
  if (!NumViews || NumViews > getChipValue(ChipValue::ZV_MAX_VIEWS) ||
      !findSymbol(*Producer.module, ModuleName::SymbolsOutput, Semantic::Position).Node)
    return;

  isMultiview = true;
  if (isVulkan && mCompileData.EnableFSFovPatching)
    for (uint32_t I = Last; I != mNumInShaders; ++I) {
      indexPerViewArrays(stages[I].updater);
      if (stages[I].binningUpdater.getModule())
        indexPerViewArrays(stages[I].binningUpdater);
    }
  if (Fragment || (pipelineLibraryPart && Producer.kind == Stage::Vertex))
    placeViewIndexInput(*Producer.module, Fragment);

  // The binning variant is a module of its own and needs the same treatment, if there is one. Only
  // the rendering module is expanded together with the fragment shader.
  for (ModuleUpdaterHelper *Updater : {&Producer.updater, &Producer.binningUpdater}) {
    Module *M = Updater->getModule();
    if (!M)
      continue;
    // A driver that names no views wants them all.
    uint32_t ViewMask = isVulkan ? mCompileData.stages[Producer.stage].GLViewMask : 0;
    ViewMask = ViewMask ? ViewMask : ~0u;
    const bool IsExpanded = expandViews(*M, Last, NumViews, ViewMask,
                                        Updater == &Producer.updater ? Fragment : nullptr);
    // An expanded stage has received the mask through its options. One that runs once for each
    // view must suppress the unwanted views in its code, unless the chip masks them itself.
    if (!IsExpanded && isVulkan && !getTargetFeatureFlag(ChipFlag::ZF_MASKS_VIEWS))
      maskPositionByViewMask(*Updater, ViewMask);
    // Comes after the expansion, as the flags depend on whether it took place.
    markMultiviewStage(*M, IsExpanded);
    hasVaryingsPerView =
        readDXMetaInfoGlobal(findDXMetaInfo(*M)).moreFlags & MoreStageFlag::ReplicatesViews;
  }
  // When the last vertex stage takes the view's number as an input, the stage in front has to
  // provide for it. A producer at entry 0 has none, and NoKind keeps stages[Last - 1] from being
  // used.
  uint32_t Before = Last ? stages[Last - 1].kind : NoKind;
  if ((Before == Stage::Vertex || Before == Stage::TessEval) &&
      findSymbol(*Producer.module, ModuleName::SymbolsInput, Semantic::ViewId).Node)
    createViewIndexRead(stages[Last - 1].updater);

  // The hardware gives the view's number, not the driver.
  for (uint32_t I = 0; I != mNumInShaders; ++I)
    keepSymbols(stages[I].symbols, SymbolKind::NamedConstant, [](const GL_SYMBOL &Constant) {
      return !Constant.namedConst || Constant.namedConst->number != NamedConstant::GLViewID;
    });
}

/// The component behind all inputs but the view's number.
static uint32_t getEndOfInputs(const Module &M) {
  // Rounds up to whole locations of four components: an input at component 5 ends at 4 + 4 = 8,
  // one at 8 ends at 12. Without other inputs the result is 0. The list can't be missing, since
  // the caller has found the view's number in it.
  uint32_t End = 0;
  for (const MDNode *Node : M.getNamedMetadata(ModuleName::SymbolsInput)->operands()) {
    ZGPUSymbolInfo Info;
    ZGPUSymbolInfo::readFromMDNode(Node, Info);
    if (Info.Var && Info.getId() != Semantic::ViewId)
      End = std::max<uint32_t>(End, alignDown(Info.getLocation(), 4) + 4);
  }
  return End;
}

/// Each stage is prepared for a partner that isn't there yet.
void Linker::linkSeparateMultiview() {
  // The number of views in the finished program isn't known, so the chip must manage the largest
  // one.
  constexpr uint32_t MostViews = 16; // that an application can ask for
  if (MostViews > getChipValue(ChipValue::ZV_MAX_VIEWS))
    return;
  for (uint32_t I = 0; I != mNumInShaders; ++I)
    for (ModuleUpdaterHelper *Updater : {&stages[I].updater, &stages[I].binningUpdater}) {
      Module *M = Updater->getModule();
      if (!M)
        continue;
      // Stages before the fragments are only marked, not expanded, because expansion wants to know
      // what follows.
      if (stages[I].kind != Stage::Fragment) {
        if (!getViewCount(*M))
          return;
        markMultiviewStage(*M);
      } else {
        ListedSymbol View = findSymbol(*M, ModuleName::SymbolsInput, Semantic::ViewId);
        if (!View.Node)
          return;
        // Separable programs meet at a fixed location, which is turned into components: location 2
        // would be component 8. In a library part the number goes behind all other inputs, so none
        // of them has to move.
        placeFlatInput(*M, View,
                       separateStages ? 4 * *getFixedLocation(BuiltInIndex::ViewIndex)
                                      : getEndOfInputs(*M));
      }
      isMultiview = true;
    }
}

//===----------------------------------------------------------------------===//
// Reading the framebuffer
//===----------------------------------------------------------------------===//

/// What the shaders of OpenGL ES say themselves.
static uint32_t getProgramViewCount(const Module &M) {
  // The words start at zero, so a module without this metadata counts as one without views.
  const NamedMDNode *List = M.getNamedMetadata(ModuleName::ShaderData);
  uint32_t Words[3] = {};
  if (List && List->getNumOperands())
    readMetaWords(getConstantOperand(List->getOperand(0), 0), Words);
  return Words[1];
}

// True also means that there was nothing to do; false comes only with an error in the log. Vulkan
// takes the number of views from the request, OpenGL ES from the program's first module.
bool Linker::linkLayeredFramebufferFetch(uint32_t I) {
  if (stages[I].kind != Stage::Fragment || (separateStages && !isVulkan) ||
      (isVulkan && (!mCompileData.ABOpcode || pipelineLibraryPart)))
    return true;
  const Module &First = *stages[0].module;
  uint32_t NumViews = isVulkan ? mCompileData.NumViews : getProgramViewCount(First);
  bool HasViews = NumViews && hasHardwareViews(mCompileData) &&
                  NumViews <= getChipValue(ChipValue::ZV_MAX_VIEWS);
  bool HasGeometry = I && stages[I - 1].kind == Stage::Geometry;
  if (!HasViews && !HasGeometry)
    return true;

  ModuleUpdaterHelper &Updater = stages[I].updater;
  // The reads are collected before views and geometry are checked against each other, so that
  // combination is an error only if the shader reads the framebuffer.
  SmallVector<CallInst *, 4> Reads = collectFramebufferFetchSamples(*stages[I].module);
  if (Reads.empty())
    return true;
  if (HasViews && HasGeometry) {
    addError("Error: MultiView is Enabled  and GS is present in Pipeline \n");
    return false;
  }
  // Without views there must be a geometry stage, or the function would have returned above, so
  // stages[I - 1] exists. If that stage doesn't write a layer, the reads stay as they are.
  if (HasViews)
    patchFramebufferFetchWithViewId(Updater, Reads);
  else if ((fetchesByLayer = writesLayerOutput(*stages[I - 1].module)))
    patchFramebufferFetchWithLayer(Updater, Reads);
  else
    return true;
  // The patched reads choose a layer, so the sampler's record has to name an array texture as
  // well.
  if (!isVulkan)
    for (GL_SYMBOL &Sampler : stages[I].symbols[SymbolKind::Sampler])
      if (Sampler.has(RecordFlag::SamplerForFramebufferFetch))
        Sampler.dataType = DriverType::GL_SAMPLER_2D_ARRAY;
  return true;
}

} // namespace zcc
