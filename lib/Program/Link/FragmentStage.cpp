//===- FragmentStage.cpp - What the fragment stage learns of the program --===//

#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/SymbolLookups.h"
#include "Program/Link/Linker.h"
#include "Request/CompileData.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

/// Some chips need a sample mask when the stage before chooses how finely pixels are shaded.
void Linker::addSampleMaskInput(uint32_t I) {
  constexpr unsigned ShadingRateOutput = 217;
  if (stages[I].kind != Stage::Fragment || !I ||
      !getTargetFeatures().getWorkarounds().has(Workaround::DummySampleMaskInput))
    return;
  const NamedMDNode *Outputs = stages[I - 1].module->getNamedMetadata(ModuleName::SymbolsOutput);
  if (stages[I].module->getNamedMetadata(ModuleName::DummySamplemaskin) || pipelineLibraryPart ||
      (Outputs && findSymbolGlobalById(Outputs, ShadingRateOutput)))
    addDummySampleMaskInput(stages[I].updater);
}

void Linker::adaptFragmentStage() {
  LinkedStage &Last = stages[mNumInShaders - 1];
  if (Last.kind != Stage::Fragment)
    return;
  if (isVulkan && mNumInShaders > 1)
    lowerAttributeAtVertex(Last.updater, stages[mNumInShaders - 2].updater, Last.symbols,
                           primitiveTypeCode);
  if (isVulkan && mCompileData.EnableSwizzleforYUVAttachement)
    swizzleColorOutput(*Last.module, Last.symbols);
}

/// The driver can write colours that don't depend on anything without running the shader.
void Linker::passConstantColors() {
  LinkedStage &Last = stages[mNumInShaders - 1];
  if (isVulkan || Last.kind != Stage::Fragment)
    return;
  const StageOptions &First = mCompileData.stages[0];
  bool CanBypass = getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CONST_COLOR_BYPASS) &&
                   mCompileData.EnableConstColorBypass;
  bool InPreamble = getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CONST_OUTPUTS) &&
                    First.EnableAliasRT && First.EnableEarlyPreamble;
  if (languageVersionClass && (CanBypass || InPreamble))
    widenSingleHalfOutput(Last.updater);
  recordConstantColorOutputs(*Last.module);
}

} // namespace zcc
