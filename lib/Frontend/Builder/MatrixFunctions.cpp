//===- MatrixFunctions.cpp - Matrices times matrices, inverses -----------------===//
//
// Everything is computed with scalars. A matrix is an array of up to sixteen components,
// column by column.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/MatrixFunctions.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/Term.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

/// A matrix whose component (Column, Row) is what Compute says.
Operand *buildMatrix(CodeGenHelper &Builder, unsigned Columns, unsigned Rows, int Width,
                     function_ref<Value *(unsigned, unsigned)> Compute) {
  // Four by four is the largest shape. Entries outside Columns and Rows stay null. Compute usually
  // emits instructions, and they come out column by column.
  Value *Elements[4][4] = {};
  for (unsigned C = 0; C < Columns; ++C)
    for (unsigned R = 0; R < Rows; ++R)
      Elements[C][R] = Compute(C, R);
  return createMatrixOperand(Builder, Elements, Columns, Rows, Width);
}

Operand *generateTranspose(CodeGenHelper &Builder, Operand *Matrix) {
  LLVMOperand M = loadMatrixIntoRecord(Builder, Matrix);
  // The shape is swapped, and component (C, R) is read from column R and row C. If the source has
  // two columns of three rows, component (2, 1) of the result is value 1 * 3 + 2 = 5, the last
  // one.
  return buildMatrix(Builder, M.mRowSize, M.mColSize, Matrix->getWidth(),
                     [&](unsigned C, unsigned R) { return M.mValues[R * M.mRowSize + C]; });
}

Operand *generateOuterProduct(CodeGenHelper &Builder, Operand *A, Operand *B) {
  LLVMOperand X, Y;
  int Width = getBinaryOperandValues(Builder, A, B, X, Y);
  // B counts the columns and A the rows: three components times two make two columns of three
  // rows.
  return buildMatrix(Builder, Y.mSize, X.mSize, Width, [&](unsigned C, unsigned R) {
    return Builder.createBinaryOp(Instruction::FMul, X.mValues[R], Y.mValues[C]);
  });
}

Operand *generateMatrixTimesScalar(CodeGenHelper &Builder, Operand *A, Operand *B) {
  // The scalar may stand on either side. From here on, Matrix is the operand that is scaled.
  Operand *Matrix = A, *Scalar = B;
  if (B->has(OperandFlag::Matrix | OperandFlag::VectorForm))
    std::swap(Matrix, Scalar);
  if (!Matrix->has(OperandFlag::VectorForm))
    return generateBinaryOperator(Builder, Matrix, Scalar, EOpMul);
  // In vector form the whole matrix is one LLVM vector, so a single vector multiplication does it,
  // once the factor is repeated in every lane.
  Value *Vector = Matrix->getLLVMOperand()->mMap;
  Value *Factor = Builder.getOperandValue(Scalar).mValues[0];
  unsigned Count = cast<FixedVectorType>(Vector->getType())->getNumElements();
  Value *Factors = UndefValue::get(Vector->getType());
  for (unsigned I = 0; I < Count; ++I)
    Factors = Builder.insertElementAt(Factors, Factor, I);
  Operand *Result = Builder.createOperandWithWidth(
      combineVectors(Builder,
                     Factor->getType()->isFloatingPointTy() ? Instruction::FMul : Instruction::Mul,
                     Vector, Factors),
      Matrix->getWidth(), Matrix->isInt(), Matrix->isUint());
  // The product is still one vector. The flag brings a further multiplication by a scalar back to
  // this path.
  Result->set(OperandFlag::VectorForm);
  return Result;
}

Operand *generateMatrixCompMult(CodeGenHelper &Builder, Operand *A, Operand *B) {
  // Components at the same place are multiplied, unlike in generateMatrixTimesMatrix, so both
  // shapes must agree.
  assert(A->getLLVMOperand()->mColSize == B->getLLVMOperand()->mColSize &&
         A->getLLVMOperand()->mRowSize == B->getLLVMOperand()->mRowSize &&
         "two objects of matrix multiply have mismatch sizes!");
  return generateBinaryOperator(Builder, A, B, EOpMul);
}

