//===- NamedPointer.h - Pointers into the storage of one variable ---------===//
//
// A pointer in a named address space denotes a place in the storage that the
// driver gives to one variable, a uniform block for example. The number of the
// address space counts the nodes of the named metadata
// `zgpu.named_addrspace.bases`, whose operand 0 is the variable.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_NAMEDPOINTER_H
#define ZGPU_FOUNDATION_NAMEDPOINTER_H

#include "Foundation/IRExtensions.h"
#include "llvm/IR/GlobalVariable.h"
#include "llvm/IR/Metadata.h"

namespace zgpu {

struct ZGPUNamedPointer {
  /// Is V a pointer into a named address space?
  static bool IsNamedPointer(const llvm::Value *V) {
    return V->getType()->isPointerTy() &&
           isNamedAddressSpace(V->getType()->getPointerAddressSpace());
  }

  /// The variable behind a pointer type; null for an ordinary address space and for one without a
  /// variable. Bases is the module's list, which must be there for a named address space.
  static llvm::GlobalVariable *getAddrSpaceBase(const llvm::Type *PointerType,
                                                const llvm::NamedMDNode *Bases);
};

} // namespace zgpu

#endif
