//===- RidgeCompiler.cpp - A stage of an OpenGL ES program, from GLSL -----===//

#include "Program/GLES/RidgeCompiler.h"
#include "Foundation/Context.h"
#include "Foundation/PassTimers.h"
#include "Frontend/GLSL/GlslShader.h"
#include "Metadata/MetadataContext.h"
#include "Program/GLES/GlslVersion.h"
#include "Program/Stages/StepTimer.h"
#include "Program/Stages/StreamOut.h"
#include "Request/CompilerContext.h"
#include "Symbols/Locations.h"
#include "Symbols/SymbolManager.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

RidgeCompiler::RidgeCompiler(uint32_t ShaderType, uint32_t Stage, CompileData &Data)
    : Compiler(ShaderType, Stage, Data) {}
RidgeCompiler::~RidgeCompiler() = default;

/// The language version as the driver knows it.
static uint32_t getVersionCode(uint32_t Version) {
  switch (Version) {
  case 300:
    return 1;
  case 310:
    return 2;
  case 320:
    return 3;
  case 400:
    return 4;
  }
  return 0;
}

uint32_t RidgeCompiler::parse(bool IsPipelineCompile) {
  enum { Parsed = 0, Failed = 2 };
  CompileStatistics *Statistics = mCompileData.slots[getResultSlot()].compileStatistics;
  StepTimer Step(Statistics);
  ContextSlotScope Scope(getGlobalContext(), ContextSlot::StepStatistics, Statistics);

  const CSizedBuf *Source = mCompileData.GLSLShader;
  if (!Source || !Source->data)
    return Failed;
  const auto *Text = static_cast<const char *>(Source->data);
  const uint32_t Version = sniffGlslVersion({Text, size_t(Source->size)});
  shaderData.shaderVersion = getVersionCode(Version);
  createCodeGenHelper();
  glslShader = std::make_unique<GlslShader>(mStage, Version, mCompileData);
  if (IsPipelineCompile)
    glslShader->getContext().specializations = &specializations;
  if (!glslShader->compile(Text, *codeGenHelper))
    return Failed;
  if (glslShader->getContext().isProvisional()) {
    exportFromSource = true; // the link knows the values
    return Parsed;
  }
  shaderData.numViews = mCompileData.program.numViews;
  shaderData.isAdvancedBlendingEnabled =
      glslShader->getContext().isEnabled(GL_KHR_blend_equation_advanced_ext);
  finishParsedModule();
  return Parsed;
}

StageObjects RidgeCompiler::collectStageObjects() const {
  return glslShader ? listStageObjects(glslShader->getSymbols()) : StageObjects{};
}

uint32_t RidgeCompiler::setupTransformFeedback(const CaptureMap *Captures) {
  if (!Captures)
    return 0;
  SmallVector<StreamOutEntry, 16> Entries;
  for (const auto &[Name, Entry] : *Captures) {
    const GL_SYMBOL &Output = *Entry.symbol;
    const uint32_t Count =
        getPerElementLocationCount(Output, shaderType, SymbolKind::Output, *module).Count /
        Entry.count;
    const uint32_t First =
        getFirstVpcSlot(Output) + (Entry.element == WholeVariable ? 0 : Entry.element * Count);
    const uint32_t Width = getSymbolRecordComponentCount(Output);
    for (uint32_t I = 0; I != Count; ++I)
      Entries.push_back({0, First + I, uint32_t(std::max<int>(Output.component, 0)), Width,
                         Entry.offset + 4 * Width * I, Entry.buffer});
  }
  llvm::stable_sort(Entries, compareStreamOutEntries);

  SmallVector<std::array<uint32_t, 2>, MaxCaptureBuffers> Buffers;
  for (uint32_t I = 0; I != tfBuffers.BufferCount; ++I)
    Buffers.push_back({tfBuffers.Strides[I], I});
  writeStreamOut(*module, Entries, Buffers);
  return 0;
}

} // namespace zcc
