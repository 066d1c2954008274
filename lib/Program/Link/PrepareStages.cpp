//===- PrepareStages.cpp - What stages must know of each other first ------===//

#include "Foundation/Chips.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Program/Link/Descriptors.h"
#include "Program/Link/Linker.h"
#include "Request/CompilerContext.h"
#include "Symbols/ShaderMetaInfo.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

bool Linker::collectBindlessFlags() {
  const CompileData &Data = mCompileData;
  if (Data.lists.bindGroupElements.empty())
    return true;
  if (Data.EnableBindlessAccelerationStructure &&
      !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_BINDLESS_ACCEL_STRUCT)) {
    addError("Error: Bindless AccelerationStructure are supported on loon4 above\n");
    return false;
  }
  if (Data.EnableSingleBindlessBase) {
    addError("Error: single bindless base is not supported\n");
    return false;
  }
  struct {
    bool IsOn;
    uint32_t Flag;
  } Switches[] = {{Data.EnableBindlessCBuffer, BindlessFlag::UniformBuffers},
                  {Data.EnableBindlessTexture, BindlessFlag::Textures},
                  {Data.EnableBindlessSampler, BindlessFlag::Samplers},
                  {Data.EnableBindlessRWBuffer, BindlessFlag::Buffers},
                  {Data.EnableBindlessImage, BindlessFlag::Images},
                  {Data.EnableEmulatedROImage, BindlessFlag::EmulatedImages},
                  {Data.EnableBindlessAccelerationStructure, BindlessFlag::AccelerationStructures}};
  for (const auto &Switch : Switches)
    if (Switch.IsOn)
      bindlessFlags |= Switch.Flag;
  return true;
}

void Linker::setControlPointCounts() {
  uint32_t Count = mCompileData.VulkanPatchCPCount;
  if (!isVulkan || !Count)
    return;
  for (uint32_t I = 0; I != mNumInShaders; ++I) {
    if (stages[I].kind == Stage::TessControl)
      addNamedInt(*stages[I].module, ModuleName::TcsInputControlpoints, Count);
    if (stages[I].kind == Stage::Vertex && getNextKind(I) == Stage::TessControl)
      addNamedInt(*stages[I].module, ModuleName::TcsgsVertexCount, Count);
  }
}

/// Tessellation and geometry shaders that access single components of their interface need each
/// variable at a place of its own, on both sides.
void Linker::adjustComponentPacking() {
  if (!isVulkan)
    return;
  constexpr StringLiteral ReadsComponents = ModuleName::GsTesTcsInComp;
  constexpr StringLiteral WritesComponents = ModuleName::GsTesTcsOutComp;
  auto Erase = [](Module &M, StringRef List) {
    if (NamedMDNode *Node = M.getNamedMetadata(List))
      M.eraseNamedMetadata(Node);
  };
  auto StopPacking = [&](Module &Producer, Module &Consumer) {
    Producer.getOrInsertNamedMetadata(ModuleName::DisableOutCompPacking);
    Consumer.getOrInsertNamedMetadata(ModuleName::DisableInCompPacking);
    Producer.getOrInsertNamedMetadata(ModuleName::AllocsizeVec312);
    Consumer.getOrInsertNamedMetadata(ModuleName::AllocsizeVec312);
    componentPackingAdjusted = true;
  };

  // The neighbours of a separate stage may do so.
  if (separateStages)
    for (uint32_t I = 0; I != mNumInShaders; ++I)
      stages[I].module->getOrInsertNamedMetadata(ModuleName::AllocsizeVec312);
  uint32_t Last = mNumInShaders - 1;
  if (Last && stages[Last].kind == Stage::Fragment)
    Erase(*stages[Last - 1].module, WritesComponents);
  Erase(*stages[Last].module, WritesComponents);
  for (uint32_t I = Last; I > 0; --I)
    if (stages[I].module->getNamedMetadata(ReadsComponents))
      StopPacking(*stages[I - 1].module, *stages[I].module);
  for (uint32_t I = 0; I < Last; ++I)
    if (stages[I].module->getNamedMetadata(WritesComponents))
      StopPacking(*stages[I].module, *stages[I + 1].module);
}

/// Is the variable used by code, and not only by lists?
static bool isUsedByCode(const Value &V) {
  return any_of(V.users(), [](const User *U) {
    return isa<Instruction>(U) || (isa<ConstantExpr>(U) && !U->use_empty());
  });
}

void Linker::markFramebufferFetch() {
  const LinkedStage &Last = stages[mNumInShaders - 1];
  for (const GL_SYMBOL &Sampler : Last.symbols[SymbolKind::Sampler]) {
    const GlobalVariable *Global = Last.module->getNamedGlobal(Sampler.getName());
    if (!Sampler.has(RecordFlag::SamplerForFramebufferFetch) || !Global || !isUsedByCode(*Global))
      continue;
    GlobalVariable *metaGV = findDXMetaInfo(*Last.module);
    assert(metaGV && "metaGV bogus Null check");
    StageSummary Info = readDXMetaInfoGlobal(metaGV);
    Info.flags |= StageFlag::FetchesFramebuffer;
    writeDXMetaInfoGlobal(*metaGV, Info);
    return;
  }
}

uint32_t Linker::assignStageDescriptors() {
  for (uint32_t I = 0; I != mNumInShaders; ++I) {
    LinkedStage &Entry = stages[I];
    BindlessLinkContext Context{Entry.updater, Entry.symbols, mCompileData,
                                Entry.kind,    isVulkan,      &inputAttachments};
    if (uint32_t Result = assignBindlessDescriptors(Context))
      return Result;
  }
  return 0;
}

} // namespace zcc
