//===- PassDisableFlags.h - The machine passes that a compile drops -------===//

#ifndef ZGPU_BACKEND_TARGET_PASSDISABLEFLAGS_H
#define ZGPU_BACKEND_TARGET_PASSDISABLEFLAGS_H

#include <cstdint>

namespace zgpu {

/// ContextSlot::PassSwitches points to the bytes of the running compile. 1 drops a pass.
struct PassDisableFlags {
  uint8_t MachineCSE = 0;
  uint8_t DeadMI = 0;
  uint8_t LoopStrengthReduce = 0;
  uint8_t TailDuplicate = 0;
  uint8_t StackSlotColoring = 0;
  uint8_t WaveBarriers = 0;
  uint8_t GlobalAllocator = 0; ///< the greedy one takes its place
};

} // namespace zgpu

#endif
