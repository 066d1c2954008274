//===- PromotionOptions.h - Switches of the way into uniform registers ----===//
//
// They hold for the whole process. What a driver sets is in CompileOptions.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_UNIFORM_PROMOTIONOPTIONS_H
#define ZGPU_BACKEND_UNIFORM_PROMOTIONOPTIONS_H

#include "llvm/Support/CommandLine.h"

namespace zgpu::PromotionOption {

#define OPTION(Type, Name, Option, Help, Default) extern llvm::cl::opt<Type> Name;
#include "Backend/Uniform/PromotionOptions.def"

} // namespace zgpu::PromotionOption

#endif
