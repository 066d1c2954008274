//===- AST_Patcher.cpp - Prepares a finished tree for the code generator --===//

#include "Frontend/GLSL/CodeGen/AST_Patcher.h"
#include "Frontend/GLSL/Builtins/BuiltinFunctions.h"
#include "Frontend/GLSL/Semantics/TextureShape.h"
#include "Symbols/BuiltInVariables.h"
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

AST_Patcher::AST_Patcher(ParseContext &Context, const HighpFunctionMasks *Masks)
    : Context(Context) {
  setDefaultPrecisions(Context.getDefaultFloatPrecision(), Context.getDefaultIntPrecision());
  for (auto [Op, Known] : getBuiltinOperators())
    if (Known.Mask && Op != EOpFindMSBSigned && Op != EOpMul)
      Functions[Op] = Masks && Masks->*Known.Mask >> Known.Bit & 1;
  for (const FunctionGroup &F : FunctionGroups)
    Functions[F.Op] = Masks && Masks->*F.Mask >> F.Bit & 1;
}

void AST_Patcher::setDefaultPrecisions(unsigned Float, unsigned Int) {
  DefaultPrecision = Context.options.defaultHighp || Float == EvpqHigh ? EvpqHigh : EvpqMedium;
  DefaultIntPrecision = Int == EvpqHigh ? unsigned(EvpqHigh) : DefaultPrecision;
}

bool AST_Patcher::isForced(Operator Op) const {
  auto Known = Functions.find(Op);
  return Known != Functions.end() && (Known->second || Context.options.forceBuiltins);
}

void AST_Patcher::run(IntermNode *Root) {
  if (AggregateNode *List = Root->getAsAggregate())
    if (List->getOp() != EOpFunction)
      moveGlobalDeclarations(List);
  visit(Root);
}

static bool isMain(AggregateNode *Function) {
  return Function->getName().split('.').first == "main";
}

/// They run before the body, in their order.
void AST_Patcher::moveGlobalDeclarations(AggregateNode *Root) {
  AggregateNode *Main = nullptr;
  SmallVector<IntermNode *, 16> Declarations, Rest;
  for (IntermNode *Child : Root->getSequence()) {
    AggregateNode *List = Child->getAsAggregate();
    bool IsDeclaration = List && List->getOp() != EOpFunction;
    if (List && !IsDeclaration && isMain(List))
      Main = List;
    (IsDeclaration ? Declarations : Rest).push_back(Child);
  }
  if (!Main)
    return;
  Root->getSequence().assign(Rest.begin(), Rest.end());
  auto &Parts = Main->getSequence();
  Parts.insert(Parts.begin() + 1, Declarations.begin(), Declarations.end());
}

//===----------------------------------------------------------------------===//
// Precision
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

