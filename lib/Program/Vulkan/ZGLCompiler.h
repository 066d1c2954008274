//===- ZGLCompiler.h - A stage of a Vulkan pipeline, from SPIR-V ----------===//

#ifndef ZCC_PROGRAM_VULKAN_ZGLCOMPILER_H
#define ZCC_PROGRAM_VULKAN_ZGLCOMPILER_H

#include "Program/Stages/Compiler.h"

namespace zcc {

// Extends the general Compiler to a stage of a Vulkan pipeline that is parsed from SPIR-V, with
// the SPVCodegen it owns.
class SPVCodegen;

class ZGLCompiler : public Compiler {
public:
  ZGLCompiler(uint32_t ShaderType, uint32_t Stage, CompileData &Data);
  // Defined out of line, because unique_ptr needs the complete SPVCodegen to delete it.
  ~ZGLCompiler() override;

  uint32_t parse(bool IsPipelineCompile = false) override;
  StageObjects collectStageObjects() const override;
  bool isVulkanShader() const override { return true; }
  uint32_t setupTransformFeedback(const CaptureMap *Captures) override;

private:
  std::unique_ptr<SPVCodegen> spvCodegen;
};

} // namespace zcc

#endif
