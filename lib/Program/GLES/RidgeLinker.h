//===- RidgeLinker.h - Links an OpenGL ES program -------------------------===//
//
// GLSL leaves much to the link: the stages must agree on varyings, uniforms and blocks,
// and what has no location or binding gets one.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_GLES_RIDGELINKER_H
#define ZCC_PROGRAM_GLES_RIDGELINKER_H

#include "Program/Link/Linker.h"
#include "llvm/ADT/BitVector.h"
#include "llvm/ADT/StringSet.h"

namespace zcc {

class RidgeLinker : public Linker {
public:
  using Linker::Linker;

private:
  // RidgeLinker.cpp
  uint32_t constructModules() override;
  void linkPixelOutputs() override;
  void linkBuffers() override { markReadOnlyBuffersByName(); }
  void linkImages() override {}
  void exportStageMetadata(uint32_t Entry) override {}
  uint32_t linkStageInterface(uint32_t Entry) override;
  uint32_t linkTransformFeedback(uint32_t Entry) override;
  void collectResourceUsage(llvm::Module &M, bool IsBinning) override;
  llvm::Pass *createPatcher(uint32_t Entry) override;
  std::unique_ptr<Compiler> createCompiler(uint32_t ShaderType, uint32_t Stage) override;

  // StageMatching.cpp
  uint32_t checkInterfaceNames() override;
  bool matchStageInterface(uint32_t Entry, uint32_t InputKind, uint32_t OutputKind);
  bool checkStageLimits();
  bool checkTessellatedForm(uint32_t Entry);
  bool checkUniformBlocks();
  bool checkBlockPair(uint32_t Kind, uint32_t MemberKind, uint32_t First, const GL_SYMBOL &A,
                      uint32_t Second, const GL_SYMBOL &B);

  // UniformLinking.cpp
  uint32_t linkUniforms() override;

  /// One resource of the program: its records in all stages that declare it.
  struct SharedResource {
    struct Declaration {
      uint32_t Entry;
      GL_SYMBOL *Symbol;
    };
    llvm::SmallVector<Declaration, 2> Declarations;
    GL_SYMBOL &front() const { return *Declarations.front().Symbol; }
  };
  /// In the order of the stages, and in that of their lists.
  std::vector<SharedResource>
  collectResources(uint32_t Kind, llvm::function_ref<bool(const GL_SYMBOL &)> IsWanted);
  bool compareDeclarations(const SharedResource &Resource, uint32_t Kind, llvm::StringRef KindText);
  bool placeResources(llvm::ArrayRef<SharedResource> Resources, uint32_t Kind,
                      llvm::BitVector &Slots,
                      llvm::function_ref<void(GL_SYMBOL &, int32_t)> SetPlace);
  bool linkDefaultUniformLocations();
  bool checkImageSizes(llvm::ArrayRef<SharedResource> Images);
  /// A block that its stage doesn't use: the driver hears of it, but it takes no slot that others
  /// need. An array is used as a whole.
  bool isOnlyListed(const SharedResource::Declaration &Block) const;
  bool linkResourceBindings(uint32_t Kind);
  bool linkUavSlots();

  std::vector<llvm::StringSet<>> unusedBlockArrays; ///< their names, by entry

  bool failLink() {
    addError("Error: Linking failed.");
    return false;
  }
};

} // namespace zcc

#endif
