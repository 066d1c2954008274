//===- SchedulerOptions.h - Command-line options of the list scheduler ----===//

#ifndef ZGPU_BACKEND_SCHEDULING_SCHEDULEROPTIONS_H
#define ZGPU_BACKEND_SCHEDULING_SCHEDULEROPTIONS_H

#include "llvm/Support/CommandLine.h"

namespace zgpu::SchedulerOption {

#define OPTION(Type, Name, Option, Help, Default) extern llvm::cl::opt<Type> Name;
#include "Backend/Scheduling/SchedulerOptions.def"

enum SchedDirection : unsigned { DirDefault = 0, Fwd = 1, Bwd = 2 };
extern llvm::cl::opt<SchedDirection> DirSched;

} // namespace zgpu::SchedulerOption

namespace zgpu {

/// Counts choices over the whole process, to find the one that breaks a shader. Behind the last one
/// that `max-move` allows, the program's own order stays.
bool mayMove();

} // namespace zgpu

#endif
