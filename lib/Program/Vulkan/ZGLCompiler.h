//===- ZGLCompiler.h - A stage of a Vulkan pipeline, from SPIR-V ----------===//

#ifndef ZCC_PROGRAM_VULKAN_ZGLCOMPILER_H
#define ZCC_PROGRAM_VULKAN_ZGLCOMPILER_H

#include "Program/Stages/Compiler.h"
#include "Request/ElementLists.h"
#include <map>

namespace zcc {

class SPVCodegen;

class ZGLCompiler : public Compiler {
public:
  ZGLCompiler(uint32_t ShaderType, uint32_t Stage, CompileData &Data);
  ~ZGLCompiler() override;

  /// Alone, a shader that needs to know its program is left as it is, and exportFromSource is set.
  uint32_t parse(bool IsPipelineCompile = false) override;
  StageObjects collectStageObjects() const override;
  bool isVulkanShader() const override { return true; }
  uint32_t setupTransformFeedback(const CaptureMap *Captures) override;

  /// Values of specialization constants by their ids, and the pipeline's input attachments, for a
  /// compile within a link.
  std::map<uint32_t, const SpecializationElement *> specializations;
  llvm::ArrayRef<InputAttachment> inputAttachments;

private:
  std::unique_ptr<SPVCodegen> spvCodegen;
};

} // namespace zcc

#endif
