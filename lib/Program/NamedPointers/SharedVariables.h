//===- SharedVariables.h - Memory that a work group shares ------------------===//
//
// Shared variables lie in local memory, one behind the other in the order in which the
// shader first accesses them. Those that begin as zero come last, so that one loop
// clears them. What finds no room there gets a place for each work group in global
// memory.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_NAMEDPOINTERS_SHAREDVARIABLES_H
#define ZCC_PROGRAM_NAMEDPOINTERS_SHAREDVARIABLES_H

#include "Program/NamedPointers/ConstantBuffers.h"

namespace zcc {

class SharedVariables {
public:
  /// Gives all variables their places.
  SharedVariables(LoweringState &State, ConstantBuffers &Constants);

  /// Replaces a load, a store or an atomic.
  void lowerAccess(llvm::Instruction *Access, llvm::GlobalVariable *Variable);
  /// Where a variable lies in local memory; nothing when it isn't there.
  std::optional<uint32_t> getLocalOffset(llvm::GlobalVariable *Variable) const;
  /// Where the local memory of this work group begins when several share one: null when they don't.
  llvm::Value *getPackedLocalBase();

  /// Clears what begins as zero, and notes how much memory the shader needs.
  void finish();

private:
  llvm::Value *getPackedGroup();
  struct Place {
    bool IsLocal = true;
    bool Is16Bit = false; ///< numbers that fit are kept in half their size
    uint32_t Offset = 0;
    uint64_t Bytes = 0; ///< of the variable's type
    llvm::Align Alignment;
  };
  /// Part of the memory, in bytes.
  struct Region {
    uint32_t Start = 0, End = 0;
  };

  bool canBe16Bit(llvm::GlobalVariable *Variable,
                  llvm::ArrayRef<llvm::Instruction *> Accesses) const;
  void place(llvm::GlobalVariable *Variable, bool Is16Bit);
  llvm::Value *getPointer(llvm::Instruction *Access, const Place &Where, llvm::Type *Pointee);
  llvm::Value *getGlobalPointer(llvm::IRBuilder<> &Builder, llvm::Value *Offset,
                                llvm::Type *Pointee);
  llvm::Value *getWorkGroupBase();
  llvm::Value *getLocalInvocationIndex(llvm::IRBuilder<> &Builder);
  void storeZeros(llvm::IRBuilder<> &Builder, llvm::Value *Offset, llvm::Type *Zeros,
                  uint32_t Count, uint32_t Distance, bool IsLocal);
  void clear(Region Zeros, bool IsLocal);
  void limitByPointer(llvm::Instruction &Access);

  LoweringState &State;
  ConstantBuffers &Constants;
  llvm::DenseMap<llvm::GlobalVariable *, Place> Places;
  /// Accesses by pointers that the shader has chosen from several.
  llvm::SmallVector<llvm::WeakVH, 4> ByPointer;
  llvm::Align LargestAlignment{4};
  uint32_t LocalLimit = 0, LocalUsed = 0, GlobalUsed = 0;
  Region LocalZeros, GlobalZeros;
  bool IsPacked = false;   ///< several work groups share the local memory of one
  uint32_t PackedRows = 1; ///< the same in OpenGL ES, where groups stand on one another

  llvm::Value *PackedLocalBase = nullptr, *WorkGroupBase = nullptr;
};

} // namespace zcc

#endif