/// Medium floats lose digits, but integers would lose their value: they only wait for the precision
/// of what they are for when they have no better one by default.
bool AST_Patcher::passesOpenParts(TypedNode *Node) const {
  const unsigned Type = Node->getBasicType();
  if (Node->getNodePrecision() || !isNumber(Type) ||
      (isInteger(Type) && DefaultIntPrecision == EvpqHigh))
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
  constexpr float LargestHalf = 65504;
  switch (Type) {
  case BasicType::Int:
    return !isInt<16>(Number.asInt());
  case BasicType::UInt:
    return !isUInt<16>(Number.asUInt());
  case BasicType::Float:
    return std::isfinite(Number.asFloat()) && std::fabs(Number.asFloat()) > LargestHalf;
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

unsigned AST_Patcher::getOwnOrDefaultPrecision(TypedNode *Node) const {
  if (unsigned Own = Node->getNodePrecision())
    return Own;
  return isInteger(Node->getBasicType()) ? DefaultIntPrecision : DefaultPrecision;
}

/// Evaluating a node evaluates its parts.
static void takeMarks(IntermNode &Node, const IntermNode &Part) {
  Node.sideEffect |= Part.sideEffect;
  Node.isDear |= Part.isDear;
}

static TypedNode *convert(TypedNode *Node, unsigned Precision) {
  auto *Conversion =
      new UnaryNode(Precision == EvpqHigh ? EOpConvToHighp : EOpConvFromHighp, Node->getLine());
  Conversion->setOperand(Node);
  Conversion->setType(Node->getType());
  Conversion->setNodePrecision(Precision);
  takeMarks(*Conversion, *Node);
  Conversion->depth = Node->depth + 1;
  return Conversion;
}

static TypedNode *raiseToHighp(TypedNode *Node) {
  return Node->getNodePrecision() == EvpqHigh ? Node : convert(Node, EvpqHigh);
}

static SymbolNode *getVariable(TypedNode *Node) {
  while (BinaryNode *Part = Node->getAsBinaryNode())
    Node = Part->getLeft();
  return Node->getAsSymbolNode();
}

/// Nobody sees what a function does to its own variables.
static bool isLocalVariable(TypedNode *Node) {
  SymbolNode *Variable = getVariable(Node);
  unsigned Q = Variable ? Variable->getQualifier() : unsigned(EvqGlobal);
  return Q == EvqTemporary || (Q >= EvqIn && Q <= EvqConstIn);
}

/// `i > 0 && a[i - 1] < x`: in front of an array lies the memory of others, or nothing at all.
/// Buffers, uniforms and vectors know how long they are.
static bool mayLeaveArray(BinaryNode &Node) {
  if (Node.getOp() != EOpIndexIndirect || !Node.getLeft()->isArray())
    return false;
  SymbolNode *Variable = getVariable(&Node);
  unsigned Q = Variable ? Variable->getQualifier() : unsigned(EvqTemporary);
  return Q == EvqTemporary || Q == EvqGlobal || Q == EvqShared || (Q >= EvqIn && Q <= EvqConstIn);
}

/// Arrays lie in memory, or have a register that is chosen at run time.
static bool hasUnknownIndex(const BinaryNode &Node) {
  const Operator Op = Node.getOp();
  return (Op == EOpIndexIndirect || Op == EOpIndexUniformBuffer || Op == EOpIndexStorageBuffer) &&
         !Node.getRight()->getAsConstantUnion();
}

void AST_Patcher::noteEffect(IntermNode *Node, bool IsLocal) {
  Node->sideEffect = true;
  CurrentEffect |= !IsLocal;
}

/// In a control shader an invocation writes its own vertex: v[gl_InvocationID].
void AST_Patcher::noteWrite(IntermNode *Node, TypedNode *Target) {
  noteEffect(Node, isLocalVariable(Target));
  if (Context.stage != GlslTessControl)
    return;
  for (BinaryNode *Part = Target->getAsBinaryNode(); Part;
       Part = Part->getLeft()->getAsBinaryNode()) {
    SymbolNode *Output = Part->getLeft()->getAsSymbolNode();
    if (!Output ||
        (Output->getQualifier() != EvqOutput && Output->getQualifier() != EvqInterfaceBlockOut))
      continue;
    SymbolNode *Index = Part->getRight()->getAsSymbolNode();
    if (Index && Index->getSymbol() == "gl_InvocationID")
      continue;
    Context.error(Target->getLine() ? Target->getLine() : Node->getLine(),
                  "Invalid Index on TCS Per-Vertex Output", Output->getSymbol());
    invalidTcsIndex = true;
  }
}

void AST_Patcher::visit(IntermNode *Node) {
  if (TypedNode *Typed = Node->getAsTyped())
    Node->isDear |= Typed->isInSSBO();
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

void AST_Patcher::visitBinary(BinaryNode *Node) {
  const SmallVector<BinaryNode *, 8> Row = getRow(Node);
  visit(Row.back()->getLeft());
  for (BinaryNode *Part : reverse(Row))
    visitBehindLeft(Part);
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

void AST_Patcher::visitBehindLeft(BinaryNode *Node) {
  Operator Op = Node->getOp();
  if (Op == EOpIndexDirectStruct)
    setMemberPrecision(Node);
  bool Forced = isForced(Op), IsOpen = false;
  unsigned P = Forced ? unsigned(EvpqHigh) : getOwnOrDefaultPrecision(Node);
  if (isAssignment(Op))
    noteWrite(Node, Node->getLeft());
  if (getKind(Op) == OperatorKind::Assignment) {
    // The value is computed with the precision of what it is for.
    P = std::max(P, getPrecision(Node->getLeft()));
    setMissingPrecision(Node->getLeft(), P);
    // What a truth value is for says nothing about the numbers that were compared.
    if (Node->getBasicType() != BasicType::Bool)
      announcePrecision(Node->getRight(), P);
    visit(Node->getRight());
    setMissingPrecision(Node->getRight(), P);
  } else {
    visit(Node->getRight());
    IsOpen = !Forced && passesOpenParts(Node);
    if (!IsOpen) {
      P = std::max({P, getPrecision(Node->getLeft()), getPrecision(Node->getRight())});
      setMissingPrecision(Node->getLeft(), P);
    }
    if (!IsOpen || isIndex(Op))
      setMissingPrecision(Node->getRight(), P);
    if (Forced) {
      Node->setLeft(raiseToHighp(Node->getLeft()));
      Node->setRight(raiseToHighp(Node->getRight()));
    }
    takeMarks(*Node, *Node->getLeft());
    takeMarks(*Node, *Node->getRight());
    Node->isDear |= hasUnknownIndex(*Node);
    if (mayLeaveArray(*Node))
      noteEffect(Node, false);
  }
  if (!IsOpen)
    setMissingPrecision(Node, P);
}

/// All 32 bits of the result count, however precise the operand is.
static bool givesWholeWord(Operator Op) {
  return getKind(Op) == OperatorKind::ToBits || getKind(Op) == OperatorKind::WideArithmetic ||
         Op == EOpImageSize || Op == EOpTexture; // the size of one
}

void AST_Patcher::visitUnary(UnaryNode *Node) {
  Operator Op = Node->getOp();
  bool Forced = isForced(Op);
  visit(Node->getOperand());
  // What an int is for says nothing about the float that it is made of.
  const bool ChangesKind =
      isInteger(Node->getBasicType()) != isInteger(Node->getOperand()->getBasicType());
  const bool NeedsHigh = givesWholeWord(Op) || takesWholeWord(Op) ||
                         (ChangesKind && getOwnOrDefaultPrecision(Node->getOperand()) == EvpqHigh);
  if (NeedsHigh && isOpen(Node->getOperand()))
    setMissingPrecision(Node->getOperand(), EvpqHigh);
  unsigned P = Node->getNodePrecision();
  // The number of a truth value is the same with each precision.
  const bool IsTruth =
      isNumber(Node->getBasicType()) && Node->getOperand()->getBasicType() == BasicType::Bool;
  if (!P && !Forced && (IsTruth || passesOpenParts(Node)))
    return takeMarks(*Node, *Node->getOperand());
  if (!P && (Op == EOpConvFloatToInt || Op == EOpConvFloatToUint))
    P = Node->getType().declaredPrecision;
  if (!P)
    P = getOwnOrDefaultPrecision(Node);
  if (Forced)
    P = EvpqHigh;
  if (Op != EOpConvBoolToFloat) {
    P = std::max(P, getPrecision(Node->getOperand()));
    setMissingPrecision(Node->getOperand(), P);
    if (Forced)
      Node->setOperand(raiseToHighp(Node->getOperand()));
  }
  setMissingPrecision(Node, givesWholeWord(Op) ? unsigned(EvpqHigh) : P);
  if (getKind(Op) == OperatorKind::Step)
    noteWrite(Node, Node->getOperand());
  else if (Op == EOpAtomicCounterIncrement || Op == EOpAtomicCounterDecrement)
    noteEffect(Node, false);
  takeMarks(*Node, *Node->getOperand());
  Node->isDear |= Op == EOpAtomicCounter;
}

/// Changes something, or lets others change it.
static bool hasEffect(Operator Op) {
  const OperatorKind Kind = getKind(Op);
  return Kind == OperatorKind::ImageStore || Kind == OperatorKind::ImageAtomic ||
         Kind == OperatorKind::Atomic || Kind == OperatorKind::Event;
}

/// The first argument that a built-in function writes, and how many there are.
static std::pair<unsigned, unsigned> getOutArguments(Operator Op) {
  const BuiltinOperator Known = getBuiltinOperators().lookup(Op);
  return {Known.FirstOut, Known.NumOut};
}

void AST_Patcher::visitAggregate(AggregateNode *Node) {
  Operator Op = Node->getOp();
  bool OuterEffect = CurrentEffect;
  if (Op == EOpFunction)
    beginFunction(Node);
  SaveAndRestore<unsigned> OuterPrecision(DefaultPrecision), OuterIntPrecision(DefaultIntPrecision);
  if (unsigned Int = Node->getDefaultIntPrecision())
    setDefaultPrecisions(Node->getDefaultFloatPrecision(), Int);

  auto &Children = Node->getSequence();
  unsigned P = getOwnOrDefaultPrecision(Node);
  unsigned FirstArgument = P;
  bool HasLow = false, NeedsHigh = false;
  for (size_t I = 0; I != Children.size(); ++I) {
    IntermNode *Child = Children[I];
    if (!Child)
      continue;
    visit(Child);
    takeMarks(*Node, *Child);
    unsigned Own = getPrecision(Child);
    P = std::max(P, Own);
    if (I == 0)
      FirstArgument = P;
    if (!isKnown(Op))
      continue;
    HasLow |= Own == EvpqLow || Own == EvpqMedium;
    NeedsHigh |= Own == EvpqHigh && !isExactHalf(Child);
  }

  if (Op == EOpFunctionCall)
    return visitCall(Node);
  if (Op == EOpFunction) {
    FunctionEffects[Node->getName()] = CurrentEffect;
    CurrentEffect = OuterEffect;
    return;
  }
  if (!isForced(Op) && passesOpenParts(Node))
    return;
  // Constants that lose nothing don't make a computation of floats highp.
  if (isForced(Op))
    P = EvpqHigh;
  else if (isKnown(Op) && P == EvpqHigh && HasLow && !NeedsHigh)
    P = EvpqMedium;
  adaptArguments(Node, P);

  if (hasEffect(Op))
    noteEffect(Node, false);
  auto [FirstOut, NumOut] = getOutArguments(Op);
  for (unsigned I = FirstOut; I != FirstOut + NumOut; ++I)
    noteWrite(Node, Children[I]->getAsTyped());
  const bool IsTexel = Op == EOpTexture && !(Node->textureShape & TextureShape::Size);
  Node->isDear |= IsTexel || getKind(Op) == OperatorKind::ImageLoad;
  setMissingPrecision(Node, IsTexel ? FirstArgument : givesWholeWord(Op) ? unsigned(EvpqHigh) : P);
}

/// Brings all arguments of a built-in function to one precision.
void AST_Patcher::adaptArguments(AggregateNode *Node, unsigned Precision) {
  Operator Op = Node->getOp();
  auto [FirstOut, NumOut] = getOutArguments(Op);
  auto &Children = Node->getSequence();
  for (size_t I = 0; I != Children.size(); ++I) {
    setMissingPrecision(Children[I], Precision);
    TypedNode *Argument = Children[I] ? Children[I]->getAsTyped() : nullptr;
    if (!Argument || !isKnown(Op) || (I >= FirstOut && I < FirstOut + NumOut))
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

void AST_Patcher::visitCall(AggregateNode *Node) {
  Node->isDear = true;
  auto Callee = FunctionEffects.find(Node->getName());
  if (Callee == FunctionEffects.end() || Callee->second)
    noteEffect(Node, false);
  auto &Children = Node->getSequence();
  for (size_t I = 0; I != Children.size() && I != Node->getParameterQualifiers().size(); ++I) {
    // A constant keeps all its bits until the parameter's precision is known.
    setMissingPrecision(Children[I], EvpqHigh);
    uint32_t Q = Node->getParameterQualifiers()[I];
    if (Q == EvqOut || Q == EvqInOut)
      noteWrite(Node, Children[I]->getAsTyped());
  }
}

void AST_Patcher::visitSelection(SelectionNode *Node) {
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

void AST_Patcher::finishSelection(SelectionNode *Node) {
  const bool IsValue = Node->getBasicType() != BasicType::Void && !Node->isSwitch();
  IntermNode *Values[] = {Node->getTrueBlock(), Node->getFalseBlock()};
  unsigned P = std::max(Node->getNodePrecision(), getPrecision(Node->getCondition()));
  takeMarks(*Node, *Node->getCondition());
  for (IntermNode *Value : Values)
    if (Value) {
      P = std::max(P, getPrecision(Value));
      takeMarks(*Node, *Value);
    }
  // Medium floats lose digits, but integers would lose their value.
  const unsigned Least = isInteger(Node->getBasicType()) ? getOwnOrDefaultPrecision(Node)
                                                         : Context.options.variablePrecision;
  // A choice of constants has the precision of what it is for, as they have.
  if (P || !IsValue || Least == EvpqHigh) {
    P = isInteger(Node->getBasicType()) && P ? P : std::max(P, Least);
    for (IntermNode *Value : Values)
      setMissingPrecision(Value, P);
    setMissingPrecision(Node, P);
    Node->setNodePrecision(P); // so far it had that of the first value
  }
  setMissingPrecision(Node->getCondition(), std::max(P, Least));
}

void AST_Patcher::visitLoop(LoopNode *Node) {
  unsigned P = Context.options.variablePrecision;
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

void AST_Patcher::visitBranch(BranchNode *Node) {
  CurrentEffect |= Node->getFlowOp() == EOpKill;
  if (Node->getExpression()) {
    visit(Node->getExpression());
    setMissingPrecision(Node->getExpression(), getOwnOrDefaultPrecision(Node->getExpression()));
  }
}

//===----------------------------------------------------------------------===//
// Stages
//===----------------------------------------------------------------------===//

void AST_Patcher::beginFunction(AggregateNode *Node) {
  CurrentEffect = false;
  if (isMain(Node) && Context.stage == GlslGeometry)
    assignGeometryDefaults(Node);
}

/// `gl_Layer = 0; gl_ViewportIndex = 0;` for shaders that set them for some vertices only.
void AST_Patcher::assignGeometryDefaults(AggregateNode *Main) {
  SmallVector<IntermNode *, 2> Assignments;
  for (StringRef Name : {"gl_Layer", "gl_ViewportIndex"}) {
    SymbolBase *Found = Context.symbolTable.find(Name);
    VariableSymbol *Variable = Found ? Found->getAsVariable() : nullptr;
    if (!Variable)
      continue;
    GlslType Int(BasicType::Int, EvqConst);
    Int.precision = EvpqHigh;
    ConstantUnion *Zero = newConstantCells(1);
    *Zero = ConstantUnion::getInt(0);
    auto *Assignment = new BinaryNode(EOpAssign);
    Assignment->setLeft(new SymbolNode(Variable->uniqueId, Variable->name, Variable->type));
    Assignment->setRight(new ConstantUnionNode(Zero, Int));
    Assignment->setType(GlslType(BasicType::Float, EvqTemporary));
    Assignments.push_back(Assignment);
  }
  auto &Parts = Main->getSequence();
  AggregateNode *Body = Parts.size() > 1 ? Parts.back()->getAsAggregate() : nullptr;
  if (!Body) {
    Body = new AggregateNode(EOpSequence);
    Parts.push_back(Body);
  }
  Body->getSequence().insert(Body->getSequence().begin(), Assignments.begin(), Assignments.end());
}

} // namespace zcc
