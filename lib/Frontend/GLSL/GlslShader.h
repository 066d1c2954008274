//===- GlslShader.h - One GLSL shader, from its text to its module --------===//
//
//   GlslShader Shader(Stage, sniffGlslVersion(Text), Data);
//   if (Shader.compile(Text.c_str(), Builder))
//     ... Builder.releaseModule(), Shader.getSymbols() ...
//
// Nodes, names and types live in the pool of the thread, those of the symbols too.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_GLSL_GLSLSHADER_H
#define ZCC_FRONTEND_GLSL_GLSLSHADER_H

#include "Frontend/GLSL/Semantics/ParseContext.h"

namespace zcc {

class CodeGenHelper;
class Codegen;
class SymbolManager;
struct CompileData;

class GlslShader {
public:
  /// Stage is the one of the pipeline, 0 to 5. Version is 100, 300, 310, 320 or 400, or 0 for a
  /// text that asks for another one. The request must be attached to its context.
  GlslShader(uint32_t Stage, int32_t Version, CompileData &Data);

  ~GlslShader();

  /// Checks the shader and builds its module. Returns false when the shader has errors, which the
  /// log tells then. Only once for each object.
  bool compile(llvm::ArrayRef<const char *> Sources, CodeGenHelper &Builder);
  /// Those of the compiled shader.
  SymbolManager &getSymbols();

  /// The first step alone: the checks. The tree is in the context.
  bool parse(llvm::ArrayRef<const char *> Sources);
  ParseContext &getContext() { return context; }

private:
  const char *getVersionProblem();
  bool isStageSupported();
  bool checkProgram(bool IsParsed);
  bool completeStage();
  bool completeFragmentStage();
  bool generate(CodeGenHelper &Builder);
  void passFetchSamplers();
  void dumpSources(llvm::ArrayRef<const char *> Sources, llvm::StringRef Name,
                   bool IsCorrect) const;
  bool fail(const char *Message);

  CompileData &data;
  InfoSink infoSink;
  HighpFunctionMasks highpMasks;
  SymbolTable symbolTable;
  TreeBuilder treeBuilder;
  ParseContext context;
  std::unique_ptr<Codegen> generator;
};

} // namespace zcc

#endif
