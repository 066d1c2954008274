//===- RidgeCompiler.h - A stage of an OpenGL ES program, from GLSL -------===//

#ifndef ZCC_PROGRAM_GLES_RIDGECOMPILER_H
#define ZCC_PROGRAM_GLES_RIDGECOMPILER_H

#include "Program/Stages/Compiler.h"

namespace zcc {

class GlslShader;

class RidgeCompiler : public Compiler {
public:
  RidgeCompiler(uint32_t ShaderType, uint32_t Stage, CompileData &Data);
  ~RidgeCompiler() override;

  uint32_t parse(bool IsPipelineCompile = false) override;
  StageObjects collectStageObjects() const override;
  uint32_t setupTransformFeedback(const CaptureMap *Captures) override;

private:
  std::unique_ptr<GlslShader> glslShader;
};

} // namespace zcc

#endif
