//===- TranscendentalUnit.h - The GPU's unit for exp2 and its like --------===//
//
// The GPU computes reciprocals, roots, logarithms, exponentials and sines in a unit
// of its own: it looks up a segment in a table and evaluates a quadratic in fixed
// point. The last bits differ from those of a correctly rounded function. A constant
// that is folded must have the same bits as one that the shader computes, so this
// class does the same steps.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_TRANSCENDENTALUNIT_H
#define ZGPU_FOUNDATION_TRANSCENDENTALUNIT_H

#include <cstdint>

namespace zgpu {

class EfuEmulator {
public:
  enum Operation : unsigned {
    Reciprocal = 0,
    ReciprocalSquareRoot = 1,
    Log2 = 2,
    Exp2 = 3,
    Sine = 4,
    Cosine = 5,
    SquareRoot = 6,
    SineCore = 7,                   // sine of an operand that counts eighths of a turn
    PackedReciprocalSquareRoot = 9, // the others work on two half-precision values in one word
    PackedLog2 = 10,
    PackedExp2 = 11
  };

  /// Operand and result are the bits of a float.
  static uint32_t evaluate(Operation Op, uint32_t Operand);
};

} // namespace zgpu

#endif
