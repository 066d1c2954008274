//===- Promotion.cpp - The types of operators -----------------------------===//
//
// An operator first brings its operands to a common type: convertNode takes a node as
// it is, converts it, or refuses it. Then promote tests their shapes and says what the
// result is. A product also finds out here which kind of product it is.
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Semantics/ParseContext.h"
#include <cmath>

using namespace llvm;

namespace zcc {

using BasicType::isValue;

//===----------------------------------------------------------------------===//
// Conversions
//===----------------------------------------------------------------------===//

static Operator getConversion(unsigned Target, unsigned Source) {
  // A row for each target, a column for each source: float, int, bool, uint.
  static constexpr Operator Conversions[4][4] = {
      {EOpNull, EOpConvIntToFloat, EOpConvBoolToFloat, EOpConvUintToFloat},
      {EOpConvFloatToInt, EOpNull, EOpConvBoolToInt, EOpConvUintToInt},
      {EOpConvFloatToBool, EOpConvIntToBool, EOpNull, EOpConvIntToBool},
      {EOpConvFloatToUint, EOpConvIntToUint, EOpConvBoolToInt, EOpNull}};
  // The index relies on the four value types being numbered from 1 in the order of the table;
  // isValue keeps out everything that would fall outside it. Int from float reads row 1, column 0:
  // EOpConvFloatToInt. Equal types give EOpNull as well, so callers have to sort that case out
  // first.
  return isValue(Target) && isValue(Source) ? Conversions[Target - 1][Source - 1] : EOpNull;
}

static uint32_t toSaturatedInt(float F) {
  // NaN fails every comparison and would reach the cast. Casting a float that doesn't fit the
  // integer type is undefined in C++, hence the tests before it. In range the fraction is dropped:
  // -3.7 becomes -3, stored as 0xFFFFFFFD.
  if (std::isnan(F))
    return 0;
  if (F >= 2147483648.0f)
    return 0x7FFFFFFF;
  return F < -2147483648.0f ? 0x80000000 : uint32_t(int32_t(F));
}

static uint32_t toUInt(float F) {
  // Negative values take the signed path and keep its bit pattern, so -1.0 gives 0xFFFFFFFF rather
  // than 0. From 2147483648 up the value no longer fits a signed integer and is cast directly:
  // 3000000000.0 stays 3000000000.
  if (F < 2147483648.0f || std::isnan(F))
    return toSaturatedInt(F);
  return F >= 4294967296.0f ? 0xFFFFFFFF : uint32_t(F);
}

static ConstantUnion convertCell(ConstantUnion Cell, unsigned Target) {
  if (Cell.type == Target)
    return Cell;
  bool FromFloat = Cell.type == BasicType::Float, FromBool = Cell.type == BasicType::Bool;
  switch (Target) {
  case BasicType::Float:
    // The cell's type decides how its bits are read: 0xFFFFFFFF becomes -1.0 from an int, but
    // 4294967296.0 from a uint, which is the nearest float.
    return ConstantUnion::getFloat(FromBool                      ? Cell.asBool()
                                   : Cell.type == BasicType::Int ? float(Cell.asInt())
                                                                 : float(Cell.asUInt()));
  case BasicType::Bool:
    // A float is compared as a number because -0.0 has a bit set and would count as true by its
    // raw value.
    return ConstantUnion::getBool(FromFloat ? Cell.asFloat() != 0 : Cell.value != 0);
  default:
    if (FromFloat)
      return {Target == BasicType::Int ? toSaturatedInt(Cell.asFloat()) : toUInt(Cell.asFloat()),
              Target};
    // Between int and uint the bits stay as they are and only the type changes.
    return {FromBool ? uint32_t(Cell.asBool()) : Cell.value, Target};
  }
}

ConstantUnionNode *TreeBuilder::convertConstantNode(unsigned Target, ConstantUnionNode *Node) {
  const GlslType &Type = Node->getType();
  // Only the four value types can be converted. Anything else is an internal error and gives null,
  // which convertNode passes on to its caller.
  if (!isValue(Target) || !isValue(Type.basicType)) {
    messageAt(infoSink, InfoSink::InternalError,
              isValue(Target) ? "Cannot promote" : "Incorrect data type found", Node->getLine());
    return nullptr;
  }
  // Each component is converted on its own into new cells, and the old node isn't changed.
  unsigned Count = zcc::getObjectSize(Type);
  ConstantUnion *Cells = newConstantCells(Count);
  for (unsigned I = 0; I < Count; ++I)
    Cells[I] = convertCell(Node->getCells()[I], Target);
  return new ConstantUnionNode(
      Cells,
      GlslType(Target, Type.qualifier, Type.nominalSize, Type.matrix, Type.matrixRows, Type.array),
      Node->getLine());
}

/// The type whose values an operator wants besides those of Target; Void when Source won't do.
static unsigned getCommonType(Operator Op, unsigned Target, unsigned Source, bool Implicit) {
  // A constructor names its component type itself, so the type of the target doesn't matter and
  // implicit conversions needn't be enabled.
  if (unsigned Constructed = getScalarOfConstructor(Op))
    return Constructed;
  switch (Op) {
  case EOpRightShift:
  case EOpLeftShift:
  case EOpRightShiftAssign:
  case EOpLeftShiftAssign:
    // A shift leaves its operands as they are: giving back Source makes convertNode return the
    // node unconverted, so an int may be shifted by a uint.
    return isInteger(Target) && isInteger(Source) ? Source : unsigned(BasicType::Void);
  default:
    if (Target == Source)
      return Source;
    // Implicit conversion goes one way only, from int to uint and from either of them to float.
    // With a uint target an int is converted, but with an int target a uint is refused.
    if (Implicit && ((Target == BasicType::UInt && Source == BasicType::Int) ||
                     (Target == BasicType::Float && isInteger(Source))))
      return Target;
    return BasicType::Void;
  }
}

TypedNode *TreeBuilder::convertNode(Operator Op, const GlslType &Target, TypedNode *Node,
                                    bool AllowSpecialTypes) {
  const GlslType &Type = Node->getType();
  bool IsOpaque = Type.isSamplerOrTexture() || Type.isImage() || Type.isAtomicCounter();
  if ((Type.basicType == BasicType::Void || IsOpaque) && !AllowSpecialTypes)
    return nullptr;
  // No operator converts between an array and a single value, or between arrays of different
  // dimensions.
  if (Target.isArray() != Type.isArray() || getDimensions(Target) != getDimensions(Type))
    return nullptr;
  if (Target == Type)
    return Node;
  if (Target.structure || Type.structure)
    return nullptr;
  // Arrays are never converted element by element. With the dimensions already known to be equal,
  // only the element types are left to compare.
  if (Type.isArray()) {
    GlslType Element = Type, TargetElement = Target;
    Element.array = TargetElement.array = false;
    return Element == TargetElement ? Node : nullptr;
  }
  // Only two vectors of different sizes are refused here. A scalar beside a vector passes, and
  // promote decides later whether the operator can combine them.
  if (Target.isVector() && Type.isVector() && Target.nominalSize != Type.nominalSize)
    return nullptr;

  unsigned Common = getCommonType(Op, Target.basicType, Type.basicType, implicitConversions);
  if (Common == BasicType::Void)
    return nullptr;
  if (Common == Type.basicType)
    return Node;
  // A constant is converted right away, so the tree gets another constant instead of a conversion
  // node.
  if (ConstantUnionNode *Constant = Node->getAsConstantUnion())
    return convertConstantNode(Common, Constant);

  Operator Conversion = getConversion(Common, Type.basicType);
  // Equal types have already returned above, so EOpNull can only mean that the table has no
  // conversion for this pair.
  if (Conversion == EOpNull) {
    messageAt(infoSink, InfoSink::InternalError, "Bad promotion node", Node->getLine());
    return nullptr;
  }
  auto *Result = linked(new UnaryNode(Conversion, Node->getLine()), {Node});
  Result->setOperand(Node);
  // The shape comes from the node, not from the target: an int scalar converted for a vec3 becomes
  // a float scalar, not a vec3.
  Result->setType(GlslType(Common, EvqTemporary, Type.nominalSize, Type.matrix, Type.matrixRows));
  return Result;
}

//===----------------------------------------------------------------------===//
// One operand
//===----------------------------------------------------------------------===//

bool UnaryNode::promote() {
  const GlslType &O = Operand->getType();
  bool Accepted;
  switch (Op) {
  case EOpNegative:
  case EOpPostIncrement:
  case EOpPostDecrement:
  case EOpPreIncrement:
  case EOpPreDecrement:
    Accepted = isNumber(O.basicType);
    break;
  case EOpLogicalNot:
    Accepted = O.basicType == BasicType::Bool && O.isScalar();
    break;
  case EOpBitwiseNot:
    Accepted = isInteger(O.basicType) && !O.isMatrix() && !O.isArray();
    break;
  case EOpTexture: // the size of one without levels
  case EOpSubpassLoad:
    Accepted = O.isSampler();
    break;
  case EOpImageSize:
    Accepted = O.isImage();
    break;
  case EOpAtomicCounterIncrement:
  case EOpAtomicCounterDecrement:
  case EOpAtomicCounter:
    Accepted = O.isAtomicCounter() && !O.isArray();
    break;
  default:
    // The node's type isn't touched on this path, so it has to be set elsewhere.
    return true; // its prototype says what a function takes and gives
  }
  // A refused operand leaves the type of the node as it was.
  if (Accepted)
    setType(O);
  return Accepted;
}

//===----------------------------------------------------------------------===//
// Two operands
//===----------------------------------------------------------------------===//

namespace {
/// Finds the type that an operator gives, or that it can't be.
class BinaryPromotion {
public:
  // Op refers to the operator of the node itself, so choosing a kind of product rewrites the node.
  // Result must be a different object from both operand types, because run overwrites it while
  // they are still being read.
  BinaryPromotion(Operator &Op, GlslType &Result, const GlslType &Left, const GlslType &Right)
      : Op(Op), Result(Result), L(Left), R(Right) {}

