//===- RandomIR.h - Functions on integers for testing selection -----------===//

#ifndef ZGPU_TESTS_BACKEND_SELECTION_RANDOMIR_H
#define ZGPU_TESTS_BACKEND_SELECTION_RANDOMIR_H

#include <cstdint>

namespace llvm {
class Function;
class Module;
} // namespace llvm

namespace zgpu {

/// What a random function consists of. No function does anything undefined.
struct RandomIRShape {
  uint64_t Seed = 0;
  unsigned Statements = 25;
  bool OddForms = false; ///< also what only a pass before selection makes selectable
  bool Optimize = false; ///< sends the function through LLVM's optimiser
};

/// Adds a function i32 (i32, i32, i16, i8, i8 addrspace(1)*) to M. It reads and writes up to 64
/// bytes on both sides of the pointer.
llvm::Function *buildRandomIR(llvm::Module &M, const RandomIRShape &Shape);

} // namespace zgpu

#endif
