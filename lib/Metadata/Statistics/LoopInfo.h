//===- LoopInfo.h - The loops of a shader's code --------------------------===//

#ifndef ZCC_METADATA_STATISTICS_LOOPINFO_H
#define ZCC_METADATA_STATISTICS_LOOPINFO_H

#include "llvm/ADT/ArrayRef.h"
#include <cstdint>
#include <vector>

namespace zcc {

/// Finds the backward branches of a shader, and how often the loops run whose bound is a number.
/// Then follows the code: enter(0), enter(1) ...
class LoopInfo {
public:
  explicit LoopInfo(llvm::ArrayRef<uint64_t> Words);

  void enter(uint32_t Word);
  bool isInLoop() const { return !Open.empty(); }
  /// The product of the trip counts of the loops around the word.
  uint32_t getWeight() const { return Open.empty() ? 1 : Open.back().Weight; }

private:
  struct Loop {
    uint32_t Start, End, TripCount;
  };
  struct OpenLoop {
    uint32_t End, Weight;
  };
  bool areNested() const;

  std::vector<Loop> Loops; ///< by their first words
  std::vector<OpenLoop> Open;
  size_t Next = 0;
};

} // namespace zcc

#endif
