//===- ListSchedulingSelector.h - Which of two ready units comes first? ---===//
//
// The ready queue asks for each pair. Every answer gives a valid order; the selectors differ in
// what they take for a good one.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_LISTSCHEDULINGSELECTOR_H
#define ZGPU_BACKEND_SCHEDULING_LISTSCHEDULINGSELECTOR_H

#include <memory>

namespace zgpu {

class ZGPUGraphColoring;
struct SchedUnit;
struct ZGPUReadyQueue;

class ZGPUListSchedulingSelector {
public:
  explicit ZGPUListSchedulingSelector(ZGPUReadyQueue &Queue) : Queue(Queue) {}
  virtual ~ZGPUListSchedulingSelector() = default;
  /// Is the candidate better than the best unit so far?
  virtual bool selectCandidate(SchedUnit &Best, SchedUnit &Candidate) = 0;

protected:
  ZGPUReadyQueue &Queue;
};

std::unique_ptr<ZGPUListSchedulingSelector> createTopDownSelector(ZGPUReadyQueue &Queue);
std::unique_ptr<ZGPUListSchedulingSelector> createBottomUpSelector(ZGPUReadyQueue &Queue,
                                                                   ZGPUGraphColoring &Coloring);
std::unique_ptr<ZGPUListSchedulingSelector> createPostRASelector(ZGPUReadyQueue &Queue);

} // namespace zgpu

#endif
