#include "Backend/Scheduling/SchedulerOptions.h"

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