Operand *generateMatrixTimesMatrix(CodeGenHelper &Builder, Operand *A, Operand *B) {
  assert(!A->isInteger() && !B->isInteger() && "matrix cannot have int types");
  LLVMOperand X, Y;
  int Width = getBinaryOperandValues(Builder, A, B, X, Y);
  // The columns of A meet the rows of B. The result has the columns of B and the rows of A.
  assert(X.mColSize == Y.mRowSize && "two objects of matrix multiply have mismatch sizes!");
  return buildMatrix(Builder, Y.mColSize, X.mRowSize, Width,
                     [&](unsigned C, unsigned R) -> Value * {
                       auto Factors = [&](unsigned I) {
                         return std::make_pair(Term(Builder, X.mValues[I * X.mRowSize + R]),
                                               Y.mValues[C * Y.mRowSize + I]);
                       };
                       auto [First, Last] = Factors(X.mColSize - 1);
                       Term Sum = First * Term(Builder, Last);
                       for (unsigned I = X.mColSize - 1; I--;) {
                         auto [L, R] = Factors(I);
                         Sum = L.call(Intrinsic::zgpu_mad, R, Sum);
                       }
                       return Sum;
                     });
}

//===----------------------------------------------------------------------===//
// Determinants and inverses
//===----------------------------------------------------------------------===//

namespace {

/// A square matrix. At(I, J) is a component; since a transposed matrix has the same determinant and
/// the transposed inverse, it doesn't matter which index counts the columns.
struct SquareMatrix {
  CodeGenHelper &Builder;
  // Both members are references, so the record must outlive this view and the functions that read
  // through it.
  const LLVMOperand &Record;
  Term At(unsigned I, unsigned J) const {
    return {Builder, Record.mValues[I * Record.mRowSize + J]};
  }
  /// The determinant of two rows and two columns.
  Term getMinor(unsigned I0, unsigned I1, unsigned J0, unsigned J1) const {
    // Each call emits two multiplications and a subtraction. Code that needs a minor more than
    // once should keep the term, as PairMinors does.
    return At(I0, J0) * At(I1, J1) - At(I0, J1) * At(I1, J0);
  }
};

/// The minors of two rows of a 4x4 matrix, for each pair of columns.
struct PairMinors {
  PairMinors(const SquareMatrix &M, unsigned I0, unsigned I1) {
    // The order is (0,1), (0,2), (0,3), (1,2), (1,3), (2,3), and get() depends on it.
    for (unsigned J0 = 0; J0 < 4; ++J0)
      for (unsigned J1 = J0 + 1; J1 < 4; ++J1)
        Minors.push_back(M.getMinor(I0, I1, J0, J1));
  }
  /// J0 is less than J1.
  Term get(unsigned J0, unsigned J1) const { return Minors[J0 == 0 ? J1 - 1 : J0 + J1]; }
  // With J0 = 0 the index is J1 - 1, which gives 0 to 2. Otherwise the sum of both gives 3 for
  // (1,2), 4 for (1,3) and 5 for (2,3).
  SmallVector<Term, 6> Minors;
};

} // namespace

// This is Laplace's expansion by two pairs of rows. Each minor of the first pair meets the one of
// the second pair with the other two columns, and the sign is minus where the column numbers add
// up to an even number, as for (0,2) and (1,3).
static Term getDeterminant(const PairMinors &First, const PairMinors &Second) {
  return First.get(0, 1) * Second.get(2, 3) - First.get(0, 2) * Second.get(1, 3) +
         First.get(0, 3) * Second.get(1, 2) + First.get(1, 2) * Second.get(0, 3) -
         First.get(1, 3) * Second.get(0, 2) + First.get(2, 3) * Second.get(0, 1);
}

Operand *generateDeterminant(CodeGenHelper &Builder, Operand *Matrix) {
  LLVMOperand Record = loadMatrixIntoRecord(Builder, Matrix);
  assert(Record.mRowSize && Record.mRowSize == Record.mColSize &&
         "Invalid determinant matrix size");
  SquareMatrix M{Builder, Record};
  Value *Result;
  switch (Record.mRowSize) {
  case 2:
    Result = M.getMinor(0, 1, 0, 1);
    break;
  case 3:
    // The expansion goes along index 0, with minors of 1 and 2.
    Result = M.At(0, 0) * M.getMinor(1, 2, 1, 2) - M.At(0, 1) * M.getMinor(1, 2, 0, 2) +
             M.At(0, 2) * M.getMinor(1, 2, 0, 1);
    break;
  case 4:
    Result = getDeterminant(PairMinors(M, 0, 1), PairMinors(M, 2, 3));
    break;
  default:
    llvm_unreachable("Invalid matrix size");
  }
  return Builder.createOperandWithPrecision(LLVMOperand(Result), Matrix->is16Bit(), false, false);
}

