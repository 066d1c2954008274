//===- Precisions.cpp - Each expression gets a precision ------------------===//
//
// GLSL gives precisions to variables. An expression begins at the driver's default and rises with
// its operands. From above it only learns what it is for, where it has none itself:
//
//   1. Constants, and what is computed of nothing else, have the precision of what they are for.
//   2. What is assigned, returned or passed on is computed with the precision of its target.
//   3. What needs whole words gets them: bits, sizes, and numbers that don't fit into 16 bits.
//
// All arguments of a built-in function have one precision. A driver can force it to be high.
// Where a value changes its precision for that, a node says so.
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Builtins/BuiltinFunctions.h"
#include "Frontend/GLSL/CodeGen/TreePasses.h"
#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "Frontend/GLSL/Semantics/TextureShape.h"
#include "Optimizer/Support/MediumNumbers.h"
#include "Symbols/BuiltInVariables.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/Support/SaveAndRestore.h"
#include <cmath>

using namespace llvm;

namespace zcc {

namespace {
struct FunctionGroup {
  uint32_t HighpFunctionMasks::*Mask;
  Operator Op;
  unsigned Bit;
};
constexpr FunctionGroup FunctionGroups[] = {
#define FORCED_HIGHP(Mask, Op, Bit) {&HighpFunctionMasks::Mask, Op, Bit},
#include "Frontend/GLSL/CodeGen/ForcedHighp.def"
};
} // namespace

//===----------------------------------------------------------------------===//
// What a node says
//===----------------------------------------------------------------------===//

/// What has a precision keeps it. Numbers in a structure have none when it was declared before the
/// default precision. They get all bits, for whatever somebody reads them first.
static void setMissingPrecision(GlslType &Type, unsigned Precision) {
  if (Type.isStruct() && Type.structure && !Type.precision)
    for (TypeListEntry &Member : *Type.structure)
      setMissingPrecision(*Member.type, isNumber(Member.type->basicType) ? EvpqHigh : Precision);
  if (!Type.precision)
    Type.precision = Precision;
}

/// Takes a part, not a member.
static bool isIndex(Operator Op) {
  return Op == EOpIndexDirect || Op == EOpIndexIndirect || Op == EOpVectorSwizzle;
}

/// All 32 bits of the operand count.
static bool takesWholeWord(Operator Op) {
  return getKind(Op) == OperatorKind::ToBits || getKind(Op) == OperatorKind::FromBits;
}

/// Computes with the precision of its operands.
static bool isArithmetic(Operator Op) {
  const OperatorKind Kind = getKind(Op);
  return Kind == OperatorKind::Arithmetic || Kind == OperatorKind::WideArithmetic ||
         Kind == OperatorKind::NumberConversion || isConstructor(Op);
}

/// The parts whose precision a node has. What it picks them by isn't among them.
static SmallVector<IntermNode *, 4> getPassedParts(IntermNode *Node) {
  if (SelectionNode *Choice = Node->getAsSelectionNode())
    return {Choice->getTrueBlock(), Choice->getFalseBlock()};
  if (UnaryNode *Unary = Node->getAsUnaryNode())
    if (isArithmetic(Unary->getOp()))
      return {Unary->getOperand()};
  if (BinaryNode *Binary = Node->getAsBinaryNode()) {
    if (isIndex(Binary->getOp()))
      return {Binary->getLeft()};
    if (isArithmetic(Binary->getOp()))
      return {Binary->getLeft(), Binary->getRight()};
  }
  SmallVector<IntermNode *, 4> Parts;
  if (AggregateNode *List = Node->getAsAggregate()) {
    if (List->getOp() == EOpComma)
      return {List->getSequence().back()};
    if (isArithmetic(List->getOp()))
      copy_if(List->getSequence(), std::back_inserter(Parts), [](IntermNode *Part) {
        return Part->getAsTyped()->getBasicType() != BasicType::Bool;
      });
  }
  return Parts;
}

/// Is a node that was visited made of constants alone, whose precision is that of what it is for?
static bool isOpen(IntermNode *Node) {
  TypedNode *Typed = Node ? Node->getAsTyped() : nullptr;
  return Typed && !Typed->getNodePrecision() && !Typed->getAsSymbolNode() &&
         isNumber(Typed->getBasicType());
}

/// Is Node computed of nothing else?
static bool passesOpenParts(TypedNode *Node) {
  if (Node->getNodePrecision() || !isNumber(Node->getBasicType()))
    return false;
  const SmallVector<IntermNode *, 4> Parts = getPassedParts(Node);
  return !Parts.empty() && all_of(Parts, isOpen);
}

/// Returns whether Node had none.
static bool setOwnPrecision(IntermNode *Node, unsigned Precision) {
  TypedNode *Typed = Node ? Node->getAsTyped() : nullptr;
  if (!Typed || Typed->getNodePrecision())
    return false;
  GlslType Type = Typed->getType();
  setMissingPrecision(Type, Precision);
  Typed->setType(Type);
  return true;
}

/// A row of operators can be longer than the stack is deep.
static void setMissingPrecision(IntermNode *Node, unsigned Precision) {
  SmallVector<IntermNode *, 16> Rest{Node};
  while (!Rest.empty()) {
    IntermNode *Next = Rest.pop_back_val();
    if (setOwnPrecision(Next, Precision))
      append_range(Rest, getPassedParts(Next));
  }
}

/// `vec2(i)` converts like `float(i)`.
static bool convertsNumber(IntermNode *Node) {
  UnaryNode *Unary = Node->getAsUnaryNode();
  AggregateNode *List = Node->getAsAggregate();
  return (Unary && getKind(Unary->getOp()) == OperatorKind::NumberConversion) ||
         (List && isConstructor(List->getOp()));
}

/// For a node that isn't visited yet. Other parts than choices and conversions learn it when they
/// are.
static void announcePrecision(IntermNode *Node, unsigned Precision) {
  SmallVector<IntermNode *, 16> Rest{Node};
  while (!Rest.empty()) {
    IntermNode *Next = Rest.pop_back_val();
    if (!setOwnPrecision(Next, Precision))
      continue;
    if (SelectionNode *Choice = Next->getAsSelectionNode())
      Rest.append({Choice->getTrueBlock(), Choice->getFalseBlock()});
    else if (AggregateNode *List = Next->getAsAggregate(); List && isConstructor(List->getOp()))
      copy_if(List->getSequence(), std::back_inserter(Rest), convertsNumber);
  }
}

/// What a node adds to the precision of an expression around it. A comparison was made with some
/// precision, but its result has none.
static unsigned getPrecision(IntermNode *Node) {
  TypedNode *Typed = Node->getAsTyped();
  return Typed && Typed->getType().basicType != BasicType::Bool ? Typed->getNodePrecision()
                                                                : unsigned(EvpqUndefined);
}

/// Is a number too large for 16 bits? Small floats only lose digits.
static bool isTooLarge(const ConstantUnion &Number, unsigned Type) {
  switch (Type) {
  case BasicType::Int:
    return !isInt<16>(Number.asInt());
  case BasicType::UInt:
    return !isUInt<16>(Number.asUInt());
  case BasicType::Float:
    return std::isfinite(Number.asFloat()) && std::fabs(Number.asFloat()) > zgpu::LargestHalf;
  default:
    return false;
  }
}

static bool isLargeConstant(IntermNode *Node) {
  ConstantUnionNode *Constant = Node->getAsConstantUnion();
  if (!Constant || Constant->isStruct())
    return false;
  const ArrayRef<ConstantUnion> Cells(Constant->getCells(), getObjectSize(Constant->getType()));
  return any_of(
      Cells, [&](const ConstantUnion &Cell) { return isTooLarge(Cell, Constant->getBasicType()); });
}

/// A constant of floats that are the same with 16 bits.
static bool isExactHalf(IntermNode *Node) {
  ConstantUnionNode *Constant = Node->getAsConstantUnion();
  if (!Constant || Constant->isStruct() || Constant->getBasicType() != BasicType::Float)
    return false;
  const ArrayRef<ConstantUnion> Cells(Constant->getCells(), getObjectSize(Constant->getType()));
  return all_of(Cells, [](const ConstantUnion &Cell) {
    APFloat Number(Cell.asFloat());
    bool LosesDigits = false;
    Number.convert(APFloat::IEEEhalf(), APFloat::rmNearestTiesToEven, &LosesDigits);
    return !LosesDigits;
  });
}

static TypedNode *convert(TypedNode *Node, unsigned Precision) {
  auto *Conversion =
      new UnaryNode(Precision == EvpqHigh ? EOpConvToHighp : EOpConvFromHighp, Node->getLine());
  Conversion->setOperand(Node);
  Conversion->setType(Node->getType());
  Conversion->setNodePrecision(Precision);
  Conversion->sideEffect = Node->sideEffect;
  Conversion->isDear = Node->isDear;
  Conversion->depth = Node->depth + 1;
  return Conversion;
}

static TypedNode *raiseToHighp(TypedNode *Node) {
  return Node->getNodePrecision() == EvpqHigh ? Node : convert(Node, EvpqHigh);
}

/// All 32 bits of the result count, however precise the operand is.
static bool givesWholeWord(Operator Op) {
  return getKind(Op) == OperatorKind::ToBits || getKind(Op) == OperatorKind::WideArithmetic ||
         Op == EOpImageSize || Op == EOpTexture; // the size of one
}

//===----------------------------------------------------------------------===//
// The walk
//===----------------------------------------------------------------------===//

namespace {

class PrecisionPass {
public:
  PrecisionPass(const ParseContext &Context, const HighpFunctionMasks *Masks);
  void visit(IntermNode *Node);

private:
  void visitBinary(BinaryNode *Node);
  void visitAssigned(BinaryNode *Node);
  void visitRight(BinaryNode *Node);
  void visitUnary(UnaryNode *Node);
  void visitAggregate(AggregateNode *Node);
  void adaptArguments(AggregateNode *Node, unsigned Precision);
  void visitSelection(SelectionNode *Node);
  void finishSelection(SelectionNode *Node);
  void visitLoop(LoopNode *Node);
  void visitBranch(BranchNode *Node);

