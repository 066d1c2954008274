//===- ExpressionActions.cpp - Expressions and calls ----------------------===//
//
// An operand has no node when its own mistake left none. Nothing more is said about
// such an expression: one mistake brings one message.
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Parser/GlslActions.h"
#include "Frontend/GLSL/Parser/Preprocessor/CppStruct.h"
#include "Symbols/NameTables.h"

using namespace llvm;

namespace zcc {

/// Stages of the two kinds of GLSL ES 1.00 shaders that convert pixels.
static constexpr uint32_t PackStage = 6, UnpackStage = 7;

// A token of 0 ends the text. If the error count rose while this very token was read, the end
// comes from a mistake that has its message, and TextEnd leaves the parser before it can add a
// syntax error about the cut-off text. Errors from earlier tokens don't count here: after them a
// normal end is still returned as 0.
int GlslActions::readToken(ParserValue &Value) {
  uint32_t OldErrors = Context.errorCount;
  int Token = Scanner.lex(Value);
  if (Token == 0 && Context.errorCount != OldErrors)
    throw TextEnd();
  return Token;
}

void GlslActions::reportSyntaxError(const char *Message) {
  // The grammar can't match a text without tokens, so its complaint is dropped here.
  if (Context.reachedEndOfInput && !Preprocessor.tokensDelivered)
    return;
  Context.error(Preprocessor.location, "Syntax error: ",
                Context.reachedEndOfInput ? "premature EOF" : Scanner.getTokenText(), Message);
}

/// The parser may have read the name before a scope closed that the scanner still saw.
TypedNode *GlslActions::reference(const ParserValue &Name) {
  return Context.handleVariableReference(Context.symbolTable.find(Name.string), Name.string,
                                         Name.line);
}

TypedNode *GlslActions::literal(ConstantUnion Cell, const ParserValue &Token) {
  return Builder.makeScalarConstant(Cell, Token.line);
}

TypedNode *GlslActions::index(const ParserValue &Base, const ParserValue &Index, uint32_t Line) {
  // Without an index the base stands in for its element; without a base the result is null, and
  // the expressions around it stay silent.
  if (!Base.getTyped() || !Index.getTyped())
    return Base.getTyped();
  return Context.addIndexExpression(Base.getTyped(), Index.getTyped(), Line);
}

TypedNode *GlslActions::field(const ParserValue &Base, const ParserValue &Field) {
  return Base.getTyped() ? Context.addFieldSelection(Base.getTyped(), Field.string, Field.line)
                         : nullptr;
}

void GlslActions::checkIndex(const ParserValue &Index) {
  Context.requireIntegerScalar(Index.getTyped(), "[]");
}

void GlslActions::checkConstant(const ParserValue &Expression) {
  if (Expression.getTyped())
    Context.requireConstant(Expression.getTyped());
}

/// A wrong expression goes on as the operand that it has. Nobody complains about it again.
static TypedNode *markWrong(TypedNode *Node) {
  if (Node)
    Node->isSubstitute = true;
  return Node;
}
// False for a missing node as well as for a marked one. Callers use it to stop before they give a
// second message about the same mistake.
static bool isSound(const TypedNode *Node) { return Node && !Node->isSubstitute; }

TypedNode *GlslActions::step(Operator Op, const ParserValue &Value, uint32_t Line) {
  TypedNode *Operand = Value.getTyped();
  if (!isSound(Operand))
    return Operand;
  // The forms before and behind the operand share their text, so a message doesn't tell them
  // apart.
  const char *Text = Op == EOpPreIncrement || Op == EOpPostIncrement ? "++" : "--";
  Context.validateAssignable(Line, Text, Operand);
  if (TypedNode *Node = Builder.AddUnaryMath(Op, Operand, Line))
    return Node;
  Context.reportUnaryOperandError(Line, Text, getNodeTypeString(Operand));
  return markWrong(Operand);
}

TypedNode *GlslActions::unary(const ParserValue &Op, const ParserValue &Value) {
  TypedNode *Operand = Value.getTyped();
  if (!isSound(Operand))
    return Operand;
  if (TypedNode *Node = Builder.AddUnaryMath(Op.op, Operand, Op.line))
    return Node;
  // EOpNull is the unary plus here. Whatever isn't one of the three tested operators is shown as
  // `~`.
  const char *Text = Op.op == EOpNull         ? "+"
                     : Op.op == EOpNegative   ? "-"
                     : Op.op == EOpLogicalNot ? "!"
                                              : "~";
  Context.reportUnaryOperandError(Op.line, Text, getNodeTypeString(Operand));
  return markWrong(Operand);
}

// Asked only when an operation has failed, to choose a substitute of the right type. In `(a < b)
// && c` with operands that can't be compared, `<` gives a marked `false`; `&&` sees the mark,
// reports nothing and gives a marked `false` in turn.
static bool givesBool(Operator Op) {
  switch (Op) {
  case EOpEqual:
  case EOpNotEqual:
  case EOpLessThan:
  case EOpGreaterThan:
  case EOpLessThanEqual:
  case EOpGreaterThanEqual:
  case EOpLogicalAnd:
  case EOpLogicalOr:
  case EOpLogicalXor:
    return true;
  default:
    return false;
  }
}

TypedNode *GlslActions::binary(Operator Op, StringRef Text, const ParserValue &LeftValue,
                               const ParserValue &RightValue, uint32_t Line) {
  // Comes before the look at the operands, so an operator that the stage lacks is reported even
  // when an operand is already wrong.
  checkOperator(Op, Text, Line);
  TypedNode *Left = LeftValue.getTyped(), *Right = RightValue.getTyped();
  if (isSound(Left) && isSound(Right)) {
    // Only the right operand may be exchanged; the left one stays as it was written.
    if (Op == EOpLeftShift || Op == EOpRightShift)
      Right = Context.matchShiftOperandSign(Left, Right, Line);
    if (TypedNode *Node = Builder.makeBinaryOperation(Op, Left, Right, Line, Context))
      return Node;
    Context.reportBinaryOperandError(Line, Text, getNodeTypeString(Left), getNodeTypeString(Right));
  }
  // A condition that fails is still a condition.
  return markWrong(givesBool(Op) ? Builder.makeScalarConstant(ConstantUnion::getBool(false), Line)
                                 : Left);
}

Operator GlslActions::checkOperator(Operator Op, StringRef Text, uint32_t Line) {
  // The limits below belong to GLSL ES 1.00 alone.
  if (Es3)
    return Op;
  bool IsPack = Context.stage == PackStage || Context.stage == UnpackStage;
  switch (Op) {
  case EOpBitwiseNot:
  case EOpMod:
  case EOpLeftShift:
  case EOpRightShift:
  case EOpBitwiseAnd:
  case EOpExclusiveOr:
  case EOpInclusiveOr:
  case EOpModAssign:
  case EOpLeftShiftAssign:
  case EOpRightShiftAssign:
  case EOpAndAssign:
  case EOpExclusiveOrAssign:
  case EOpInclusiveOrAssign:
    // An error doesn't stop the action: Op is returned unchanged, and the parser goes on with it.
    if (!IsPack)
      Context.error(Line, " supported in pack/unpack shaders only ", Text);
    break;
  case EOpMul:
  case EOpDiv:
  case EOpMulAssign:
  case EOpDivAssign:
    checkDrawingStage(Line, Text);
    break;
  default:
    break;
  }
  return Op;
}

void GlslActions::checkDrawingStage(uint32_t Line, StringRef Word) {
  // Relies on the order of the stage numbers: whatever lies above GlslFragment is refused.
  if (Context.stage > GlslFragment)
    Context.error(Line, " supported in vertex/fragment shaders only ", Word);
}

TypedNode *GlslActions::conditional(const ParserValue &Condition, const ParserValue &True,
                                    const ParserValue &False, uint32_t Line) {
  TypedNode *Left = True.getTyped(), *Right = False.getTyped();
  // Any wrong part makes the whole expression wrong. The last operand stands in for it, even if
  // only the condition is at fault; if that operand has no node, the result has none either.
  if (!isSound(Condition.getTyped()) || !isSound(Left) || !isSound(Right))
    return markWrong(Right);
  Context.requireBoolScalar(Line, Condition.getTyped());
  if (TypedNode *Node = Builder.makeConditionalNode(Condition.getTyped(), Left, Right, Line))
    return Node;
  Context.reportBinaryOperandError(Line, ":", getNodeTypeString(Left), getNodeTypeString(Right));
  return markWrong(Right);
}

TypedNode *GlslActions::assign(const ParserValue &TargetValue, const ParserValue &Op,
                               const ParserValue &Value) {
  TypedNode *Target = TargetValue.getTyped(), *Source = Value.getTyped();
  if (!isSound(Target) || !isSound(Source))
    return markWrong(Target);
  // A true result means that the target was refused. GLSL ES 3.x hands over the source as well,
  // GLSL ES 1.00 only the target.
  if (Es3 ? Context.validateAssignable(Op.line, "assign", Target, Source)
          : Context.validateAssignable(Op.line, "assign", Target))
    return markWrong(Target);
  if (TypedNode *Node = Builder.makeAssignment(Op.op, Target, Source, Op.line))
    return Node;
  Context.reportConversionError(Op.line, "assign", getNodeTypeString(Target),
                                getNodeTypeString(Source));
  return markWrong(Target);
}

/// Two constants behind each other are a constant in GLSL ES 1.00 only.
TypedNode *GlslActions::comma(const ParserValue &LeftValue, const ParserValue &RightValue,
                              uint32_t Line) {
  TypedNode *Left = LeftValue.getTyped(), *Right = RightValue.getTyped();
  // The value of a comma expression is its right operand, so that one also stands in for it after
  // an error.
  if (!isSound(Left) || !isSound(Right))
    return markWrong(Right);
  if (TypedNode *Node = Builder.makeCommaNode(Left, Right, Line, /*KeepConstant=*/!Es3))
    return Node;
  Context.reportBinaryOperandError(Line, ",", getNodeTypeString(Left), getNodeTypeString(Right));
  return markWrong(Right);
}

//===----------------------------------------------------------------------===//
// Calls
//===----------------------------------------------------------------------===//

ParserValue GlslActions::makeCallee(StringRef Name, const GlslType &ReturnType, Operator Op,
                                    uint32_t Line) {
  ParserValue Callee;
  Callee.line = Line;
  // Builds the new symbol over that of a finished call when one is waiting. Nothing may therefore
  // keep a pointer to a callee once call() has put it into FreeCallees.
  Callee.function = FreeCallees.empty() ? new FunctionSymbol(Name, ReturnType, Op)
                                        : new (FreeCallees.pop_back_val())
                                              FunctionSymbol(Name, ReturnType, Op);
  return Callee;
}

ParserValue GlslActions::namedCallee(const ParserValue &Name) {
  Context.rejectReservedName(Name.line, Name.string);
  // Void and EOpNull only fill the record. addArgument adds the parameters, and call() gives the
  // symbol to the context to be resolved.
  return makeCallee(Name.string, GlslType(BasicType::Void, EvqTemporary), EOpNull, Name.line);
}

/// EOpNull when no value of the type can be constructed.
Operator GlslActions::getConstructor(const ParsedType &Type) const {
  if (Type.structType)
    return EOpConstructStruct;
  // Needs the operators for two, three and four components to follow each other: size 4 gives Vec2
  // + 2.
  auto Get = [](Operator Scalar, Operator Vec2, uint32_t Size) {
    return Size == 1 ? Scalar : static_cast<Operator>(Vec2 + Size - 2);
  };
  switch (Type.basicType) {
  case BasicType::Float:
    // Needs nine operators in a row, with the rows counting fastest. Size 3 with 4 rows gives 3 *
    // 1 + 2, the fifth behind EOpConstructMat2x2.
    if (Type.isMatrix)
      return static_cast<Operator>(EOpConstructMat2x2 + 3 * (Type.size - 2) + Type.matrixRows - 2);
    return Get(EOpConstructFloat, EOpConstructVec2, Type.size);
  case BasicType::Int:
    return Get(EOpConstructInt, EOpConstructIVec2, Type.size);
  case BasicType::UInt:
    return Get(EOpConstructUInt, EOpConstructUVec2, Type.size);
  case BasicType::Bool:
    return Get(EOpConstructBool, EOpConstructBVec2, Type.size);
  default:
    // Samplers can be constructed only in Vulkan GLSL; other types that get here have no
    // constructor.
    return Es3 && Context.isVulkan() && BasicType::isSampler(Type.basicType) ? EOpConstructSampler
                                                                             : EOpNull;
  }
}

ParserValue GlslActions::constructor(const ParserValue &Value) {
  // Works on a copy, so the changes below don't reach the record that the parser holds.
  ParsedType Type = *Value.type;
  Operator Op = getConstructor(Type);
  if (Op == EOpNull) {
    Context.error(Type.line, "cannot construct this type", getBasicTypeName(Type.basicType));
    // After the message the call goes on as a float constructor, which still gives the parser a
    // callee.
    Type.basicType = BasicType::Float;
    Op = EOpConstructFloat;
  }
  if (!Es3 && Type.size > 1 && !Type.isMatrix && Type.basicType != BasicType::Float) {
    static const char *const Words[][3] = {{"ivec2", "ivec3", "ivec4"},
                                           {"bvec2", "bvec3", "bvec4"}};
    // The row is 1 for bool and the column is the size less 2: bvec4 is Words[1][2]. The test for
    // a size above 1 keeps the column from going below 0.
    checkDrawingStage(Type.line, Words[Type.basicType == BasicType::Bool][Type.size - 2]);
  }
  // Otherwise the precision of the type word would become that of the callee's return type.
  if (Op != EOpConstructStruct)
    Type.precision = EvpqUndefined;
  return makeCallee("", GlslType(Type), Op, Type.line);
}

void GlslActions::addArgument(ParserValue &Call, const ParserValue &Argument, uint32_t Line) {
  // A call with an argument that has no node can't be resolved. It has no callee from here on.
  TypedNode *Node = Argument.getTyped();
  if (!Node)
    Call.function = nullptr;
  if (!Call.function)
    return;
  if (Node->getType().isUnsizedArray())
    Context.error(Node->getLine(), "arrays used as function arguments must be declared with a size",
                  "Error");
  // The parameter points to the type inside the node, so the node must live at least as long as
  // the callee is in use.
  Call.function->addParameter({"", &Node->getType()});
  // A single argument is stored as the bare node; an aggregate is made only when a second one
  // follows. For `f(a, b)` this holds `a` first, then the list of both.
  Call.intermNode = Call.intermNode ? Builder.appendToAggregate(Call.intermNode, Node, Line) : Node;
}

ParserValue GlslActions::method(const ParserValue &Object, const ParserValue &Call) {
  ParserValue Result = Call;
  if (!Call.function || !Object.getTyped()) {
    Result.function = nullptr;
  } else if (Object.getTyped()->isArray() && Call.function->name == "length") {
    // The array takes the place of the arguments, so call() passes it on as the operand of
    // EOpArrayLength.
    Result.intermNode = Object.intermNode;
    Result.function->op = EOpArrayLength;
  } else {
    Context.error(Call.line, "methods are not supported", "");
    // Without a callee, call() gives no node, and the expression around it adds no message.
    Result.function = nullptr;
  }
  return Result;
}

TypedNode *GlslActions::call(const ParserValue &Call) {
  if (!Call.function)
    return nullptr;
  TypedNode *Node = Context.handleFunctionCall(Call.function, Call.intermNode, Call.line);
  // Only now is the memory free for another call, since the context has just read the callee.
  // Calls among the arguments have finished before and may already have handed theirs on.
  FreeCallees.push_back(Call.function);
  return Node;
}

} // namespace zcc
