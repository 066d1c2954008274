//===- RandomFunction.h - Machine functions for testing allocators --------===//

#ifndef ZGPU_TESTS_BACKEND_REGISTERS_RANDOMFUNCTION_H
#define ZGPU_TESTS_BACKEND_REGISTERS_RANDOMFUNCTION_H

#include <cstdint>

namespace llvm {
class MachineFunction;
}

namespace zgpu {

/// What a random function consists of. The numbers behind Statements are percentages of them.
struct RandomFunctionShape {
  uint64_t Seed = 0;
  unsigned Statements = 60;
  unsigned Halves = 0;     ///< 16-bit arithmetic
  unsigned Groups = 0;     ///< loads and stores of four consecutive registers
  unsigned Predicates = 0; ///< comparisons whose results live on
  unsigned Extracts = 0;   ///< halves of full registers
  unsigned Branches = 10;
  unsigned Loops = 5;
  unsigned LaneChoices = 0; ///< branches that GETONE makes
  unsigned Calls = 0;
  unsigned Immediates = 15; ///< percentage of the PHIs' inputs
  unsigned Arrays = 0;      ///< reads and writes through a0
  unsigned Uniforms = 0;    ///< values in uniform registers
  unsigned Knots = 0;       ///< cycles with two ways in
  unsigned Peaks = 0;       ///< sums of four values that nothing else reads
  unsigned MaxPHIs = 6;     ///< in one block
  bool InputsAndOutputs = false;
  unsigned LongLived = 0; ///< values that are read again at the end
  unsigned Reach = 0;     ///< operands are mostly among this many latest values, 0 = all
};

/// Fills MF with code in SSA form.
void buildRandomFunction(llvm::MachineFunction &MF, const RandomFunctionShape &Shape);

} // namespace zgpu

#endif
