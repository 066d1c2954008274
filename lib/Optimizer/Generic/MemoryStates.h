//===- MemoryStates.h - Has anything written here meanwhile? --------------===//
//
// Two loads of one address give the same when they find the memory in the same state. A state is a
// number, and each address space has its own. Variables of the function itself all share one.
//
//   1. A write gives new numbers to all spaces that it may change.
//   2. So does a block with several ways to it, when these bring different numbers, or when it
//      begins a loop in which something may write to the space.
//
// The work grows with the size of the function, no matter how often it loads.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_MEMORYSTATES_H
#define ZGPU_OPTIMIZER_GENERIC_MEMORYSTATES_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/SmallVector.h"
#include <array>
#include <utility>
#include <vector>

namespace llvm {
class BasicBlock;
class DominatorTree;
class Function;
class Instruction;
class Value;
} // namespace llvm

namespace zgpu {

class MemoryStates {
public:
  /// Blocks in reverse post-order.
  MemoryStates(const llvm::DominatorTree &DT, llvm::ArrayRef<llvm::BasicBlock *> Blocks);

  size_t getInstructionCount() const { return InstructionCount; }
  /// The place of a block in the order.
  unsigned getNumber(const llvm::BasicBlock &Block) const { return Numbers.lookup(&Block); }

  /// Goes to the begin of a block. All blocks before it in the order that lead to it are left.
  void enter(unsigned Block);
  /// Goes on from the end of a block.
  void leave(unsigned Block) { llvm::copy(getNow(), getAtEnd(Block).begin()); }
  /// Takes account of what I may write.
  void pass(const llvm::Instruction &I);
  /// What a load from Pointer finds.
  unsigned getState(const llvm::Value &Pointer) const { return Now[getGroup(Pointer)]; }
  /// What a call finds that may read anything.
  unsigned getStateOfAll() const { return Now[All]; }

private:
  /// A set of groups, a bit each. Each address space is one.
  using Groups = uint32_t;
  static constexpr unsigned MostGroups = 32;
  /// What calls read, and address spaces without a group of their own. Each write changes it.
  static constexpr unsigned All = 0;

  /// A load, store or call, with the number of its block.
  using Access = std::pair<unsigned, const llvm::Instruction *>;
  void addSpaces(const llvm::Module &M, llvm::ArrayRef<Access> Accesses);
  unsigned getGroup(const llvm::Value &Pointer) const;
  Groups getWritten(const llvm::Instruction &I) const;
  void renew(Groups New);
  Groups getWrittenInLoop(unsigned First) const;

  const llvm::DominatorTree &DT;
  llvm::ArrayRef<llvm::BasicBlock *> Blocks;
  llvm::DenseMap<const llvm::BasicBlock *, unsigned> Numbers;
  size_t InstructionCount = 0;

  llvm::DenseMap<unsigned, unsigned> Spaces;
  unsigned GroupCount = 1;
  /// What a write to a group changes; at All, what one to an unknown place changes.
  std::array<Groups, MostGroups> Changed = {1 << All};

  /// The states of all groups.
  llvm::MutableArrayRef<unsigned> getNow() { return {Now.data(), GroupCount}; }
  llvm::MutableArrayRef<unsigned> getAtEnd(unsigned Block) {
    return {&AtEnd[Block * GroupCount], GroupCount};
  }
  std::array<unsigned, MostGroups> Now = {};
  unsigned NewestState = 0;
  std::vector<Groups> Written; ///< in each block
  std::vector<unsigned> AtEnd; ///< of each block, a state for each group
};

} // namespace zgpu

#endif
