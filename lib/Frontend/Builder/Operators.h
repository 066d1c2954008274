//===- Operators.h - Names of the operators, and what each is ---------------===//

#ifndef ZCC_FRONTEND_BUILDER_OPERATORS_H
#define ZCC_FRONTEND_BUILDER_OPERATORS_H

#include <cstdint>

namespace zcc {

enum Operator : uint32_t {
#define OPERATOR(Code, Name, Kind, Unary, Binary, Aggregate) Name = Code,
#include "Frontend/Builder/Operators.def"
};

/// What Operators.def says that an operator is.
enum class OperatorKind : uint8_t {
  Other,
  Arithmetic,     ///< computes with the precision of its operands
  WideArithmetic, ///< the same, but all 32 bits of the result count
  ToBits,         ///< makes one word of numbers
  FromBits,       ///< makes numbers of a word
  Logic,          ///< gives truth values
  Step,           ///< ++ and --
  NumberConversion,
  TruthConversion, ///< of truth values, or to them
  PrecisionConversion,
  Index,
  VectorConstructor, ///< also of a single value
  MatrixConstructor,
  Assignment,
  MatrixAssignment, ///< of a product with a matrix
  Interpolation,
  ImageLoad,
  ImageStore,
  ImageAtomic,
  Atomic,
  Event ///< a vertex that is emitted, or a barrier
};
OperatorKind getKind(Operator Op);

inline bool isConstructor(Operator Op) {
  return getKind(Op) == OperatorKind::VectorConstructor ||
         getKind(Op) == OperatorKind::MatrixConstructor;
}
inline bool isConversion(Operator Op) {
  const OperatorKind Kind = getKind(Op);
  return Kind == OperatorKind::NumberConversion || Kind == OperatorKind::TruthConversion ||
         Kind == OperatorKind::PrecisionConversion;
}
inline bool isAssignment(Operator Op) {
  return getKind(Op) == OperatorKind::Assignment || getKind(Op) == OperatorKind::MatrixAssignment;
}

} // namespace zcc

#endif