  bool run() {
    // The result starts out with the shape of the left operand. Methods that return true without
    // calling give rely on this, for example for a vec3 times a float.
    Result = GlslType(L.basicType, EvqTemporary, L.nominalSize, L.matrix, L.matrixRows);
    if (L.isArray())
      return promoteArray();
    if (R.isArray())
      return false;
    return L.isScalar() && R.isScalar() ? promoteScalars() : promoteShapes();
  }

private:
  // Returning true lets a caller chain this behind its test with &&, so the result changes only if
  // the test passes.
  bool give(unsigned BasicType, int Size, bool IsMatrix = false, unsigned Rows = 1) {
    Result = GlslType(BasicType, EvqTemporary, Size, IsMatrix, Rows);
    return true;
  }
  bool giveBool() { return give(BasicType::Bool, 1); }
  bool giveShapeOfRight() { return give(L.basicType, R.nominalSize, R.matrix, R.matrixRows); }

  bool promoteArray();
  bool promoteScalars();
  bool promoteShapes();
  bool promoteSum();
  bool promoteProduct();
  bool promoteProductAssignment();
  bool promoteBits();

  bool sameType() const { return L.basicType == R.basicType; }
  bool sameIntegers() const { return sameType() && isInteger(L.basicType); }
  bool isLeftScalar() const { return L.isScalar() && !L.isMatrix(); }
  bool isRightScalar() const { return R.isScalar() && !R.isMatrix(); }

