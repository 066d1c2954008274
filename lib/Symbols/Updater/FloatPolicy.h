//===- FloatPolicy.h - How freely float arithmetic may be changed -----------===//

#ifndef ZCC_SYMBOLS_UPDATER_FLOATPOLICY_H
#define ZCC_SYMBOLS_UPDATER_FLOATPOLICY_H

#include <cstdint>

namespace llvm {
class Instruction;
}

namespace zcc {

/// How exact an operation must be.
enum PrecisionKind : unsigned {
  DefaultPrecision = 0,
  InvariantPrecision = 1, ///< the same in every shader that computes the same
  PrecisePrecision = 2    ///< computed as it is written
};

/// Which floating-point flags the instructions of a shader get.
struct FloatPolicy {
  bool UnsafeAlgebra = false; ///< all flags
  bool RelaxedMath = false;   ///< those that OpenGL ES and Vulkan allow
  bool StrictZero = false;    ///< keeps infinities, NaNs and the sign of zeros
  /// The shader says it itself, for a single instruction.
  bool Explicit = false;
  uint32_t ExplicitFlags = 0; ///< bits as in LLVM: 1 reassoc, 2 nnan, 4 ninf, 8 nsz ...
  bool AsWritten = false;     ///< no flags at all, also with UnsafeAlgebra
};

/// A precise or invariant instruction gets a mark that says so, any other the flags of Policy.
///
/// LLVM has flags on arithmetic, `fneg`, `fcmp`, and on phis, selects and calls with a float
/// result. On a conversion from or to floats the mark `reassoc` stands for them.
void applyFloatPolicy(llvm::Instruction &I, PrecisionKind Precision, const FloatPolicy &Policy);

/// Takes flags and mark away: the instruction computes what is written.
void clearFloatFlags(llvm::Instruction &I);

} // namespace zcc

#endif
