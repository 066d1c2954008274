//===- PerDrawOffsets.h - Buffers that each draw binds elsewhere ----------===//
//
// A draw can bind a buffer at an offset of its own. The shader reads this offset from
// another buffer and adds it to each row:
//
//   %offset = ldc(...)           !zgpu.per.draw.offset
//   %row = add (lshr %offset, 4), 5
//   ldc(buffer 2, %row)          !zgpu.use.per.draw.offset
//
// For a preload the row must be known. So the load reads a copy of the row without the
// offset, here 5, while it is decided what moves into registers. The preload adds the
// offset for all; a load that stays in memory gets its own row back.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_PREPARATION_PRELOAD_PERDRAWOFFSETS_H
#define ZGPU_BACKEND_PREPARATION_PRELOAD_PERDRAWOFFSETS_H

#include "Backend/Preparation/Preload/PreloadState.h"

namespace zgpu {

class PerDrawOffsets {
public:
  struct Offset {
    unsigned Id = 0;                ///< 0 when there is none
    llvm::Instruction *V = nullptr; ///< in bytes, a multiple of a row
  };

  explicit PerDrawOffsets(PreloadState &State) : State(State) {}

  /// Takes the offsets out of the rows of all Loads. Those where that doesn't work, and those whose
  /// preload couldn't add the offset, become non-promotable.
  void split(llvm::ArrayRef<llvm::CallInst *> Loads);
  /// Gives the offsets back to loads that stay in memory.
  void finish();

  Offset get(const llvm::CallInst &Load) const { return Offsets.lookup(&Load); }
  /// Does the function read such offsets?
  bool empty() const { return IsEmpty; }

private:
  void findDependents(llvm::ArrayRef<llvm::CallInst *> Loads);
  llvm::Instruction *findOffset(llvm::Value *Row) const;
  llvm::Value *withoutOffset(llvm::Value *V);
  bool canPreload(const ConstantLoad &Load) const;
  void rebaseClamp(llvm::CallInst &Load);

  PreloadState &State;
  bool IsEmpty = true;
  llvm::SmallPtrSet<const llvm::Value *, 8> Sources; ///< the offsets themselves
  llvm::DenseSet<const llvm::Value *> Dependents;    ///< what is computed from them
  llvm::DenseMap<const llvm::Value *, llvm::Value *> Copies;
  llvm::DenseMap<const llvm::CallInst *, Offset> Offsets;
  llvm::MapVector<llvm::CallInst *, llvm::Value *> OwnRows; ///< with the offset
};

} // namespace zgpu

#endif
