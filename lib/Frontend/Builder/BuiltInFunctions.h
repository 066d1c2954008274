//===- BuiltInFunctions.h - Functions that both languages have --------------===//
//
// Operands have any width and size. What the languages say of single numbers holds for each
// component.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_BUILTINFUNCTIONS_H
#define ZCC_FRONTEND_BUILDER_BUILTINFUNCTIONS_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

// Declares the generators for the built-in functions that GLSL and SPIR-V share: bit operations,
// trigonometry and exponentials, geometry, interpolation, integer dot products, packing and the
// splitting of floats. A generator takes the builder first, then the operands, and returns its
// result as an operand. Where one generator serves several related functions, the Operator
// argument picks among them. Functions with two results have parameters for outputs and for the id
// of a structure type, and buildStructResult makes such a structure.
Operand *generateBitfieldExtract(CodeGenHelper &Builder, Operand *V, Operand *Offset, Operand *Bits,
                                 bool IsUnsigned);
// With Offset 4 and Bits 4, a Base of 0xFF and an Insert of 0 give 0x0F: bits outside the field
// come from Base.
Operand *generateBitfieldInsert(CodeGenHelper &Builder, Operand *Base, Operand *Insert,
                                Operand *Offset, Operand *Bits);
Operand *generateBitfieldReverse(CodeGenHelper &Builder, Operand *O, bool Result32Bit);
Operand *generateBitCount(CodeGenHelper &Builder, Operand *O);
// Zero has no bit to find, for which both languages answer -1. For 12 the lowest set bit is 2 and
// the highest is 3.
Operand *generateFindLsbMsb(CodeGenHelper &Builder, Operand *O, unsigned Operator);
// In 32 bits, 0xFFFFFFFF + 1 leaves 0 with a carry of 1, and 0 - 1 leaves 0xFFFFFFFF with a borrow
// of 1.
Operand *generateAddCarrySubBorrow(CodeGenHelper &Builder, Operand *X, Operand *Y,
                                   Operand *CarryOut, unsigned Operator, uint32_t StructTypeId,
                                   bool Widen);
// The product has twice the width of its factors: unsigned 0xFFFFFFFF * 2 has 1 as its upper word
// and 0xFFFFFFFE as its lower.
Operand *generateMulExtended(CodeGenHelper &Builder, Operand *X, Operand *Y, Operand *MsbOut,
                             Operand *LsbOut, unsigned Operator, uint32_t StructTypeId);

Operand *generateAsinAcos(CodeGenHelper &Builder, Operand *O, unsigned Operator);
Operand *generateAsinAcosByAtan(CodeGenHelper &Builder, Operand *O, unsigned Operator);
// Without X there is no quadrant to tell: atan(-1) is -pi/4, while Y = 1 with X = -1 is 3*pi/4.
Operand *generateAtan(CodeGenHelper &Builder, Operand *Y, Operand *X = nullptr);
Operand *generateTan(CodeGenHelper &Builder, Operand *O);
Operand *generateHyperbolic(CodeGenHelper &Builder, Operand *O, unsigned Operator);
Operand *generateInverseHyperbolic(CodeGenHelper &Builder, Operand *O, unsigned Operator);
Operand *generateExp(CodeGenHelper &Builder, Operand *O);
Operand *generateLog(CodeGenHelper &Builder, Operand *O);
Operand *generateRadiansDegrees(CodeGenHelper &Builder, Operand *O, unsigned Operator);
Operand *generatePow(CodeGenHelper &Builder, Operand *X, Operand *Y);

Operand *generateGeometricFunction(CodeGenHelper &Builder, Operand *X, Operand *Y,
                                   unsigned Operator, bool Reciprocal = false);
Operand *generateCross(CodeGenHelper &Builder, Operand *X, Operand *Y);
// The way the quotient is rounded matters when the signs differ: for -5.5 and 2, rounding down
// leaves 0.5 and truncation leaves -1.5.
Operand *generateFloatMod(CodeGenHelper &Builder, Operand *X, Operand *Y, bool Truncate);
Operand *generateFaceForward(CodeGenHelper &Builder, Operand *N, Operand *I, Operand *Nref);
/// Dot is dot(N, I).
Operand *generateReflect(CodeGenHelper &Builder, Operand *I, Operand *N, Operand *Dot);
// The result is the zero vector where no ray passes. With Eta 1.5 and dot(N, I) = -0.5, 1 - 2.25 *
// 0.75 is negative, so that is such a case.
Operand *generateRefract(CodeGenHelper &Builder, Operand *I, Operand *N, Operand *Eta);
Operand *generateMix(CodeGenHelper &Builder, Operand *X, Operand *Y, Operand *Weight,
                     unsigned Operator);
Operand *generateStep(CodeGenHelper &Builder, Operand *Edge, Operand *X);
Operand *generateSmoothstep(CodeGenHelper &Builder, Operand *Edge0, Operand *Edge1, Operand *X);

Operand *generateIntDotProductMad(CodeGenHelper &Builder, Operand *A, Operand *B,
                                  Operand *Accumulator, bool Saturate, bool IsSigned, int Width);
Operand *generateIntDotProduct(CodeGenHelper &Builder, Operand *A, Operand *B, Operand *Accumulator,
                               bool Packed, bool Saturate, int Width);

Operand *generatePack(CodeGenHelper &Builder, Operand *Vector, unsigned Operator);
Operand *generateUnpack(CodeGenHelper &Builder, Operand *Scalar, unsigned Operator);

// 8.0 splits into 0.5 and the exponent 4, since the fraction's magnitude lies in [0.5, 1).
Operand *generateFrexp(CodeGenHelper &Builder, Operand *X, Operand *Exponent,
                       uint32_t StructTypeId = 0);
Operand *generateLdexp(CodeGenHelper &Builder, Operand *X, Operand *Exponent);
// Both parts keep the sign of X: -1.25 splits into -0.25 and -1.0.
Operand *generateModf(CodeGenHelper &Builder, Operand *X, Operand *Whole,
                      uint32_t StructTypeId = 0);

/// The structure that SPIR-V's functions with two results give.
Operand *buildStructResult(CodeGenHelper &Builder, uint32_t StructTypeId,
                           llvm::ArrayRef<LLVMOperand> Members, int Width, bool IsSigned = false);

} // namespace zcc

#endif
