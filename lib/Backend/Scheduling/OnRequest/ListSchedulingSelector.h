//===- ListSchedulingSelector.h - Which of two ready units comes first? ---===//
//
// The ready queue asks for each pair. Every answer gives a valid order; the selectors differ in
// what they take for a good one.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_ONREQUEST_LISTSCHEDULINGSELECTOR_H
#define ZGPU_BACKEND_SCHEDULING_ONREQUEST_LISTSCHEDULINGSELECTOR_H

#include <memory>

namespace zgpu {

class ZGPUGraphColoring;
struct SchedUnit;
struct ZGPUReadyQueue;
struct ZGPUSchedMode;

/// What a rule says about two units: the best one so far, LHS, and a candidate, RHS.
enum Path { NONE_SELECT, PICK_LHS, PICK_RHS };

/// The one that has the property wins over the one that hasn't.
inline Path preferIf(bool LHS, bool RHS) {
  return LHS == RHS ? NONE_SELECT : LHS ? PICK_LHS : PICK_RHS;
}
inline Path preferUnless(bool LHS, bool RHS) { return preferIf(RHS, LHS); }
template <typename T> Path preferLarger(T LHS, T RHS) {
  return LHS == RHS ? NONE_SELECT : LHS > RHS ? PICK_LHS : PICK_RHS;
}
template <typename T> Path preferSmaller(T LHS, T RHS) { return preferLarger(RHS, LHS); }

class ZGPUListSchedulingSelector {
public:
  explicit ZGPUListSchedulingSelector(ZGPUReadyQueue &Queue) : Queue(Queue) {}
  virtual ~ZGPUListSchedulingSelector() = default;
  /// Before the first unit of a region is chosen, and before each choice.
  virtual void startRegion() {}
  virtual void startStep() {}
  /// Is the candidate better than the best unit so far?
  bool selectCandidate(SchedUnit &Best, SchedUnit &Candidate);

protected:
  virtual bool pick(SchedUnit &LHS, SchedUnit &RHS) = 0;
  const ZGPUSchedMode &getMode() const;

  ZGPUReadyQueue &Queue;
};

/// The place in the program that a unit is judged by: its own, or that of its first reader when it
/// reads no register, since such a unit can stand anywhere.
unsigned getOrderKey(const SchedUnit &Unit);
/// The unit that comes first in the program.
Path preferProgramOrder(const SchedUnit &LHS, const SchedUnit &RHS);

std::unique_ptr<ZGPUListSchedulingSelector> createTopDownSelector(ZGPUReadyQueue &Queue);
std::unique_ptr<ZGPUListSchedulingSelector> createBottomUpSelector(ZGPUReadyQueue &Queue,
                                                                   ZGPUGraphColoring &Coloring);
std::unique_ptr<ZGPUListSchedulingSelector> createPostRASelector(ZGPUReadyQueue &Queue);

} // namespace zgpu

#endif
