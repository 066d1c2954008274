//===- GlslShader.h - One GLSL shader, from its text to its tree ----------===//
//
//   GlslShader Shader(Stage, sniffGlslVersion(Text), Data);
//   if (Shader.parse(Text.c_str()))
//     ... Shader.getContext().parseTreeRoot ...
//
// Nodes, names and types live in the pool of the thread.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_GLSL_GLSLSHADER_H
#define ZCC_FRONTEND_GLSL_GLSLSHADER_H

#include "Frontend/GLSL/Semantics/ParseContext.h"

namespace zcc {

struct CompileData;

class GlslShader {
public:
  /// Stage is the one of the pipeline, 0 to 5. Version is 100, 300, 310, 320 or 400, or 0 for a
  /// text that asks for another one. The request must be attached to its context.
  GlslShader(uint32_t Stage, int32_t Version, CompileData &Data);

  /// Checks the whole shader. Returns false when it has errors, which the log tells then.
  bool parse(llvm::ArrayRef<const char *> Sources);
  ParseContext &getContext() { return context; }

private:
  bool isVersionSupported();
  bool isStageSupported();
  bool checkProgram(bool IsParsed);
  bool completeStage();
  bool completeFragmentStage();
  bool fail(const char *Message);

  CompileData &data;
  InfoSink infoSink;
  HighpFunctionMasks highpMasks;
  SymbolTable symbolTable;
  TreeBuilder treeBuilder;
  ParseContext context;
};

} // namespace zcc

#endif
