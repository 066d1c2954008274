/*
 * Defines the scheduler's options from the same list that the header expands into declarations,
 * and counts the choices that max-move allows.
 */
#include "Backend/Scheduling/SchedulerOptions.h"
#include <atomic>

using namespace llvm;

namespace zgpu::SchedulerOption {

#define OPTION(Type, Name, Option, Help, Default)                                                  \
  cl::opt<Type> Name(Option, cl::desc(Help), cl::init(Default), cl::Hidden);
#include "Backend/Scheduling/SchedulerOptions.def"

cl::opt<SchedDirection> DirSched("dir-sched", cl::desc("Choose scheduling direction"),
                                 cl::init(DirDefault), cl::Hidden,
                                 cl::values(clEnumValN(DirDefault, "DirDefault",
                                                       "Backward for Ridge and forward for others"),
                                            clEnumValN(Fwd, "Fwd", "Forward DAG schedule"),
                                            clEnumValN(Bwd, "Bwd", "Backward DAG schedule")));

} // namespace zgpu::SchedulerOption

namespace zgpu {

static cl::opt<unsigned> MaxMove("max-move", cl::desc("Only schedule up to <N> instructions"),
                                 cl::init(~0u), cl::ZeroOrMore);

bool mayMove() {
  // Without the option nothing is counted, and the shared counter stays untouched.
  if (!MaxMove.getNumOccurrences())
    return true;
  static std::atomic<unsigned> NumMoves{0};
  unsigned Moves = NumMoves;
  // A failed exchange loads the current count into Moves, so threads together can't exceed the
  // limit. With a limit of 2 the third call gets false, with 0 the first.
  while (Moves < MaxMove)
    if (NumMoves.compare_exchange_weak(Moves, Moves + 1))
      return true;
  return false;
}

} // namespace zgpu
