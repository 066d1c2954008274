#include "Backend/Target/BackendSwitches.h"

using namespace llvm;

namespace zgpu::BackendSwitch {

#define SWITCH(Type, Name, Option, Help, Default, Visibility)                                      \
  cl::opt<Type> Name(Option, cl::desc(Help), cl::init(Default), cl::Visibility);
#include "Backend/Target/BackendSwitches.def"

cl::opt<AllocatorKind> ForceRA("zgpu-force-ra",
                               cl::desc("Force enabling specific register allocator"),
                               cl::init(NoAllocatorForced), cl::Hidden,
                               cl::values(clEnumValN(GreedyAllocator, "greedy", "Greedy RA"),
                                          clEnumValN(GlobalAllocator, "global", "Global RA")));

} // namespace zgpu::BackendSwitch

bool zgpu::isFlagSet(StringRef Name) {
  cl::Option *Option = cl::getRegisteredOptions().lookup(Name);
  return Option && static_cast<cl::opt<bool> *>(Option)->getValue();
}
