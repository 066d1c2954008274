//===- GpuAA.h - Which pointers can't meet --------------------------------===//
//
// LLVM's alias analyses know nothing of our address spaces. This one does:
//
//   constant memory and uniform registers meet no other address space
//   two named address spaces meet only when the module lists both as a set
//   a named one meets global memory only when it is in that set
//   a named one meets shared memory only when its variable lies there
//   two others meet only when one of them is generic
//
// In memory of a fixed layout, two constant addresses meet only when they overlap.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_GPUAA_H
#define ZGPU_OPTIMIZER_GENERIC_GPUAA_H

#include "llvm/ADT/SmallSet.h"
#include "llvm/Analysis/AliasAnalysis.h"

namespace llvm {
class ImmutablePass;
}

namespace zgpu {

class GpuAA : public llvm::AAResultBase<GpuAA> {
public:
  explicit GpuAA(const llvm::Module &M) : M(M) {}
  const llvm::Module &getModule() const { return M; }

  llvm::AliasResult alias(const llvm::MemoryLocation &A, const llvm::MemoryLocation &B,
                          llvm::AAQueryInfo &Query);
  /// A kill ends writes, but loads see the same behind it.
  llvm::ModRefInfo getModRefInfo(const llvm::CallBase *Call, const llvm::MemoryLocation &Location,
                                 llvm::AAQueryInfo &Query);
  using AAResultBase::getModRefInfo;
  /// The analysis has no state that a change of the IR could make wrong.
  bool invalidate(llvm::Function &, const llvm::PreservedAnalyses &,
                  llvm::FunctionAnalysisManager::Invalidator &) {
    return false;
  }

private:
  const llvm::Module &M;
};

/// Are both named, and listed as a set whose members may share memory?
bool mayNamedAddrSpacesAlias(const llvm::Module &M, unsigned First, unsigned Second);

/// May pointers into two different address spaces meet?
bool canSpacesMeet(const llvm::Module &M, const llvm::Type *TypeA, const llvm::Type *TypeB);

/// The named address spaces of uniforms: nothing that a shader does changes them.
llvm::SmallSet<unsigned, 8> findUniformSpaces(const llvm::Module &M);

/// The variable behind a pointer into a named address space, when a list such as
/// ModuleName::SymbolsShared has it; else null.
const llvm::GlobalVariable *findSymbol(const llvm::Module &M, const llvm::Type *PointerType,
                                       llvm::StringRef List);
/// Does that variable lie in shared memory?
bool isSharedSymbol(const llvm::Module &M, const llvm::Type *PointerType);

/// Makes the answers known to all users of LLVM's alias analysis.
llvm::ImmutablePass *createGpuAAWrapperPass();

} // namespace zgpu

#endif
