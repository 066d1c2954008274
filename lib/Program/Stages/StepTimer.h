//===- StepTimer.h - How long a step of a stage takes ---------------------===//

#ifndef ZCC_PROGRAM_STAGES_STEPTIMER_H
#define ZCC_PROGRAM_STAGES_STEPTIMER_H

#include "Foundation/Recovery.h"
#include "Request/CompileData.h"

namespace zcc {

/// Adds the time of its life to the driver's record, when there is one.
class StepTimer {
public:
  explicit StepTimer(CompileStatistics *Statistics)
      : Statistics(Statistics), Start(Statistics ? zgpu::getSteadyClockMicros() : 0) {}
  ~StepTimer() {
    if (Statistics)
      Statistics->compileMicroseconds += zgpu::getSteadyClockMicros() - Start;
  }
  StepTimer(const StepTimer &) = delete;
  StepTimer &operator=(const StepTimer &) = delete;

private:
  CompileStatistics *Statistics;
  uint64_t Start;
};

} // namespace zcc

#endif
