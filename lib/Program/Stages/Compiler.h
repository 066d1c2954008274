//===- Compiler.h - One stage of a compile --------------------------------===//
//
// Holds a shader from its text to its object. A first compile parses, optimises
// and exports the module:
//
//   RidgeCompiler Shader(Type, Stage, Data);
//   Shader.parse() || Shader.optimize() || Shader.exportIR(false, false);
//
// In a linked program the linker makes a fresh one for each stage, hands over the
// module and lets it generate code.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_STAGES_COMPILER_H
#define ZCC_PROGRAM_STAGES_COMPILER_H

#include "Request/ElementLists.h"
#include "Symbols/CapturedVaryings.h"
#include <array>
#include <memory>
#include <vector>

namespace llvm {
class Module;
}

namespace zcc {

class CodeGenHelper;
class CompilerContext;
class MetadataContext;
class SymbolManager;
struct CompileData;
struct Symbol;

/// Where the outputs of the last vertex stage go; the linker finds it out.
struct TransformFeedbackBuffers {
  uint32_t ComponentCount = 0;
  uint32_t BufferCount = 0;
  std::array<uint32_t, MaxCaptureBuffers> Strides = {};
  std::array<uint32_t, MaxCaptureBuffers> Streams = {};
};

/// What the module's record `zrodeza_shader_data` tells the next steps.
struct ShaderData {
  uint32_t shaderVersion = 0; ///< 0 to 4 for GLSL ES 1.00, 3.00, 3.10, 3.20 and 4.00
  uint32_t numViews = 0;
  bool castUniformsToFloat = false; ///< integer uniforms are carried as floats
  bool isAdvancedBlendingEnabled = false;

  /// Leaves all but the version as it is when the module has no record.
  void read(const llvm::Module &M);
  void write(llvm::Module &M) const;
};

/// What a shader's front end left behind for the driver's symbol tables: for each kind the symbols
/// in their order, or null.
using StageObjects = std::array<const std::vector<Symbol *> *, NumSymbolKinds>;

StageObjects listStageObjects(SymbolManager &Symbols);

/// While a link compiles a shader from its source, slot 0 has the shader's table, and this one that
/// of the stage before.
constexpr uint32_t PreviousStageSlot = 1;

class Compiler {
public:
  /// ShaderType is what the hardware runs, Stage the place in the pipeline: they differ for the
  /// fragment shader behind a mesh shader.
  Compiler(uint32_t ShaderType, uint32_t Stage, CompileData &Data);
  virtual ~Compiler();
  Compiler(const Compiler &) = delete;
  Compiler &operator=(const Compiler &) = delete;

  //===--------------------------------------------------------------------===//
  // What the two interfaces do in their own ways
  //===--------------------------------------------------------------------===//

  /// Builds the module. 0, or 2 when the shader has errors, which are in the log then. A shader
  /// that needs to know its program is left as it is without IsPipelineCompile, and
  /// exportFromSource is set.
  virtual uint32_t parse(bool IsPipelineCompile = false) = 0;
  virtual StageObjects collectStageObjects() const = 0;
  virtual void reportInternalError(const char *Text);
  virtual bool isVulkanShader() const { return false; }
  /// Tells the back end which outputs to write where. Captures can be null. 0 is success.
  virtual uint32_t setupTransformFeedback(const CaptureMap *Captures) = 0;

  //===--------------------------------------------------------------------===//
  // Steps
  //===--------------------------------------------------------------------===//

  uint32_t optimize();
  /// Hands the module over, or the source when FromSource is set. Quiet prints nothing.
  uint32_t exportIR(bool FromSource, bool Quiet);
  /// 0; 1 for a stage that doesn't exist; 2 when the code generator failed; 128 when it refused the
  /// module.
  uint32_t generateCode();
  /// Takes the place of generateCode. 512 when the text isn't correct; then standard error has the
  /// reasons.
  uint32_t assembleCode(llvm::StringRef Text);
  /// Puts object and shader data into the slot of the compile's results. Tables can be null.
  uint32_t exportStageResult(StageSymbolTable *Tables, uint32_t Slot);
  /// Writes the object to a file, FileName with the ending `.o`.
  void dumpObject(llvm::StringRef FileName) const;
  /// Shows the finished stage's code, its variables and where they are, as the dump flags ask.
  void dumpStage(const StageSymbolTable &Symbols) const;
  llvm::StringRef getObject() const { return {object.data(), object.size()}; }

  //===--------------------------------------------------------------------===//
  // State
  //===--------------------------------------------------------------------===//

  /// The module that was here before is destroyed.
  void setModule(std::unique_ptr<llvm::Module> M);
  llvm::Module *getModule() const { return module.get(); }
  CodeGenHelper *getCodeGenHelper() const { return codeGenHelper.get(); }
  CompileData &getCompileData() const { return mCompileData; }
  uint32_t getShaderType() const { return shaderType; }
  uint32_t getStage() const { return mStage; }
  /// The compile's slot for this stage and variant.
  uint32_t getResultSlot() const { return 2 + 2 * mStage + isBinning; }
  bool isFastMathAllowed() const;
  /// A SPIR-V shader that is so large that passes must save time.
  bool isLargeVulkanShader(const llvm::Module &M) const;
  void readShaderData();
  void setTransformFeedbackInfo(const TransformFeedbackBuffers &Buffers) { tfBuffers = Buffers; }

  ShaderData shaderData;
  /// For a compile within a link.
  SpecializationMap specializations;
  bool knowsConstants = false;      ///< those that aren't in the map keep the shader's own values
  uint32_t nextStage = Stage::None; ///< who reads this stage's outputs
  bool isBinning = false;
  bool exportFromSource = false; ///< parse has found that the shader can't be compiled alone
  bool fragmentSeparable = false;
  bool hasCullFromEnd = false; ///< the last cull distance comes first
  /// Source and entry point, for an object that exports from source.
  llvm::StringRef sourceText;
  std::string entryPointName;

protected:
  /// Makes the IR builder that the front end works with.
  /// WideAddresses: the shader needs addresses of 64 bits, also when the driver asks for none.
  void createCodeGenHelper(bool WideAddresses = false);
  bool hasWideAddresses(const llvm::Module &M) const;
  /// Takes the module from the front end and writes what every module carries.
  void finishParsedModule();

  CompileData &mCompileData;
  CompilerContext &context;
  uint32_t shaderType;
  uint32_t mStage;
  std::unique_ptr<llvm::Module> module;
  std::unique_ptr<CodeGenHelper> codeGenHelper;
  std::unique_ptr<MetadataContext> metadata;
  TransformFeedbackBuffers tfBuffers;
  std::vector<char> object;
};

} // namespace zcc

#endif
