//===- BackendSwitches.h - Command-line options of the code generator -----===//
//
// They hold for the whole process and keep their values from one compile to the
// next. CompileOptions has most of them in the form that passes read.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_BACKENDSWITCHES_H
#define ZGPU_BACKEND_TARGET_BACKENDSWITCHES_H

#include "Backend/Target/CompileOptions.h"
#include "llvm/Support/CommandLine.h"

namespace zgpu::BackendSwitch {

#define SWITCH(Type, Name, Option, Help, Default, Visibility) extern llvm::cl::opt<Type> Name;
#include "Backend/Target/BackendSwitches.def"

constexpr AllocatorKind NoAllocatorForced = AllocatorKind(3);
extern llvm::cl::opt<AllocatorKind> ForceRA;

} // namespace zgpu::BackendSwitch

namespace zgpu {

/// Reads a flag that LLVM or another unit declares, by its name. False when nobody does.
bool isFlagSet(llvm::StringRef Name);

} // namespace zgpu

#endif
