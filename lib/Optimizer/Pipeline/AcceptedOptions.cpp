//===- AcceptedOptions.cpp - Switches that do nothing any more ------------===//

#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

namespace {

/// Numbered by their lines, since nobody reads them.
template <int Line> struct AcceptedOption;

} // namespace

#define ACCEPTED_OPTION(Type, Name, Default, Description)                                          \
  template <> struct AcceptedOption<__LINE__> { static cl::opt<Type> Option; };                    \
  cl::opt<Type> AcceptedOption<__LINE__>::Option(Name, cl::Hidden, cl::init(Default),              \
                                                 cl::desc(Description));
#include "Optimizer/Pipeline/AcceptedOptions.def"

} // namespace zgpu