  /// The function belongs to a group that a driver can force to high precision.
  bool isKnown(Operator Op) const { return Functions.count(Op); }
  bool isForced(Operator Op) const;
  unsigned rise(TypedNode *Node, unsigned Operands) const;

  const CodegenOptions &Options;
  const unsigned Least;       ///< that an expression begins with
  unsigned ConstantPrecision; ///< by default, for constants that are for nothing that has one
  DenseMap<uint32_t, bool> Functions; ///< whether a known function is forced
};

} // namespace

PrecisionPass::PrecisionPass(const ParseContext &Context, const HighpFunctionMasks *Masks)
    : Options(Context.options), Least(Options.defaultHighp ? EvpqHigh : EvpqMedium),
      ConstantPrecision(std::max<unsigned>(Least, Context.getDefaultFloatPrecision())) {
  for (auto [Op, Known] : getBuiltinOperators())
    if (Known.Mask && Op != EOpFindMSBSigned && Op != EOpMul)
      Functions[Op] = Masks && Masks->*Known.Mask >> Known.Bit & 1;
  for (const FunctionGroup &F : FunctionGroups)
    Functions[F.Op] = Masks && Masks->*F.Mask >> F.Bit & 1;
}

bool PrecisionPass::isForced(Operator Op) const {
  auto Known = Functions.find(Op);
  return Known != Functions.end() && (Known->second || Options.forceBuiltins);
}

/// The precision of an expression whose operands have the precision Operands; 0 when all are
/// constants.
unsigned PrecisionPass::rise(TypedNode *Node, unsigned Operands) const {
  const unsigned P = std::max(Node->getNodePrecision(), Operands);
  return P ? std::max(P, Least) : ConstantPrecision;
}

void PrecisionPass::visit(IntermNode *Node) {
  switch (Node->getNodeType()) {
  case ENodeLoop:
    return visitLoop(Node->getAsLoopNode());
  case ENodeBranch:
    return visitBranch(Node->getAsBranchNode());
  case ENodeSymbol:
    return;
  case ENodeConstantUnion:
    if (isLargeConstant(Node))
      setMissingPrecision(Node, EvpqHigh);
    return;
  case ENodeBinary:
    return visitBinary(Node->getAsBinaryNode());
  case ENodeUnary:
    return visitUnary(Node->getAsUnaryNode());
  case ENodeAggregate:
    return visitAggregate(Node->getAsAggregate());
  case ENodeSelection:
    return visitSelection(Node->getAsSelectionNode());
  }
}

void PrecisionPass::visitBinary(BinaryNode *Node) {
  const SmallVector<BinaryNode *, 8> Row = getRow(Node);
  visit(Row.back()->getLeft());
  for (BinaryNode *Part : reverse(Row))
    if (getKind(Part->getOp()) == OperatorKind::Assignment)
      visitAssigned(Part);
    else
      visitRight(Part);
}

/// The value is computed with the precision of what it is for.
void PrecisionPass::visitAssigned(BinaryNode *Node) {
  const unsigned P = rise(Node, getPrecision(Node->getLeft()));
  setMissingPrecision(Node->getLeft(), P);
  // What a truth value is for says nothing about the numbers that were compared.
  if (Node->getBasicType() != BasicType::Bool)
    announcePrecision(Node->getRight(), P);
  visit(Node->getRight());
  setMissingPrecision(Node->getRight(), P);
  setMissingPrecision(Node, P);
}

/// What a member is for doesn't change how it lies in memory.
static void setMemberPrecision(BinaryNode *Node) {
  const unsigned Index = Node->getRight()->getAsConstantUnion()->getCells()->asUInt();
  GlslType &Member = *(*Node->getLeft()->getType().structure)[Index].type;
  if (!isNumber(Member.basicType))
    return;
  setMissingPrecision(Member, EvpqHigh);
  Node->setNodePrecision(Member.precision);
}

void PrecisionPass::visitRight(BinaryNode *Node) {
  const Operator Op = Node->getOp();
  if (Op == EOpIndexDirectStruct)
    setMemberPrecision(Node);
  const bool Forced = isForced(Op);
  visit(Node->getRight());
  const bool IsOpen = !Forced && passesOpenParts(Node);
  const unsigned Picker = isIndex(Op) ? 0 : getPrecision(Node->getRight());
  const unsigned P =
      Forced ? unsigned(EvpqHigh) : rise(Node, std::max(getPrecision(Node->getLeft()), Picker));
  if (!IsOpen || isIndex(Op))
    setMissingPrecision(Node->getRight(), P);
  if (IsOpen)
    return;
  setMissingPrecision(Node->getLeft(), P);
  setMissingPrecision(Node, P);
  if (Forced) {
    Node->setLeft(raiseToHighp(Node->getLeft()));
    Node->setRight(raiseToHighp(Node->getRight()));
  }
}

void PrecisionPass::visitUnary(UnaryNode *Node) {
  const Operator Op = Node->getOp();
  const bool Forced = isForced(Op);
  visit(Node->getOperand());
  // What an int is for says nothing about the float that it is made of.
  const bool ChangesKind =
      isInteger(Node->getBasicType()) != isInteger(Node->getOperand()->getBasicType());
  const bool NeedsHigh =
      givesWholeWord(Op) || takesWholeWord(Op) || (ChangesKind && ConstantPrecision == EvpqHigh);
  if (NeedsHigh && isOpen(Node->getOperand()))
    setMissingPrecision(Node->getOperand(), EvpqHigh);
  unsigned P = Node->getNodePrecision();
  // The number of a truth value is the same with each precision.
  const bool IsTruth =
      isNumber(Node->getBasicType()) && Node->getOperand()->getBasicType() == BasicType::Bool;
  if (!P && !Forced && (IsTruth || passesOpenParts(Node)))
    return;
  if (!P && (Op == EOpConvFloatToInt || Op == EOpConvFloatToUint))
    P = Node->getType().declaredPrecision;
  P = Forced ? unsigned(EvpqHigh) : rise(Node, std::max(P, getPrecision(Node->getOperand())));
  if (Op != EOpConvBoolToFloat) {
    setMissingPrecision(Node->getOperand(), P);
    if (Forced)
      Node->setOperand(raiseToHighp(Node->getOperand()));
  }
  setMissingPrecision(Node, givesWholeWord(Op) ? unsigned(EvpqHigh) : P);
}

void PrecisionPass::visitAggregate(AggregateNode *Node) {
  const Operator Op = Node->getOp();
  SaveAndRestore<unsigned> OuterPrecision(ConstantPrecision);
  if (unsigned Float = Node->getDefaultPrecision())
    ConstantPrecision = std::max(Least, Float);

  unsigned P = 0, FirstArgument = 0;
  bool HasLow = false, NeedsHigh = false;
  for (IntermNode *Child : Node->getSequence()) {
    if (!Child)
      continue;
    visit(Child);
    const unsigned Own = getPrecision(Child);
    P = std::max(P, Own);
    FirstArgument = FirstArgument ? FirstArgument : rise(Node, P);
    HasLow |= Own == EvpqLow || Own == EvpqMedium;
    NeedsHigh |= Own == EvpqHigh && !isExactHalf(Child);
  }
  if (Op == EOpFunction || (!isForced(Op) && passesOpenParts(Node)))
    return;
  if (Op == EOpFunctionCall) {
    // A constant keeps all its bits until the parameter's precision is known.
    for (IntermNode *Argument : Node->getSequence())
      setMissingPrecision(Argument, EvpqHigh);
    return;
  }
  // Constants that lose nothing don't make a computation of floats highp.
  P = isForced(Op) ? unsigned(EvpqHigh) : rise(Node, P);
  if (!isForced(Op) && isKnown(Op) && P == EvpqHigh && HasLow && !NeedsHigh)
    P = EvpqMedium;
  adaptArguments(Node, P);
  if (getKind(Op) == OperatorKind::ImageStore) // texture units convert what images hold
    Node->getSequence().back() = raiseToHighp(Node->getSequence().back()->getAsTyped());
  const bool IsTexel = Op == EOpTexture && !(Node->textureShape & TextureShape::Size);
  setMissingPrecision(Node, IsTexel ? FirstArgument : givesWholeWord(Op) ? unsigned(EvpqHigh) : P);
}

/// Brings all arguments of a built-in function to one precision.
void PrecisionPass::adaptArguments(AggregateNode *Node, unsigned Precision) {
  const BuiltinOperator Function = getBuiltinOperators().lookup(Node->getOp());
  // A texture's place isn't as medium as its texels.
  const unsigned OfConstants =
      isArithmetic(Node->getOp()) ? Precision : std::max(Precision, ConstantPrecision);
  auto &Children = Node->getSequence();
  for (size_t I = 0; I != Children.size(); ++I) {
    setMissingPrecision(Children[I], OfConstants);
    TypedNode *Argument = Children[I] ? Children[I]->getAsTyped() : nullptr;
    if (!Argument || !isKnown(Node->getOp()) || Function.writes(I))
      continue;
    unsigned Own = Argument->getNodePrecision();
    bool IsFragCoord = Argument->getQualifier() == EvqFragCoord;
    if (Own == Precision && !(Precision == EvpqMedium && IsFragCoord))
      continue;
    if (IsFragCoord)
      Argument->setNodePrecision(EvpqHigh);
    if (IsFragCoord || Own == EvpqHigh)
      Children[I] = convert(Argument, EvpqMedium);
    else if (Precision == EvpqHigh)
      Children[I] = convert(Argument, EvpqHigh);
  }
}

void PrecisionPass::visitSelection(SelectionNode *Node) {
  const SmallVector<SelectionNode *, 8> Row = getRow(Node);
  for (SelectionNode *Part : Row) {
    visit(Part->getCondition());
    if (Part->getTrueBlock())
      visit(Part->getTrueBlock());
  }
  if (IntermNode *Else = Row.back()->getFalseBlock())
    visit(Else);
  for (SelectionNode *Part : reverse(Row))
    finishSelection(Part);
}

void PrecisionPass::finishSelection(SelectionNode *Node) {
  const bool IsValue = Node->getBasicType() != BasicType::Void && !Node->isSwitch();
  IntermNode *Values[] = {Node->getTrueBlock(), Node->getFalseBlock()};
  unsigned P = std::max(Node->getNodePrecision(), getPrecision(Node->getCondition()));
  for (IntermNode *Value : Values)
    if (Value)
      P = std::max(P, getPrecision(Value));
  // A choice of constants has the precision of what it is for, as they have.
  if (P || !IsValue || Options.variablePrecision == EvpqHigh) {
    P = std::max<unsigned>(P, Options.variablePrecision);
    for (IntermNode *Value : Values)
      setMissingPrecision(Value, P);
    setMissingPrecision(Node, P);
    Node->setNodePrecision(P); // so far it had that of the first value
  }
  setMissingPrecision(Node->getCondition(), std::max<unsigned>(P, Options.variablePrecision));
}

void PrecisionPass::visitLoop(LoopNode *Node) {
  unsigned P = Options.variablePrecision;
  SmallVector<IntermNode *, 3> Parts{Node->getBody(), Node->getTerminal()};
  Parts.insert(Node->isTestFirst() ? Parts.begin() : Parts.end(), Node->getCondition());
  for (IntermNode *Part : Parts)
    if (Part) {
      visit(Part);
      P = std::max(P, getPrecision(Part));
    }
  for (IntermNode *Part : Parts)
    setMissingPrecision(Part, P);
}

void PrecisionPass::visitBranch(BranchNode *Node) {
  if (Node->getExpression()) {
    visit(Node->getExpression());
    setMissingPrecision(Node->getExpression(), rise(Node->getExpression(), 0));
  }
}

void setPrecisions(IntermNode *Root, const ParseContext &Context, const HighpFunctionMasks *Masks) {
  PrecisionPass(Context, Masks).visit(Root);
}

} // namespace zcc
