//===- Linker.h - From the stages of a program to its objects -------------===//
//
// A program comes as one container for each stage. The linker reads their modules,
// matches what one stage writes with what the next one reads, gives uniforms and
// resources their places, and generates code for every stage:
//
//   RidgeLinker Program(Data);                // ZGLLinker for Vulkan
//   uint32_t Result = Program.link();         // 0, 4 link error, 128 refused by the back end
//
// The steps are the same for both interfaces; what differs is virtual.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_LINK_LINKER_H
#define ZCC_PROGRAM_LINK_LINKER_H

#include "Program/Stages/Compiler.h"
#include "Symbols/InterfaceMatching.h"
#include <map>

namespace llvm {
class Pass;
} // namespace llvm

namespace zcc {

class ModuleUpdaterHelper;

/// What a link returns.
namespace LinkResult {
enum : uint32_t { Success = 0, Failure = 4, BackendRefused = 128 };
}

/// One stage of the program.
struct LinkedStage {
  uint32_t kind = Stage::MeshFragment; ///< what the hardware runs; 8: unused entry
  uint32_t stage = Stage::None;
  llvm::Module *module = nullptr;
  StageSymbolTable symbols = {};
  StageSymbolTable binningSymbols = {};
  std::unique_ptr<ModuleUpdaterHelper> updater;
  std::unique_ptr<ModuleUpdaterHelper> binningUpdater;
};

class Linker {
public:
  explicit Linker(CompileData &Data);
  virtual ~Linker();
  Linker(const Linker &) = delete;
  Linker &operator=(const Linker &) = delete;

  /// Runs once. Errors are in the program's log.
  uint32_t link();

protected:
  //===--------------------------------------------------------------------===//
  // What the two interfaces do in their own ways; 0 is success
  //===--------------------------------------------------------------------===//

  virtual uint32_t checkInterfaceNames() { return 0; }
  virtual uint32_t linkUniforms() { return 0; }
  virtual void linkPixelOutputs() {}
  virtual void collectResourceUsage(llvm::Module &M, bool IsBinning) {}
  virtual uint32_t constructModules() = 0;
  virtual void linkBuffers() = 0;
  virtual void linkImages() = 0;
  virtual void exportStageMetadata(uint32_t Entry) = 0;
  /// The block of built-ins between an entry and the next one.
  virtual uint32_t linkStageInterface(uint32_t Entry) = 0;
  virtual uint32_t linkTransformFeedback(uint32_t Entry) = 0;
  /// The pass that replaces what only this interface has.
  virtual llvm::Pass *createPatcher(uint32_t Entry) = 0;

  CompileData &mCompileData;
  CompilerContext &context;

  /// In the order of the pipeline. Entries from mNumInShaders on are unused.
  std::array<LinkedStage, NumShaderStages> stages;
  uint32_t mNumInShaders = 0;

  bool isVulkan = false;
  bool separateStages = false; ///< other programs may take this one's place at any side
  CaptureMap transformFeedbackRecord;
  TransformFeedbackBuffers tfBuffers;
};

} // namespace zcc

#endif
