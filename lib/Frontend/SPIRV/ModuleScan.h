//===- ModuleScan.h - A first look at a whole SPIR-V module ----------------===//
//
// Some things must be known before the first instruction is translated: what the shader
// reaches, where the functions are and whom they call, what a geometry shader writes
// besides vertices, and whether a shader needs what only the link knows. What the shader
// doesn't reach isn't looked at.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_SPIRV_MODULESCAN_H
#define ZCC_FRONTEND_SPIRV_MODULESCAN_H

#include "Frontend/SPIRV/SPVVisitor.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/ADT/SparseBitVector.h"

namespace zcc {

struct SPVModuleScan {
  struct Parameter {
    uint32_t typeId;
    uint32_t id;
  };

  /// Reads visitor's words. `stage` is the IR builder's number of the stage that is compiled.
  void run(const SPVVisitor &visitor, uint32_t stage, SPVModuleLayout &layout);

  /// Marks all that a function calls, and what those call. False when one of them calls itself.
  bool markCallees(uint32_t functionId, llvm::BitVector &functions) const;

  bool mUseOpLineInfo = false;
  /// A multisampled image type or any sampled image type.
  bool mHasMsOrSampledImage = false;
  bool mHasAtomics = false;
  /// A pointer to shared memory comes out of a variable, a choice or a function.
  bool choosesSharedPointers = false;
  /// A geometry shader writes buffers or images.
  bool writesMemoryInGeometry = false;
  /// Why nothing can be compiled before the link.
  bool stopSpecArray = false;
  bool stopSubpassLoad = false;

  /// Results of specialization constants, but not of composite ones.
  llvm::DenseSet<uint32_t> mSpecConstantIds;
  llvm::DenseMap<uint32_t, llvm::SparseBitVector<>> mCallGraph;
  llvm::DenseMap<uint32_t, llvm::SmallVector<Parameter, 4>> mFunctionParamMap;
  llvm::DenseMap<uint32_t, uint32_t> mFunctionTypeMap;
};

} // namespace zcc

#endif
