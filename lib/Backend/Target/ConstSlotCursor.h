//===- ConstSlotCursor.h - Hands out constant registers one by one --------===//

#ifndef ZGPU_BACKEND_TARGET_CONSTSLOTCURSOR_H
#define ZGPU_BACKEND_TARGET_CONSTSLOTCURSOR_H

#include <cstdint>

namespace zgpu {

/// Several passes place constants one behind the other and share this cursor. It counts components
/// of 32 bits; an alignment of 0 aligns nothing.
struct ConstSlotCursor {
  uint32_t next = 0;          ///< the next free component
  uint32_t last = 0xFFFFFFFF; ///< where the last allocation starts

  void alignTo(uint32_t N) {
    if (N > 1)
      next = (next + N - 1) / N * N;
  }

  /// Returns the first component of Size new ones. Without a size nothing moves.
  uint32_t allocate(uint32_t Size, uint32_t EndAlign, uint32_t StartAlign) {
    if (Size == 0)
      return next;
    alignTo(StartAlign);
    last = next;
    next += Size;
    alignTo(EndAlign);
    return last;
  }
};

} // namespace zgpu

#endif
