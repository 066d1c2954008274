//===- FragmentStage.cpp - What the fragment stage learns of the program --===//

#include "Analysis/GpuPredicates.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/SymbolInfo.h"
#include "Foundation/SymbolLookups.h"
#include "Program/Link/Linker.h"
#include "Request/CompileData.h"
#include "Request/StructuredOptions.h"
#include "Symbols/Locations.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include <map>

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

/// Some chips need a sample mask when the stage before chooses how finely pixels are shaded.
void Linker::addSampleMaskInput(uint32_t I) {
  constexpr unsigned ShadingRateOutput = 217;
  if (stages[I].kind != Stage::Fragment || !I ||
      !getTargetFeatures().getWorkarounds().has(Workaround::DummySampleMaskInput))
    return;
  // Index I - 1 is valid because the test above has already returned for the first stage. A
  // missing list of outputs counts as a stage that doesn't write the shading rate.
  const NamedMDNode *Outputs = stages[I - 1].module->getNamedMetadata(ModuleName::SymbolsOutput);
  if (stages[I].module->getNamedMetadata(ModuleName::DummySamplemaskin) || pipelineLibraryPart ||
      (Outputs && findSymbolGlobalById(Outputs, ShadingRateOutput)))
    addDummySampleMaskInput(stages[I].updater);
}

// Works on the last linked stage and does nothing if that isn't a fragment stage. There must be at
// least one stage, or the index would wrap. generateStages calls this before
// runPreCodegenPipeline, so that pipeline already sees the changed inputs and outputs.
void Linker::adaptFragmentStage() {
  LinkedStage &Last = stages[mNumInShaders - 1];
  if (Last.kind != Stage::Fragment)
    return;
  // A fragment stage that is linked alone has no stage in front of it, hence the null pointer.
  // With three stages the updater passed is that of stages[1].
  if (isVulkan)
    lowerAttributeAtVertex(Last.updater,
                           mNumInShaders > 1 ? &stages[mNumInShaders - 2].updater : nullptr,
                           Last.symbols, primitiveTypeCode);
  if (isVulkan && mCompileData.EnableSwizzleforYUVAttachement)
    swizzleColorOutput(*Last.module, Last.symbols);
  if (!mCompileData.ForceMediumpPrecision && !mCompileData.ConvertFullpToHalfp)
    widenConvertedOutputs(Last.updater, /*HasOwnHalves=*/isVulkan);
}

/// The driver can write colours that don't depend on anything without running the shader.
void Linker::passConstantColors() {
  LinkedStage &Last = stages[mNumInShaders - 1];
  if (isVulkan || Last.kind != Stage::Fragment)
    return;
  // These are the options in entry 0 of the request, not those of the fragment stage.
  const StageOptions &First = mCompileData.stages[0];
  bool CanBypass = getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CONST_COLOR_BYPASS) &&
                   mCompileData.EnableConstColorBypass;
  bool InPreamble = getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CONST_OUTPUTS) &&
                    First.EnableAliasRT && First.EnableEarlyPreamble;
  // Widening has to come before the call below, which looks for constant colours in the module as
  // it then stands. The recording itself depends on neither of the two ways.
  if (languageVersionClass && (CanBypass || InPreamble))
    widenSingleHalfOutput(Last.updater);
  recordConstantColorOutputs(*Last.module);
}

//===----------------------------------------------------------------------===//
// Outputs that go nowhere
//===----------------------------------------------------------------------===//

/// Calls Visit for each colour output with its location.
static void visitColorOutputs(LinkedStage &Entry,
                              function_ref<void(MDNode *, ZGPUSymbolInfo &, uint32_t)> Visit) {
  NamedMDNode *List = Entry.module->getNamedMetadata(ModuleName::SymbolsOutput);
  if (!List)
    return;
  // The nodes are copied first because the callbacks erase globals and replace nodes, which can
  // change the list while it is being walked.
  SmallVector<MDNode *, 8> Nodes(List->operands());
  for (MDNode *Node : Nodes) {
    ZGPUSymbolInfo Info;
    ZGPUSymbolInfo::readFromMDNode(Node, Info);
    // Outputs with an id, such as depth, aren't colours, and a node can have lost its variable.
    // The location word counts components: with N channels, 2 * N + 1 means component 1 of
    // location 2, and Visit gets the 2.
    if (Info.Var && !Info.getId())
      Visit(Node, Info, Info.getLocation() / ZGLC_NUM_CHANNELS);
  }
}

