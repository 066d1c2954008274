//===- LoweringState.h - What the lowerings of one stage share --------------===//

#ifndef ZCC_PROGRAM_NAMEDPOINTERS_LOWERINGSTATE_H
#define ZCC_PROGRAM_NAMEDPOINTERS_LOWERINGSTATE_H

#include "Analysis/AddressTerms.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Program/NamedPointers/Passes.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

/// The descriptor of a block in an array: First + Block * Stride. Without an index the first one.
llvm::Value *getDescriptorOfBlock(llvm::IRBuilder<> &Builder, uint32_t First, llvm::Value *Block,
                                  uint32_t Stride);

/// Whether buffers of bytes are read and written by words, without a view of their own.
bool hasByteBuffers(const NamedPointerOptions &Options);

class LoweringState {
public:
  LoweringState(llvm::Module &M, CompileData *Data, const NamedPointerOptions &Options,
                CBLocInfo &Locations);

  llvm::Module &M;
  const llvm::DataLayout &DL;
  const NamedPointerOptions &Options;
  CBLocInfo &Locations;
  ModuleUpdaterHelper Updater;
  const llvm::NamedMDNode *Bases;

  bool IsTCS = false, IsTES = false, IsGS = false;
  bool IsComputeLike = false; ///< has shared memory

  bool HasBindlessCB, HasBindlessUAV;
  uint32_t UAVDescSize = 64, UBODescSize = 64; ///< bytes of a descriptor
  bool HasByteBuffers;                         ///< buffers of bytes need no other view

  /// Where values go that the whole shader uses: behind the allocas of `main`.
  llvm::Instruction *EntryPoint = nullptr;
  void setFunction(llvm::Function &F);
  /// Where the code in place of I goes. That of the entry comes behind what the shader shares.
  llvm::IRBuilder<> getBuilder(llvm::Instruction *I) const { return llvm::IRBuilder<>(I); }

  /// The variable behind a pointer; null when it isn't in a named address space.
  llvm::GlobalVariable *getBase(const llvm::Value *Pointer) const;
  /// The variable's record, or null.
  const zgpu::ZGPUSymbolInfo *getSymbolInfo(llvm::GlobalVariable *Global) const;
  const zgpu::CBLocation *getCBLocation(llvm::GlobalVariable *Global) const;
  bool isBuffer(const llvm::GlobalVariable *Global) const { return Buffers.contains(Global); }
  bool isShared(const llvm::GlobalVariable *Global) const {
    return SharedVariables.contains(Global);
  }

  /// Wherever an address is made of an index, shaders that nobody trusts stay inside of what it
  /// belongs to: a variable of Bytes, in which they ask for a T.
  void keepInside(zgpu::AddressTerms &Place, uint64_t Bytes, llvm::Type *T,
                  llvm::IRBuilder<> &Builder) const;

  /// New takes the place of Old, which goes away when all accesses are lowered.
  void replace(llvm::Instruction *Old, llvm::Value *New) {
    if (New)
      Old->replaceAllUsesWith(New);
    Replaced.push_back(Old);
  }
  void eraseReplaced();

private:
  llvm::DenseMap<llvm::GlobalVariable *, zgpu::ZGPUSymbolInfo> Infos;
  llvm::SmallPtrSet<const llvm::GlobalVariable *, 16> Buffers, SharedVariables;
  llvm::SmallVector<llvm::Instruction *, 32> Replaced;
};

} // namespace zcc

#endif
