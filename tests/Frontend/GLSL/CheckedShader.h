// A GLSL shader after all checks.

#pragma once

#include "Foundation/Context.h"
#include "Frontend/GLSL/GlslShader.h"
#include "Request/CompilerContext.h"
#include "Request/Context.h"
#include "Symbols/PoolAllocator.h"

namespace zcc {

/// The stages, by the numbers that a compile has for them.
enum PipelineStage : uint32_t { Vertex, TessControl, TessEval, Geometry, Fragment, Compute };

constexpr uint32_t QuailChip = 0x51010000;

/// A shader after all checks. Only one at a time.
class CheckedShader {
public:
  CheckedShader(uint32_t Stage, const std::string &Text, bool ImplicitConversions = true)
      : Text(Text), Compiler(getCompiler()) {
    Data.ASICCHIPID = QuailChip;
    Data.DisableImplicitConv = !ImplicitConversions;
    // The shader is built and parsed while its compile is attached, so this has to come first.
    Compiler.attachCompile(&Data);
    Shader = std::make_unique<GlslShader>(Stage, getVersion(Text), Data);
    IsCorrect = Shader->parse(Text.c_str());
    Log = llvm::StringRef(Data.infoLog).rtrim().str();
  }
  // Undoes the constructor in reverse: the shader goes while its compile is still attached.
  ~CheckedShader() {
    Shader.reset();
    Compiler.detachCompile(&Data);
  }

  static CompilerContext &getCompiler() {
    // Static, so all shaders of a test program share one driver and its compiler.
    static struct QuailDriver : ZGPUCompiler::Context {
      QuailDriver() {
        ASICCHIPID = QuailChip;
        ASICFamily = 3;
        compilerContext = std::make_unique<CompilerContext>(this);
      }
    } Driver;
    return *Driver.compilerContext;
  }

  static int getVersion(llvm::StringRef Text) {
    // GLSL ES takes a text without a #version line for version 100.
    int Version = 100;
    if (Text.consume_front("#version "))
      Text.consumeInteger(10, Version);
    // Zero stands for a version that is not supported, and GlslShader reports it as such.
    return Version == 330 ? 0 : Version;
  }

  std::string Text;
  llvm::LLVMContext Module;
  // Stands behind Module, which it refers to, and so is destroyed before it.
  zgpu::ThreadContextScope Thread{Module};
  CompilerContext &Compiler;
  CompileData Data;
  std::unique_ptr<GlslShader> Shader;
  std::string Log;
  bool IsCorrect;
};

} // namespace zcc