/// A pipeline without colour buffers can do without a fragment shader that has no other effect.
bool Linker::isFragmentStageRemovable() const {
  constexpr uint32_t EffectfulOutputs[] = {132, 133, 155, 156, 205}; // depth, sample mask ...
  const LinkedStage &Last = stages[mNumInShaders - 1];
  // Each of these alone keeps the stage. Alpha to coverage does so even without a colour buffer,
  // since it uses the alpha that the shader writes.
  if (!isVulkan || Last.kind != Stage::Fragment || mNumInShaders == 1 || pipelineLibraryPart ||
      !mCompileData.HasNoColorAttachment || mCompileData.EnableAlphaToCoverage)
    return false;
  if (const NamedMDNode *List = Last.module->getNamedMetadata(ModuleName::SymbolsOutput))
    for (const MDNode *Node : List->operands()) {
      ZGPUSymbolInfo Info;
      ZGPUSymbolInfo::readFromMDNode(Node, Info);
      if (Info.Var && is_contained(EffectfulOutputs, Info.getId()))
        return false;
    }
  // A discarded fragment leaves no depth behind.
  return none_of(*Last.module, [](const Function &F) {
    // Every function of the module is searched, not just the entry point, so a memory write or a
    // discard in a helper keeps the stage too.
    return any_of(instructions(F), [](const Instruction &I) {
      const unsigned ID = getIntrinsicID(&I);
      return writesGlobalMemory(&I) || ID == Intrinsic::zgpu_kill ||
             ID == Intrinsic::zgpu_demote_to_helper_invocation ||
             ID == Intrinsic::zgpu_terminate_invocation;
    });
  });
}

/// Both colours of dual-source blending go to the first attachment.
static bool hasTwoSources(const LinkedStage &Entry) {
  return Entry.module->getNamedMetadata(ModuleName::HasDualSrcBlending);
}

// Erases each colour output whose attachment has its bit set in the mask. The result says whether
// a global was really erased.
bool Linker::removeDisabledColorOutputs(LinkedStage &Entry) {
  bool Changed = false;
  const bool HasTwoSources = hasTwoSources(Entry);
  visitColorOutputs(Entry, [&](MDNode *, ZGPUSymbolInfo &Info, uint32_t Location) {
    if (HasTwoSources)
      Location = 0;
    // The mask is asked for locations 0 to 31 only; higher ones stay. With mask 4, location 2
    // gives 4 >> 2 & 1 = 1 and is erased, while location 1 gives 0 and stays. With dual-source
    // blending, bit 0 decides for both colours.
    if (Location < 32 && mCompileData.RenderTargetDisableMask >> Location & 1)
      Changed |= Entry.updater.eraseGlobalByName(Info.Var->getName());
  });
  return Changed;
}

/// The pipeline can order its colour buffers anew: the list says which location each one takes.
bool Linker::remapColorOutputs(LinkedStage &Entry) {
  ColorAttachmentLocationList List;
  mCompileData.getColorAttachmentLocations(List);
  const ArrayRef<uint32_t> Locations = List.pColorAttachmentLocations;
  if (Locations.empty())
    return false;
  // Turns the list round, from a shader location to its attachment. The list {2, 0} gives
  // Places[2] = 0 and Places[0] = 1, so the output at location 2 moves to 0, the one at 0 moves to
  // 1, and one at location 1 is erased. If a location is listed twice, the later place wins.
  std::map<uint32_t, uint32_t> Places;
  for (uint32_t Place = 0; Place != Locations.size(); ++Place)
    Places[Locations[Place]] = Place;
  bool Changed = false;
  const bool HasTwoSources = hasTwoSources(Entry);
  visitColorOutputs(Entry, [&](MDNode *Node, ZGPUSymbolInfo &Info, uint32_t Location) {
    // With dual-source blending the location tells the two colours apart, so both look up location
    // 0 and keep their distance. If Places[0] is 1, they move from 0 and 1 to 1 and 2.
    const uint32_t Source = HasTwoSources ? Location : 0;
    auto Found = Places.find(Location - Source);
    if (Found == Places.end()) {
      Changed |= Entry.updater.eraseGlobalByName(Info.Var->getName());
      return;
    }
    const uint64_t Components = Info.getLocation() % ZGLC_NUM_CHANNELS;
    // The first component is put back, as an output may start in the middle of a location. Info is
    // only a copy, so the change takes effect when the node is replaced below.
    Info.LocationWord = LocationField::withLocation(
        Info.LocationWord, (uint64_t(Found->second + Source) * ZGLC_NUM_CHANNELS + Components));
    Entry.updater.replaceSymbolInfoNode(Node, Info);
  });
  // Tells only of erased outputs; a mere move to another location doesn't set it.
  return Changed;
}

} // namespace zcc
