//===- ConstantBuffers.h - Which parts of buffers move into registers -----===//
//
// All loads that read one unit of a constant buffer (16 components) make a Candidate.
// A load whose index the shader computes can reach any row of what it indexes, so it
// takes the whole, together with what others read of it:
//
//   ldc(buffer 2, row 1)      units 0 to 0          ldc(buffer 3, row %i)   units 0 to 7
//   ldc(buffer 2, row 9)      units 2 to 2          ldc(buffer 3, row 5)    the same
//
// There are more uniforms than registers. Candidates that are read most often for their
// size come first; neighbours become one range, which the driver copies at once.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_PREPARATION_PRELOAD_CONSTANTBUFFERS_H
#define ZGPU_BACKEND_PREPARATION_PRELOAD_CONSTANTBUFFERS_H

#include "Backend/Preparation/Preload/PerDrawOffsets.h"
#include "Backend/Preparation/Preload/PreloadState.h"
#include <map>

namespace zgpu {

/// A range of a buffer. Units and rows count from the start of the buffer.
struct Candidate {
  unsigned size = 0;     ///< components to load
  unsigned maxIndex = 0; ///< the last row that is read
  unsigned weight = 0;   ///< how often it is read; known when not all candidates fit
  unsigned slot = 0;
  unsigned startUnit = 0, lastUnit = 0;
  int32_t bindlessBase = -1; ///< the heap of the descriptor
  int32_t descOffset = 0;    ///< its number there
  unsigned dynOffsetId = 0;  ///< stands for a number that the shader computes
  bool isDynBindlessOffset = false;
  bool hasDynIndex = false;
  PerDrawOffsets::Offset PerDraw;
  llvm::SmallVector<llvm::CallInst *, 4> Loads;
  unsigned NumJoined = 0; ///< the first loads, which were candidates until an index took them all

  bool isBindless() const { return bindlessBase != -1; }
};

class ConstantBuffers {
public:
  ConstantBuffers(PreloadState &State, PerDrawOffsets &PerDraw) : State(State), PerDraw(PerDraw) {}

  /// Takes a load into account.
  void add(llvm::CallInst &Load);
  /// Chooses what fits. The rest stays in memory.
  void select();
  /// Places what was chosen in registers, and tells the driver and selection.
  void publish();

private:
  /// Which buffer: a slot, or a descriptor.
  struct Key {
    unsigned slot = 0;
    int32_t bindlessBase = -1, descOffset = 0;
    unsigned dynOffsetId = 0, perDrawOffset = 0;
    auto getFields() const {
      return std::tie(slot, bindlessBase, dynOffsetId, descOffset, perDrawOffset);
    }
    bool operator<(const Key &Other) const { return getFields() < Other.getFields(); }
  };
  struct CBInfo {
    bool HasDynIndex = false;                 ///< some load takes all of the buffer
    bool SizeMismatch = false;                ///< some loads index only a part of it
    std::map<unsigned, Candidate> Candidates; ///< by their first unit
  };
  /// What one load reads.
  struct Access {
    bool IsIndexed = false;
    bool IsPart = false; ///< it indexes a part of the buffer
    unsigned StartUnit = 0;
    uint64_t Components = 0; ///< in whole units
    unsigned LastRow = 0;
  };

  enum class Fate { Unknown, StaysInBuffer, MayMove };
  Fate classify(llvm::CallInst &Load, Key &Buffer, uint64_t &Components);
  Fate findBuffer(const ConstantLoad &Load, Key &Buffer);
  bool findAccess(const ConstantLoad &Load, const Key &Buffer, Access &Reads);
  bool joinWhole(CBInfo &Info, Access &Reads, llvm::SmallVectorImpl<llvm::CallInst *> &Loads);
  unsigned getWeight(const llvm::CallInst &Load, uint64_t Carried) const;
  unsigned getWeight(const Candidate &C) const;
  bool isSharedByStages(unsigned Slot) const;
  void setSharedSize(Candidate &C, const llvm::CallInst &Load);
  void stayInBuffer(const llvm::CallInst &Load, const Key &Buffer, uint64_t Components);
  uint64_t getLimit(const Candidate &C) const;
  bool haveAllRoom(llvm::ArrayRef<Candidate> All) const;
  void reject(Candidate &C);

  bool isSharedRange(const Candidate &C) const;
  bool loadsInPreamble(const Candidate &C) const;
  void place(Candidate &C);
  void addUsageNode();
  void markPromoted(const Candidate &C, llvm::GlobalVariable &Registers);
  void moveToUsers(llvm::CallInst &Load) const;
  void loadInPreamble(const Candidate &C, llvm::GlobalVariable &Registers, unsigned First);
  void addDynamicCacheData(const Candidate &C);

  PreloadState &State;
  PerDrawOffsets &PerDraw;
  std::map<Key, CBInfo> Buffers;
  std::map<Key, llvm::SmallDenseSet<uint64_t, 8>> RowsLeft; ///< that loads from memory read
  std::vector<Candidate> Selected;
  unsigned NumUniformLoads = 0, NumSkippedUniformLoads = 0;
};

} // namespace zgpu

#endif