static Operand *invert2x2(const SquareMatrix &M, int Width) {
  // The factor is one over the determinant. The diagonal changes places and the other two
  // components change sign.
  Term Factor = M.getMinor(0, 1, 0, 1).reciprocal();
  return buildMatrix(M.Builder, 2, 2, Width, [&](unsigned I, unsigned J) -> Value * {
    return I == J ? M.At(1 - I, 1 - J) * Factor : (M.At(I, J) * Factor).negate();
  });
}

static Operand *invert3x3(const SquareMatrix &M, int Width) {
  // Going around the rows and columns gives each minor its sign.
  SmallVector<Term, 9> Adjugate;
  // Entry I * 3 + J leaves out row J and column I, so the table is transposed already. For I = 0
  // and J = 1 the rows are 2 and 0: their reversed order yields the minus that this cofactor
  // needs.
  for (unsigned I = 0; I < 3; ++I)
    for (unsigned J = 0; J < 3; ++J)
      Adjugate.push_back(M.getMinor((J + 1) % 3, (J + 2) % 3, (I + 1) % 3, (I + 2) % 3));
  // Entries 0, 3 and 6 are the cofactors of row 0, so the determinant needs no further minors.
  Term Determinant = M.At(0, 0) * Adjugate[0] + M.At(0, 1) * Adjugate[3] + M.At(0, 2) * Adjugate[6];
  Term Factor = Determinant.reciprocal();
  return buildMatrix(M.Builder, 3, 3, Width, [&](unsigned I, unsigned J) -> Value * {
    return Adjugate[I * 3 + J] * Factor;
  });
}

static Operand *invert4x4(const SquareMatrix &M, int Width) {
  PairMinors Upper(M, 0, 1), Lower(M, 2, 3);
  Term Determinant = getDeterminant(Upper, Lower);
  Term Factor = Determinant.reciprocal();
  // The step computes x * (2 - d * x). With d = 4 and an estimate of 0.24 it gives 0.24 + (0.24 -
  // 0.2304) = 0.2496, much closer to 0.25.
  Factor = Factor + (Factor - Determinant * (Factor * Factor)); // one step of Newton's
  return buildMatrix(M.Builder, 4, 4, Width, [&](unsigned I, unsigned J) -> Value * {
    // The cofactor of (J, I): three columns without I, and three rows without J. Two of the rows
    // are a pair.
    const PairMinors &Pair = J < 2 ? Lower : Upper;
    unsigned Row = J ^ 1, X = I == 0, Y = I <= 1 ? 2 : 1, Z = I == 3 ? 2 : 3;
    // For J of 2 or 3, Row comes after the pair in the matrix but first in this expansion. Moving
    // it past two rows leaves the sign as it is.
    Term Minor = M.At(Row, X) * Pair.get(Y, Z) - M.At(Row, Y) * Pair.get(X, Z) +
                 M.At(Row, Z) * Pair.get(X, Y);
    Term Element = Factor * Minor;
    return (I + J) % 2 ? Element.negate() : Element;
  });
}

Operand *generateInverse(CodeGenHelper &Builder, Operand *Matrix) {
  LLVMOperand Record = loadMatrixIntoRecord(Builder, Matrix);
  assert(Record.mRowSize && Record.mRowSize == Record.mColSize &&
         "only square matrices have an inverse");
  const SquareMatrix M{Builder, Record};
  // The determinant isn't tested for zero; GLSL leaves the inverse of a singular matrix undefined.
  switch (Record.mRowSize) {
  case 2:
    return invert2x2(M, Matrix->getWidth());
  case 3:
    return invert3x3(M, Matrix->getWidth());
  default:
    return invert4x4(M, Matrix->getWidth());
  }
}

} // namespace zcc
