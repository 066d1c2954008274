//===- Traversal.h - The search through a scene, and what it finds ---------===//

#ifndef ZCC_RAYPIPELINE_TRAVERSAL_TRAVERSAL_H
#define ZCC_RAYPIPELINE_TRAVERSAL_TRAVERSAL_H

#include "RayPipeline/RayPipeline.h"

namespace zcc {

//===--- InlinedShaders.cpp ------------------------------------------------===//

/// Takes a small hit or miss shader out of the pipeline, so that the traversal can run it itself.
/// Returns whether it has done so.
bool tryInlineShader(RayPipeline &Pipeline, unsigned Index);
/// Puts these shaders where M's traversal would leave for them. PayloadSpace is where payloads lie.
void specializeForInlinedShaders(RayPipeline &Pipeline, llvm::Module &M, unsigned PayloadSpace);

//===--- TraceRay.cpp ------------------------------------------------------===//

/// Functions that are to be linked into M.
std::unique_ptr<llvm::Module> readModuleFor(const llvm::Module &M, llvm::ArrayRef<uint8_t> Bitcode);
/// Links the search into M and answers what it asks about the pipeline. `getHitGrpShaderId` and
/// `getMissShaderId` keep their calls.
void linkTraceRay(RayPipeline &Pipeline, llvm::Module &M, TraversalKind Kind);
/// Inlines all other functions. What they have in global variables becomes local.
void inlineAllInto(llvm::Module &M, llvm::ArrayRef<llvm::Function *> Kept);
/// Which shader a record names.
void lowerShaderIds(llvm::Module &M,
                    llvm::function_ref<void(llvm::IRBuilder<> &, llvm::Value *)> NoteRecord = {});

//===--- OneShader.cpp -----------------------------------------------------===//

/// Puts the search into a ray-generation shader whose hit and miss shaders have all moved. Returns
/// whether it has done so.
bool tryInlineTraversal(RayPipeline &Pipeline, unsigned Index);
/// Makes a compute shader of a copy. Returns a result code.
uint32_t lowerToComputeShader(RayPipeline &Pipeline, unsigned Index);

} // namespace zcc

#endif
