//===- Passes.h - The pass for task and mesh shaders ----------------------===//

#ifndef ZCC_PROGRAM_MESH_PASSES_H
#define ZCC_PROGRAM_MESH_PASSES_H

#include <cstdint>

namespace llvm {
class ModulePass;
}

namespace zcc {

class ModuleUpdaterHelper;

/// For task shaders, mesh shaders, and fragment shaders behind these. The updater says which.
llvm::ModulePass *createLowerMeshIntrinsicsPass(ModuleUpdaterHelper &Updater);

/// Lets a mesh shader make the outputs of all views. Goes before the pass above.
llvm::ModulePass *createMeshMultiViewExpansionPass(uint32_t NumViews);

} // namespace zcc

#endif
