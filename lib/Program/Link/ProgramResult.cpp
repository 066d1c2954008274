//===- ProgramResult.cpp - What a link hands over -------------------------===//
//
// The objects of all stages, their program binary when the driver wants one, and the data that the
// driver keeps with it.
//
//===----------------------------------------------------------------------===//

#include "Metadata/Containers/ProgramContainer.h"
#include "Metadata/MetadataContext.h"
#include "Program/Link/Linker.h"
#include "Program/Stages/ModuleDumps.h"
#include "Program/Stages/RequestDumps.h"
#include "Request/CompilerContext.h"

using namespace llvm;

namespace zcc {

uint32_t Linker::exportProgram() {
  if (MetadataResult::failed(metadata->loadObjects()))
    return LinkResult::Failure;
  if (mCompileData.ClientID == RequestKind::ZGLCCreateLib)
    context.dumpString("============ ZGLCreateLibrary non LTO Mode result ============\n");
  for (const std::unique_ptr<Compiler> &Shader : shaders)
    if (const StageSymbolTable *Symbols = mCompileData.slots[Shader->getResultSlot()].symbols)
      Shader->dumpStage(*Symbols);
  // Shaders for Vulkan don't say it themselves.
  if (uint32_t &NumViews = mCompileData.program.numViews; isVulkan && !NumViews)
    NumViews = mCompileData.NumViews;
  if (uint32_t Failure = writeBinary())
    return Failure;
  // The driver finds its data again as it does after a program binary was loaded.
  if (!returnDriverData(getBytes(mCompileData.DriverData), mCompileData, *metadata))
    return 1;
  if (mCompileData.ShaderDumpFlags >= DumpFlag::LinkResult)
    dumpLinkResult(context, mCompileData.ShaderDumpFlags & DumpFlag::CompleteBinary);
  if (componentPackingAdjusted)
    metadata->strictMetadata = false;
  return context.exportResults(*metadata);
}

uint32_t Linker::writeBinary() {
  const bool IsLibrary = mCompileData.ClientID == RequestKind::ZGLCCreateLib;
  if (!IsLibrary && !mCompileData.ProgramBinaryResult)
    return 0;
  std::vector<ProgramStage> Stages;
  ProgramInformation Program;
  for (const std::unique_ptr<Compiler> &Shader : shaders) {
    const bool IsBlended =
        Shader->shaderData.isAdvancedBlendingEnabled ||
        (isVulkan && Shader->getShaderType() == Stage::Fragment && mCompileData.ABOpcode);
    Program.advancedBlendMask |= uint32_t(IsBlended) << Stages.size();
    Stages.push_back({Shader->getObject(), Shader->getResultSlot()});
  }
  const ShaderData &First = shaders.front()->shaderData;
  Program.shaderVersion = First.shaderVersion;
  Program.castUniformsToFloat = First.castUniformsToFloat;
  Program.numViews = mCompileData.program.numViews;
  Program.enableSingleCommandStream = mCompileData.EnableSingleCommandStreamBinning;
  Program.isVulkan = isVulkan;
  Program.hasTransformFeedback = tfBuffers.BufferCount != 0;
  Program.sharesLocations = componentPackingAdjusted;
  Program.readsImageRows = mCompileData.program.vectorizesImagesViaGather4x;
  return writeProgramBinary(Stages, {}, Program, mCompileData, *metadata);
}

} // namespace zcc