  Operator &Op;
  GlslType &Result;
  const GlslType &L, &R;
};
} // namespace

bool BinaryPromotion::promoteArray() {
  // The right operand isn't examined here; comparing array dimensions is the work of convertNode.
  if (Op == EOpEqual || Op == EOpNotEqual)
    return giveBool();
  if (Op != EOpAssign)
    return false;
  // run copied only the basic type and the shape, so an assignment has to add what makes the
  // result an array or a structure.
  Result.array = true;
  Result.arraySize = L.arraySize;
  Result.arrayDimensions = L.arrayDimensions;
  Result.structure = L.structure;
  Result.typeName = L.typeName;
  return true;
}

bool BinaryPromotion::promoteScalars() {
  switch (Op) {
  case EOpAdd:
  case EOpSub:
  case EOpMul:
  case EOpDiv:
  case EOpAddAssign:
  case EOpSubAssign:
  case EOpMulAssign:
  case EOpDivAssign:
    return sameType() && isNumber(L.basicType);
  case EOpRightShift:
  case EOpLeftShift:
  case EOpRightShiftAssign:
  case EOpLeftShiftAssign:
    // The two sides may differ in signedness, and the result keeps the type of the left one.
    return isInteger(L.basicType) && isInteger(R.basicType);
  case EOpLessThan:
  case EOpGreaterThan:
  case EOpLessThanEqual:
  case EOpGreaterThanEqual:
    return sameType() && isNumber(L.basicType) && giveBool();
  case EOpBitwiseAnd:
  case EOpInclusiveOr:
  case EOpExclusiveOr:
  case EOpMod:
  case EOpIntMod:
  case EOpModAssign:
  case EOpAndAssign:
  case EOpInclusiveOrAssign:
  case EOpExclusiveOrAssign:
    return sameIntegers();
  case EOpEqual:
  case EOpNotEqual:
    return sameType() && giveBool();
  case EOpLogicalOr:
  case EOpLogicalXor:
  case EOpLogicalAnd:
    return sameType() && L.basicType == BasicType::Bool && giveBool();
  default:
    // This is where a plain assignment of scalars ends up. The result takes the complete left
    // type, not just the parts that run copied.
    Result = L;
    return sameType();
  }
}

/// `+`, `-`, `/`: a scalar goes with each component of the other operand.
bool BinaryPromotion::promoteSum() {
  if (!sameType() || !isNumber(L.basicType))
    return false;
  if (isLeftScalar())
    return giveShapeOfRight();
  if (isRightScalar())
    return true;
  return L.matrix == R.matrix && L.nominalSize == R.nominalSize && L.matrixRows == R.matrixRows;
}

bool BinaryPromotion::promoteProduct() {
  if (!sameType() || !isNumber(L.basicType))
    return false;
  // The scalar may stand on either side, but the result has the shape of the other operand: a
  // float times a vec3 is a vec3. The operator is the same for both orders.
  if (isLeftScalar() || isRightScalar()) {
    bool HasMatrix = L.isMatrix() || R.isMatrix();
    Op = HasMatrix ? EOpMatrixTimesScalar : EOpVectorTimesScalar;
    return !isLeftScalar() || giveShapeOfRight();
  }
  if (L.isVector() && R.isVector())
    return L.nominalSize == R.nominalSize;
  if (L.isVector()) {
    // nominalSize counts the columns of a matrix. A vec3 times a matrix of 2 columns and 3 rows
    // fits, because 3 equals the rows, and gives a vec2.
    Op = EOpVectorTimesMatrix;
    return unsigned(L.nominalSize) == R.matrixRows && give(L.basicType, R.nominalSize);
  }
  if (R.isVector()) {
    // Here the columns must match: 2 columns and 3 rows times a vec2 gives a vec3.
    Op = EOpMatrixTimesVector;
    return L.nominalSize == R.nominalSize && give(L.basicType, L.matrixRows);
  }
  // With 2 columns and 3 rows on the left, and 4 columns and 2 rows on the right, the inner sizes
  // are both 2 and the result has 4 columns and 3 rows.
  Op = EOpMatrixTimesMatrix;
  return unsigned(L.nominalSize) == R.matrixRows &&
         give(L.basicType, R.nominalSize, true, L.matrixRows);
}

/// The result has to fit into the left operand.
bool BinaryPromotion::promoteProductAssignment() {
  // A scalar on the left can't hold a product with a vector or matrix, so it is refused before the
  // operator is chosen.
  if (!sameType() || !isNumber(L.basicType) || isLeftScalar())
    return false;
  if (isRightScalar()) {
    Op = L.isMatrix() ? EOpMatrixTimesScalarAssign : EOpVectorTimesScalarAssign;
    return true;
  }
  if (!R.isMatrix())
    return L.isVector() && L.nominalSize == R.nominalSize;
  Op = L.isMatrix() ? EOpMatrixTimesMatrixAssign : EOpVectorTimesMatrixAssign;
  // The right matrix must be square, or the product would have another number of columns than the
  // left operand. A matrix of 2 columns and 3 rows can be multiplied by a 2 by 2 matrix and keeps
  // its shape.
  return R.matrixRows == unsigned(R.nominalSize) && L.nominalSize == R.nominalSize;
}

bool BinaryPromotion::promoteBits() {
  if (!sameIntegers())
    return false;
  if (isLeftScalar())
    return giveShapeOfRight();
  return isRightScalar() || L.nominalSize == R.nominalSize;
}

bool BinaryPromotion::promoteShapes() {
  switch (Op) {
  case EOpAddAssign:
  case EOpSubAssign:
  case EOpDivAssign:
    // promoteSum would accept a scalar on the left and give the shape of the right operand, which
    // an assignment can't store. The bit assignments below exclude it for the same reason.
    return !isLeftScalar() && promoteSum();
  case EOpAdd:
  case EOpSub:
  case EOpDiv:
    return promoteSum();
  case EOpMul:
    return promoteProduct();
  case EOpMulAssign:
    return promoteProductAssignment();
  case EOpRightShift:
  case EOpLeftShift:
  case EOpRightShiftAssign:
  case EOpLeftShiftAssign:
    // A single shift count serves all components of the left vector; otherwise there must be one
    // count for each.
    return isInteger(L.basicType) && isInteger(R.basicType) && !isLeftScalar() &&
           (isRightScalar() || L.nominalSize == R.nominalSize);
  case EOpAndAssign:
  case EOpInclusiveOrAssign:
  case EOpExclusiveOrAssign:
  case EOpModAssign:
    return !isLeftScalar() && promoteBits();
  case EOpBitwiseAnd:
  case EOpInclusiveOr:
  case EOpExclusiveOr:
  case EOpMod:
  case EOpIntMod:
    return promoteBits();
  case EOpEqual:
  case EOpNotEqual:
    return L == R && giveBool();
  case EOpAssign:
    return sameType() && L.nominalSize == R.nominalSize && L.matrixRows == R.matrixRows &&
           L.matrix == R.matrix;
  default:
    return false;
  }
}

bool BinaryNode::promote() {
  GlslType Result;
  // The type is set even if the operands don't fit, and the operator may have been replaced by
  // then. After a false result the node no longer shows what the shader wrote.
  const bool IsPossible = BinaryPromotion(Op, Result, Left->getType(), Right->getType()).run();
  setType(Result);
  return IsPossible;
}

} // namespace zcc
