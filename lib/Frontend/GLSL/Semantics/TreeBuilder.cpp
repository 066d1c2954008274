//===- TreeBuilder.cpp - Makes the nodes of the syntax tree ---------------===//

#include "Frontend/GLSL/Semantics/TreeBuilder.h"
#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "llvm/ADT/STLExtras.h"

using namespace llvm;

namespace zcc {

// Takes the deepest child plus one, but adds nothing for the next node of the row. In `a + b + c`
// the leaves have 1, `a + b` has 2, and the whole has max(2 + 0, 1 + 1) = 2, however many terms
// follow. A binary node must have its left operand by now, since getNextInRow reads it.
void TreeBuilder::updateDepth(IntermNode &Node, std::initializer_list<IntermNode *> Children) {
  for (IntermNode *Child : Children)
    if (Child)
      Node.depth = std::max(Node.depth, Child->depth + (Child != Node.getNextInRow()));
  // The greatest depth of all nodes seen so far, also of those that folding drops again.
  treeDepth = std::max(treeDepth, Node.depth);
}

/// A constant that came out of operands is only as constant as they are: the value of `(1, 2)` is
/// known, but it is no constant expression.
static TypedNode *keepQualifier(ConstantUnionNode *Result, ArrayRef<IntermNode *> Operands) {
  // Every operand must be a typed node; a loop or branch would give null here.
  bool AllConst =
      all_of(Operands, [](IntermNode *N) { return N->getAsTyped()->getQualifier() == EvqConst; });
  Result->setQualifier(AllConst ? EvqConst : EvqTemporary);
  return Result;
}

/// The first operand that has been complained about. An expression over it is as wrong.
static TypedNode *getSubstitute(std::initializer_list<TypedNode *> Operands) {
  // Callers return this node as their own result, so the mark travels up the expression without a
  // second message.
  for (TypedNode *Node : Operands)
    if (Node && Node->isSubstitute)
      return Node;
  return nullptr;
}

//===----------------------------------------------------------------------===//
// Operators
//===----------------------------------------------------------------------===//

/// A single value, not an array of them.
static bool isSingleScalar(const TypedNode *Node) {
  // A structure passes this test, so callers look at the basic type as well.
  return !Node->isArray() && !Node->isMatrix() && !Node->isVector();
}

/// Samplers, images and counters have no value that could be compared or copied.
static bool holdsOpaque(const GlslType &Type) {
  // Goes through nested structures: one opaque member at any depth is enough.
  if (Type.structure)
    return any_of(*Type.structure, [](const TypeListEntry &M) { return holdsOpaque(*M.type); });
  return BasicType::isOpaque(Type.basicType);
}

static bool areComparable(TypedNode *Left, TypedNode *Right, uint32_t Location,
                          TreeBuilder &Builder, const ParseContext &Context) {
  const GlslType &L = Left->getType(), &R = Right->getType();
  if (holdsOpaque(L) || holdsOpaque(R))
    return false;
  if (L.isArray() && R.isArray()) {
    // Arrays can be compared from version 300 on. Below it this is refused without a message of
    // its own, while unequal or missing sizes get one here.
    if (Context.getVersion() < 300)
      return false;
    const char *Problem =
        L.arraySize != R.arraySize
            ? "Equality operators are only allowed on arrays of equal size and type"
        : !L.arraySize ? "Equality operators are not allowed on unsized arrays"
                       : nullptr;
    if (Problem)
      messageAt(Builder.infoSink, InfoSink::InternalError, Problem, Location);
    return !Problem;
  }
  // Whether two structures are the same is not asked here; makeBinaryOperation compares their
  // types afterwards.
  if (L.isStruct() || R.isStruct())
    return L.isStruct() && R.isStruct();
  // Different basic types, such as int and float, pass only with implicit conversions. The
  // conversion itself is done by the caller.
  return L.isNumeric() && R.isNumeric() &&
         (L.basicType == R.basicType || Builder.implicitConversions);
}

BinaryNode *TreeBuilder::makeBinaryNode(Operator Op, TypedNode *Left, TypedNode *Right,
                                        uint32_t Location) {
  auto *Node = new BinaryNode(Op, Location);
  // The operands go in first, because the depth of a binary node depends on its left one.
  Node->setLeft(Left);
  Node->setRight(Right);
  return linked(Node, {Left, Right});
}

// Checks the operands, brings them to one type, builds the node and folds it when both sides are
// constants. Null means that the operator doesn't take these operands; a substitute among them is
// returned as it is.
TypedNode *TreeBuilder::makeBinaryOperation(Operator Op, TypedNode *Left, TypedNode *Right,
                                            uint32_t Location, const ParseContext &Context) {
  if (!Left || !Right)
    return nullptr;
  if (TypedNode *Wrong = getSubstitute({Left, Right}))
    return Wrong;
  unsigned LeftType = Left->getBasicType(), RightType = Right->getBasicType();
  // These tests look mostly at the left operand. The right one is held against it by the
  // conversion and by promote.
  switch (Op) {
  case EOpLessThan:
  case EOpGreaterThan:
  case EOpLessThanEqual:
  case EOpGreaterThanEqual:
    if (!isSingleScalar(Left) || !isNumber(LeftType))
      return nullptr;
    break;
  case EOpLogicalOr:
  case EOpLogicalXor:
  case EOpLogicalAnd:
    if (!isSingleScalar(Left) || LeftType != BasicType::Bool)
      return nullptr;
    break;
  case EOpEqual:
  case EOpNotEqual:
    if (!areComparable(Left, Right, Location, *this, Context))
      return nullptr;
    break;
  case EOpAdd:
  case EOpSub:
  case EOpMul:
  case EOpDiv:
    if (!isNumber(LeftType))
      return nullptr;
    break;
  case EOpRightShift:
  case EOpLeftShift:
    // Both sides are tested, each for itself, so `int << uint` gets through.
    if (!isInteger(LeftType) || !isInteger(RightType))
      return nullptr;
    break;
  default:
    break;
  }

  if (Left->isStruct() && Right->isStruct()) {
    // Structures are never converted, so their types have to be equal already.
    if (Left->getType() != Right->getType())
      return nullptr;
  } else if (TypedNode *Converted = convertNode(Op, Left->getType(), Right)) {
    Right = Converted;
  } else {
    // The right operand is tried first, towards the type of the left. Only if that fails is the
    // left one converted: where a float won't become an int, `1 + 2.0` turns the 1 into a float.
    Left = convertNode(Op, Right->getType(), Left);
    if (!Left)
      return nullptr;
  }

  // Location 0 is unknown, so the node then takes the line of an operand.
  auto *Node = makeBinaryNode(Op, Left, Right, Location ? Location : Right->getLine());
  if (!Node->promote())
    return nullptr;

  // Asked only now, since a conversion may have put other nodes in the place of the operands.
  ConstantUnionNode *L = Left->getAsConstantUnion(), *R = Right->getAsConstantUnion();
  if (L && R)
    if (ConstantUnionNode *Value = L->fold(Node->getOp(), R, infoSink))
      return keepQualifier(Value, {L, R});
  return Node;
}

TypedNode *TreeBuilder::makeAssignment(Operator Op, TypedNode *Left, TypedNode *Right,
                                       uint32_t Location, bool AllowSpecialTypes) {
  if (!Left || !Right)
    return nullptr;
  if (TypedNode *Wrong = getSubstitute({Left, Right}))
    return Wrong;
  // Only the right side is converted: the left one is written to and must keep its type. For the
  // same reason nothing is folded here.
  Right = convertNode(Op, Left->getType(), Right, AllowSpecialTypes);
  if (!Right)
    return nullptr;
  auto *Node = makeBinaryNode(Op, Left, Right, Location ? Location : Left->getLine());
  return Node->promote() ? Node : nullptr;
}

BinaryNode *TreeBuilder::makeIndexNode(Operator Op, TypedNode *Base, TypedNode *Index,
                                       uint32_t Location) {
  // The node isn't promoted, so it has the open type of new operators until the caller sets the
  // right one.
  return makeBinaryNode(Op, Base, Index, Location ? Location : Index->getLine());
}

// Void means that Op is no constructor of a scalar. AddUnaryMath uses the result as a condition,
// which relies on Void being 0.
unsigned getScalarOfConstructor(Operator Op) {
  switch (Op) {
  case EOpConstructInt:
    return BasicType::Int;
  case EOpConstructUInt:
    return BasicType::UInt;
  case EOpConstructBool:
    return BasicType::Bool;
  case EOpConstructFloat:
    return BasicType::Float;
  default:
    return BasicType::Void;
  }
}

TypedNode *TreeBuilder::AddUnaryMath(Operator Op, IntermNode *Node, uint32_t Location) {
  if (!Node)
    return nullptr;
  TypedNode *Operand = Node->getAsTyped();
  if (!Operand) {
    // Loops and branches are the nodes without a type.
    messageAt(infoSink, InfoSink::InternalError, "Bad type in AddUnaryMath", Location);
    return nullptr;
  }
  if (Operand->isSubstitute)
    return Operand;

  // A constructor of a scalar only converts.
  if (unsigned Target = getScalarOfConstructor(Op)) {
    // Only the basic type changes; the operand's size, rows and array flag are kept for the
    // conversion.
    GlslType Type(Target, EvqTemporary, Operand->getNominalSize(), Operand->isMatrix(),
                  Operand->getMatrixRows(), Operand->isArray());
    return convertNode(Op, Type, Operand);
  }
  switch (Op) {
  case EOpNull:
  case EOpNegative:
  case EOpPostIncrement:
  case EOpPostDecrement:
  case EOpPreIncrement:
  case EOpPreDecrement:
    if (Operand->isStruct() || Operand->isArray())
      return nullptr;
    // This operator leaves the value as it is, so no node is made. The test above still applies to
    // it.
    if (Op == EOpNull)
      return Operand;
    break;
  case EOpLogicalNot:
    if (!isSingleScalar(Operand) || Operand->getBasicType() != BasicType::Bool)
      return nullptr;
    break;
  default:
    break;
  }

  // Unary nodes form no rows, so the depth can be settled before the operand is set.
  auto *Result = linked(new UnaryNode(Op, Location ? Location : Operand->getLine()), {Operand});
  Result->setOperand(Operand);
  if (!Result->promote())
    return nullptr;
  // The null stands for the right operand that a unary operator doesn't have.
  if (ConstantUnionNode *Constant = Operand->getAsConstantUnion())
    if (ConstantUnionNode *Value = Constant->fold(Op, nullptr, infoSink))
      return keepQualifier(Value, {Constant});
  return Result;
}

//===----------------------------------------------------------------------===//
// Lists
//===----------------------------------------------------------------------===//

TypedNode *TreeBuilder::setAggregateOp(IntermNode *Node, Operator Op, uint32_t Location) {
  // An aggregate with EOpNull is a list that is still open, and it becomes the operation itself.
  // Anything else becomes the first operand of a new one: an open list (a, b) with Op is Op(a, b),
  // but a finished f(x) gives Op(f(x)). A null Node gives an operation without operands.
  AggregateNode *Aggregate = Node ? Node->getAsAggregate() : nullptr;
  if (!Aggregate || Aggregate->getOp() != EOpNull) {
    Aggregate = new AggregateNode();
    if (Node) {
      linked(Aggregate, {Node});
      Aggregate->getSequence().push_back(Node);
      if (!Location)
        Location = Node->getLine();
    }
  }
  Aggregate->setOperator(Op);
  if (Location)
    Aggregate->setLine(Location);

  auto &Operands = Aggregate->getSequence();
  // all_of is true for an empty list, hence the first test. The result can be a constant instead
  // of the aggregate, so callers mustn't count on the kind of node.
  if (!Operands.empty() && all_of(Operands, [](IntermNode *N) { return N->getAsConstantUnion(); }))
    if (ConstantUnionNode *Value = foldBuiltInCall(Op, Operands))
      return keepQualifier(Value, Operands);
  return Aggregate;
}

AggregateNode *TreeBuilder::appendToAggregate(IntermNode *Left, IntermNode *Right,
                                              uint32_t Location, AggregateNode *Aggregate) {
  if (!Left && !Right)
    return nullptr;
  // An open Aggregate that is passed in is extended as it is, and Left is not added to it.
  if (!Aggregate && Left)
    Aggregate = Left->getAsAggregate();
  // An aggregate that has its operator is complete and must not grow, so it becomes the first
  // element of a new list. An open one is changed in place.
  if (!Aggregate || Aggregate->getOp() != EOpNull) {
    Aggregate = new AggregateNode();
    if (Left) {
      linked(Aggregate, {Left});
      Aggregate->getSequence().push_back(Left);
    }
  }
  if (Right) {
    linked(Aggregate, {Right});
    Aggregate->getSequence().push_back(Right);
  }
  if (Location)
    Aggregate->setLine(Location);
  return Aggregate;
}

AggregateNode *TreeBuilder::wrapInAggregate(IntermNode *Node, uint32_t Location) {
  if (!Node)
    return nullptr;
  // Unlike appendToAggregate, this makes a new level even when Node is an open list.
  auto *Aggregate =
      linked(new AggregateNode(EOpNull, Location ? Location : Node->getLine()), {Node});
  Aggregate->getSequence().push_back(Node);
  return Aggregate;
}

//===----------------------------------------------------------------------===//
// Selection and flow
//===----------------------------------------------------------------------===//

/// What a condition is worth when it is known; Unknown otherwise.
static bool isKnown(TypedNode *Condition, bool &Value) {
  // Value is written only for a constant. Callers may read it only after this returned true.
  ConstantUnionNode *Constant = Condition->getAsConstantUnion();
  if (Constant)
    Value = Constant->getCells()->asBool();
  return Constant;
}

// For statements. getNextInRow relies on this type to tell an `if` from a `?:`.
static GlslType getVoidType() { return GlslType(BasicType::Void, EvqTemporary); }

IntermNode *TreeBuilder::makeIfNode(TypedNode *Condition, IntermNode *TrueBranch,
                                    IntermNode *FalseBranch, uint32_t Location) {
  if (!Condition)
    return nullptr;
  bool Value;
  // The chosen branch takes the place of the whole statement. It may be null, as for `if (false)
  // x;`, so null doesn't always mean a missing condition.
  if (isKnown(Condition, Value))
    return Value ? TrueBranch : FalseBranch;
  return linked(
      new SelectionNode(Condition, TrueBranch, FalseBranch, false, getVoidType(), Location),
      {Condition, TrueBranch, FalseBranch});
}

TypedNode *TreeBuilder::makeConditionalNode(TypedNode *Condition, TypedNode *TrueExpr,
                                            TypedNode *FalseExpr, uint32_t Location) {
  if (!Condition || !TrueExpr || !FalseExpr)
    return nullptr;
  if (TypedNode *Wrong = getSubstitute({Condition, TrueExpr, FalseExpr}))
    return Wrong;
  if (holdsOpaque(TrueExpr->getType()) || holdsOpaque(FalseExpr->getType()))
    return nullptr;
  // Without implicit conversions both values must have the same type from the start.
  if (!implicitConversions && TrueExpr->getType() != FalseExpr->getType())
    return nullptr;
  if (TypedNode *Converted = convertNode(EOpSequence, TrueExpr->getType(), FalseExpr)) {
    FalseExpr = Converted;
  } else {
    // The same order as for binary operators: first the second value towards the first, then the
    // other way round.
    TrueExpr = convertNode(EOpSequence, FalseExpr->getType(), TrueExpr);
    if (!TrueExpr)
      return nullptr;
  }
  if (TrueExpr->getType() != FalseExpr->getType())
    return nullptr;

  bool Value;
  // All three must be constants. `true ? 1.0 : x` stays a selection, though its outcome is known.
  if (isKnown(Condition, Value) && TrueExpr->getAsConstantUnion() &&
      FalseExpr->getAsConstantUnion()) {
    ConstantUnionNode *Chosen = (Value ? TrueExpr : FalseExpr)->getAsConstantUnion();
    // The qualifier is changed on a copy, so the chosen operand keeps its own. The copy shares the
    // cells, and it is constant only if the condition and both values are.
    return keepQualifier(new ConstantUnionNode(*Chosen), {Condition, TrueExpr, FalseExpr});
  }
  GlslType Type = TrueExpr->getType();
  Type.qualifier = EvqTemporary;
  // What is computed of the result takes its precision over. A literal may need more than the other
  // value has, which is found out later.
  const unsigned Other = FalseExpr->getType().precision;
  // A precision of 0 is an unknown one and wins: 2 and 3 give 3, but 2 and 0 give 0.
  Type.precision = Type.precision && Other ? std::max<unsigned>(Type.precision, Other) : 0;
  return linked(new SelectionNode(Condition, TrueExpr, FalseExpr, false, Type, Location),
                {Condition, TrueExpr, FalseExpr});
}

SelectionNode *TreeBuilder::makeSwitchNode(TypedNode *Condition, IntermNode *Body,
                                           uint32_t Location) {
  // The body stays even when the condition is a constant. With a null false block a switch never
  // has a next node in a row.
  return linked(new SelectionNode(Condition, Body, nullptr, true, getVoidType(), Location),
                {Condition, Body});
}

TypedNode *TreeBuilder::makeCommaNode(TypedNode *Left, TypedNode *Right, uint32_t Location,
                                      bool KeepConstant) {
  if (!Left || !Right)
    return nullptr;
  if (TypedNode *Wrong = getSubstitute({Left, Right}))
    return Wrong;
  if (holdsOpaque(Right->getType()))
    return nullptr;
  if (Left->getQualifier() == EvqConst && Right->getQualifier() == EvqConst) {
    // Both values are constants, so the left one can be dropped. The right node itself loses its
    // qualifier unless KeepConstant is set; its value stays known.
    if (!KeepConstant)
      Right->setQualifier(EvqTemporary);
    return Right;
  }
  // The operator is set after the append, because only an open list grows. `a, b, c` therefore
  // becomes a comma node over the comma node of a and b, and c.
  AggregateNode *Comma = appendToAggregate(Left, Right, Location);
  Comma->setOperator(EOpComma);
  Comma->setType(Right->getType());
  // The result has the type of the last operand but is a plain value, whatever that operand's
  // qualifier was.
  Comma->setQualifier(EvqTemporary);
  return Comma;
}

LoopNode *TreeBuilder::makeLoopNode(IntermNode *Body, TypedNode *Condition, TypedNode *Terminal,
                                    bool TestFirst, uint32_t Location) {
  // Parts that a loop doesn't have are null; updateDepth passes over them.
  return linked(new LoopNode(Body, Condition, Terminal, TestFirst, Location),
                {Body, Condition, Terminal});
}

BranchNode *TreeBuilder::makeBranchNode(Operator FlowOp, TypedNode *Expression, uint32_t Location) {
  return linked(new BranchNode(FlowOp, Expression, Location), {Expression});
}

//===----------------------------------------------------------------------===//
// Leaves
//===----------------------------------------------------------------------===//

SymbolNode *TreeBuilder::makeSymbolNode(uint32_t Id, StringRef Name, const GlslType &Type,
                                        StorageKind Storage, uint32_t Location, bool IsInout) {
  auto *Node = new SymbolNode(Id, Name, Type, Location);
  Node->storageKind = Storage;
  Node->isInout = IsInout;
  return Node;
}

ConstantUnionNode *TreeBuilder::makeConstantNode(ConstantUnion *Cells, const GlslType &Type,
                                                 uint32_t Location) {
  // The cells are not copied, so whoever changes them later changes each constant that shares
  // them.
  return new ConstantUnionNode(Cells, Type, Location);
}

ConstantUnionNode *TreeBuilder::makeScalarConstant(ConstantUnion Cell, uint32_t Location) {
  ConstantUnion *Cells = newConstantCells(1);
  *Cells = Cell;
  // The cell's own tag gives the basic type, so tag and type can't disagree.
  return makeConstantNode(Cells, GlslType(Cell.type, EvqConst), Location);
}

AggregateNode *TreeBuilder::makeSwizzleSelector(const SwizzleSelector &Selector,
                                                uint32_t Location) {
  // One int constant for each selected component, in the order written: `.zx` has the offsets 2
  // and 0.
  auto *Node = new AggregateNode(EOpSequence, Location);
  for (uint32_t Offset : makeArrayRef(Selector.offsets, Selector.count))
    Node->getSequence().push_back(makeScalarConstant(ConstantUnion::getInt(Offset), Location));
  return Node;
}

void TreeBuilder::finishTree(IntermNode *Root) {
  AggregateNode *Aggregate = Root ? Root->getAsAggregate() : nullptr;
  // An outermost list that is still open becomes a statement list. This has to come last, since
  // appendToAggregate would put a closed list into a new one instead of extending it.
  if (Aggregate && Aggregate->getOp() == EOpNull)
    Aggregate->setOperator(EOpSequence);
}

} // namespace zcc
