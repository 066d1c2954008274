//===- PeepholeOptions.h - Switches of the peephole rules -----------------===//
//
// They hold for the whole process. What a driver sets is in CompileOptions.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_PEEPHOLE_PEEPHOLEOPTIONS_H
#define ZGPU_BACKEND_PEEPHOLE_PEEPHOLEOPTIONS_H

#include "llvm/Support/CommandLine.h"

namespace zgpu::PeepholeOption {

#define OPTION(Type, Name, Option, Help, Default) extern llvm::cl::opt<Type> Name;
#include "Backend/Peephole/PeepholeOptions.def"

} // namespace zgpu::PeepholeOption

#endif
