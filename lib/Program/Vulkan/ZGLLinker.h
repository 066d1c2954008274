//===- ZGLLinker.h - Links a Vulkan pipeline ------------------------------===//
//
// The stages come as containers with a module, or with source that couldn't be compiled
// without its neighbours or the values of its constants. Interfaces are trusted: whoever
// made the SPIR-V has checked them. What the program captures stands in the last vertex
// stage.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_VULKAN_ZGLLINKER_H
#define ZCC_PROGRAM_VULKAN_ZGLLINKER_H

#include "Program/Link/Linker.h"

namespace zcc {

class Container;
struct CSizedBuf;

class ZGLLinker : public Linker {
public:
  using Linker::Linker;

private:
  void collectResourceUsage(llvm::Module &M, bool IsBinning) override;
  uint32_t constructModules() override;
  void linkBuffers() override { markReadOnlyBuffersByBinding(); }
  void linkImages() override { markReadOnlyImages(); }
  void exportStageMetadata(uint32_t Entry) override;
  uint32_t linkStageInterface(uint32_t Entry) override;
  uint32_t linkTransformFeedback(uint32_t Entry) override;
  llvm::Pass *createPatcher(uint32_t Entry) override;
  std::unique_ptr<Compiler> createCompiler(uint32_t ShaderType, uint32_t Stage) override;

  /// A bit for each slot of the stage's uniform blocks.
  uint32_t getUniformBlockMask(const llvm::Module &M) const;
  uint32_t compileStage(uint32_t Entry, const CSizedBuf &Source, bool IsSpirv = true);
  /// Replaces the SPIR-V of a stage by its container.
  bool compileLibraryPart(uint32_t Entry);
  /// Compiles the source of a stage as a part of this link. Null after an error.
  std::unique_ptr<llvm::Module> compileSource(uint32_t Entry, const Container &Source);

  std::vector<std::unique_ptr<char[]>> libraryParts;
};

} // namespace zcc

#endif
