//===- LongSyncNotes.h - What the first scheduler leaves for the second ---===//
//
// Samples of one texture are put next to each other in the order of their addresses. That pays only
// when the order outlives register allocation. So the first scheduler notes in the module in which
// blocks it did so, and the second one keeps these instructions together.
//
// Blocks are known by the names of their IR blocks; those without a name share their notes, which
// costs freedom, not correctness.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_ONREQUEST_LONGSYNCNOTES_H
#define ZGPU_BACKEND_SCHEDULING_ONREQUEST_LONGSYNCNOTES_H

#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/StringMap.h"

namespace llvm {
class MachineBasicBlock;
class Module;
} // namespace llvm

namespace zgpu {

class LongSyncNotes {
public:
  struct BlockNotes {
    llvm::SmallSetVector<unsigned, 2> Opcodes; ///< of samples that were ordered by address
    bool KeepsOrder = false;                   ///< all long-latency instructions stay as they are
  };

  static void noteOrderedSamples(const llvm::MachineBasicBlock &MBB, unsigned Opcode);
  static void noteKeptOrder(const llvm::MachineBasicBlock &MBB);

  /// Notes of another form are passed over.
  void read(const llvm::Module &M);
  /// Null when there are none.
  const BlockNotes *find(const llvm::MachineBasicBlock &MBB) const;

private:
  llvm::StringMap<BlockNotes> Blocks;
};

} // namespace zgpu

#endif
