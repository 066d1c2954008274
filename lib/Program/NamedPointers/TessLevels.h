//===- TessLevels.h - Tessellation levels of a control shader ---------------===//
//
// The first invocation of a patch hands the levels to the tessellator. When nobody else has
// written them, they needn't go through memory, where the patch would wait for each of them.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_NAMEDPOINTERS_TESSLEVELS_H
#define ZCC_PROGRAM_NAMEDPOINTERS_TESSLEVELS_H

#include "Program/NamedPointers/LoweringState.h"
#include "llvm/ADT/Optional.h"

namespace zcc {

/// Levels are counted through: four outer ones, then two inner ones. They stay in registers when
///
///   1. each access says by constants which levels it means, and
///   2. each store stands where all invocations run it, or, in a shader that reads no level,
///      where only the first one does.
///
/// Everything is decided on the code as it is before any access is lowered.
class TessLevels {
public:
  static constexpr unsigned FirstInner = 4, Count = 6;
  struct Variables {
    llvm::GlobalVariable *Outer = nullptr, *Inner = nullptr, *InvocationId = nullptr;
  };

  TessLevels(LoweringState &State, const Variables &Names);

  bool areInRegisters() const { return Locals[0]; }
  /// A bit for each level that the shader writes at a known place.
  unsigned getWritten() const { return Written; }

  // For levels in registers:

  /// Replaces a load or a store.
  void lowerAccess(llvm::Instruction *Access);
  llvm::Value *get(unsigned Level, llvm::IRBuilder<> &Builder) const;
  /// Has the invocation written any level but 0? Null when each patch gets one.
  llvm::Value *getNonZeroTessFactorFlag(llvm::IRBuilder<> &Builder) const;
  /// Makes registers of them, when all code is there.
  void finish();

  /// Nobody sees the vertices of a patch without levels. Where such a patch would go on to the last
  /// block of the shader, it goes to End instead.
  void skipLastBlock(llvm::BasicBlock *End);

private:
  struct Range {
    unsigned First, Length;
    unsigned getMask() const { return ((1u << Length) - 1) << First; }
  };
  bool isLevel(const llvm::Instruction &I) const;
  llvm::Optional<Range> getTessFactorIndex(const llvm::Instruction &Access) const;
  bool canStayInRegisters(llvm::Function &Main) const;
  bool isFirstInvocation(const llvm::Value *Condition, bool Outcome) const;
  bool scanTessFactorStores(const llvm::BasicBlock &Block, unsigned &Zeros) const;
  bool isOnlyForVertices(const llvm::BasicBlock &Block) const;
  void findPatchesWithoutLevels(llvm::Function &Main);

  LoweringState &State;
  Variables Names;
  llvm::AllocaInst *Locals[Count] = {}, *NonZero = nullptr;
  unsigned Written = 0;
  bool NeedsFlag = false; ///< some patches get no level but 0
  llvm::BasicBlock *Last = nullptr;
  llvm::SmallVector<llvm::BranchInst *, 4> WaysToLast; ///< of patches without levels
};

} // namespace zcc

#endif
