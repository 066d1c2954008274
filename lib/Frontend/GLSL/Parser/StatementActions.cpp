//===- StatementActions.cpp - Statements and their scopes -----------------===//

#include "Frontend/GLSL/Parser/GlslActions.h"

using namespace llvm;

namespace zcc {

//===----------------------------------------------------------------------===//
// Scopes
//===----------------------------------------------------------------------===//

void GlslActions::pushPrecisions() {
  // The new level starts as a copy of the one around it, so a block inherits the defaults.
  // Changing the top then leaves the outer level alone. The stacks must not be empty.
  Context.intPrecision.push_back(Context.intPrecision.back());
  Context.floatPrecision.push_back(Context.floatPrecision.back());
}

void GlslActions::popPrecisions() {
  // Defaults of opaque types are in one table without levels, so changes are logged and undone
  // here. Going backwards matters: if a type went from A to B to C in this block, the log holds A,
  // B, and writing back B and then A ends at A. It must run before the pops, because Depth is
  // compared with the size of the stack.
  auto &Replaced = Context.replacedPrecisions;
  for (; !Replaced.empty() && Replaced.back().Depth == Context.intPrecision.size();
       Replaced.pop_back())
    Context.opaquePrecisions[Replaced.back().Type] = Replaced.back().Precision;
  Context.intPrecision.pop_back();
  Context.floatPrecision.pop_back();
}

// Names and precisions get a level together. closeScope has to be called once for each call, or
// both stacks drift from the source.
void GlslActions::openScope() {
  Context.symbolTable.push();
  pushPrecisions();
}

void GlslActions::closeScope() {
  Context.symbolTable.popLevel();
  popPrecisions();
}

/// `case` stands directly in the braces of its switch.
void GlslActions::openBraces() {
  openScope();
  // Hides the `true` of a switch around these braces, so caseLabel rejects a `case` in an inner
  // block. closeBraces takes it off and the switch's own entry counts again.
  Context.caseAllowedStack.push_back(false);
}

void GlslActions::closeBraces() {
  Context.caseAllowedStack.pop_back();
  closeScope();
}

/// Its variables stand beside the parameters.
void GlslActions::openBody() {
  // Opens no level in the symbol table, so a local variable with the name of a parameter meets it
  // in the same level. closeBody accordingly pops none.
  pushPrecisions();
  Context.caseAllowedStack.push_back(false);
}

void GlslActions::closeBody() {
  Context.caseAllowedStack.pop_back();
  popPrecisions();
}

// finishIf undoes all of this. The false entry keeps a `case` out of the branches, even when they
// have no braces.
void GlslActions::enterIf() {
  openScope();
  Context.caseAllowedStack.push_back(false);
  ++Context.flowControlDepth;
}

void GlslActions::enterSwitch() {
  openScope();
  ++Context.switchNestingLevel;
  // The only place that pushes true. caseLabel looks at the top alone, so labels are accepted
  // while nothing has been opened inside the switch.
  Context.caseAllowedStack.push_back(true);
  // One entry for each switch, so a switch within another can have a `default` of its own.
  Context.defaultSeenStack.push_back(false);
  ++Context.flowControlDepth;
}

// Gives names a level but not precisions, unlike openScope. What is passed for OpensScope must
// agree with ClosesScope in leaveLoop: finishWhile and finishFor close a level, finishDo doesn't.
void GlslActions::enterLoop(bool OpensScope) {
  if (OpensScope)
    Context.symbolTable.push();
  ++Context.loopNestingLevel;
  Context.caseAllowedStack.push_back(false);
  ++Context.flowControlDepth;
}

void GlslActions::leaveLoop(bool ClosesScope) {
  if (ClosesScope)
    Context.symbolTable.popLevel();
  --Context.loopNestingLevel;
  Context.caseAllowedStack.pop_back();
  --Context.flowControlDepth;
}

//===----------------------------------------------------------------------===//
// Lists
//===----------------------------------------------------------------------===//

static bool isLabel(IntermNode *Node) {
  // Takes null, which is what an empty statement is.
  BranchNode *Branch = Node ? Node->getAsBranchNode() : nullptr;
  return Branch && (Branch->getFlowOp() == EOpCase || Branch->getFlowOp() == EOpDefault);
}

/// `precision` is for what follows it in the same braces. The higher one serves them all.
AggregateNode *GlslActions::keepPrecision(AggregateNode *Statements) {
  // Takes null, since a list can still be without a node. It runs after each statement, so a
  // `precision` in the middle of the braces reaches the list with the next statement.
  if (Statements)
    Statements->raiseDefaultPrecision(Context.getDefaultFloatPrecision());
  return Statements;
}

IntermNode *GlslActions::beginStatements(const ParserValue &First) {
  return keepPrecision(Builder.wrapInAggregate(First.intermNode, 0));
}

IntermNode *GlslActions::appendStatement(const ParserValue &List, const ParserValue &Statement) {
  IntermNode *Node = Statement.intermNode;
  // Null as long as the list has no node, and then there is no label to look at. An aggregate that
  // is here must hold at least one statement, because its last one is read below.
  AggregateNode *Statements = List.intermNode ? List.intermNode->getAsAggregate() : nullptr;
  // An empty statement counts behind a label: `default: ;` ends a switch.
  if (!Node && Statements && isLabel(Statements->getSequence().back()))
    Node = new AggregateNode(EOpSequence, Statements->getSequence().back()->getLine());
  return keepPrecision(Builder.appendToAggregate(List.intermNode, Node, 0));
}

// Marks a finished list as a sequence. A missing node, or one that isn't an aggregate, is left as
// it is.
void GlslActions::finishSequence(ParserValue &List) {
  if (AggregateNode *Node = List.intermNode ? List.intermNode->getAsAggregate() : nullptr)
    Node->setOperator(EOpSequence);
}

// Puts even a single statement into an aggregate, so that the mark of finishSequence has a node to
// go on.
void GlslActions::wrapBody(ParserValue &Body) {
  Body.intermNode = Builder.wrapInAggregate(Body.intermNode, 0);
  finishSequence(Body);
}

//===----------------------------------------------------------------------===//
// Selections and loops
//===----------------------------------------------------------------------===//

IntermNode *GlslActions::finishIf(uint32_t Line, const ParserValue &Condition,
                                  const ParserValue &Branches) {
  IntermNode *Node = nullptr;
  // A condition without a typed node makes no `if`, but the levels opened by enterIf are still
  // closed below. Returning early here would leave the rest of the function one level too deep.
  if (Condition.getTyped()) {
    Context.requireBoolScalar(Line, Condition.getTyped());
    Node = Builder.makeIfNode(Condition.getTyped(), Branches.intermNode, Branches.secondNode, Line);
  }
  closeScope();
  Context.caseAllowedStack.pop_back();
  --Context.flowControlDepth;
  return Node;
}

IntermNode *GlslActions::finishSwitch(uint32_t Line, const ParserValue &SelectorValue,
                                      const ParserValue &Body) {
  // Undoes enterSwitch before any of the returns below, so that a broken selector or an empty body
  // leaves the counters balanced.
  closeScope();
  --Context.switchNestingLevel;
  Context.caseAllowedStack.pop_back();
  Context.defaultSeenStack.pop_back();
  --Context.flowControlDepth;

  TypedNode *Selector = SelectorValue.getTyped();
  if (!Selector)
    return nullptr;
  Context.requireIntegerScalar(Selector, "");
  // Without a body the selector still does what it does.
  if (!Body.intermNode)
    return Selector;
  // Body is const, so a copy is finished. Both point to the same node, which is why
  // Body.intermNode can be used below with its operator set.
  ParserValue Statements = Body;
  finishSequence(Statements);
  return Builder.makeSwitchNode(Selector, Body.intermNode, Line);
}

// Doesn't check the condition's type, as finishDo does: checkCondition and declareCondition do
// that for conditions that come before the body.
IntermNode *GlslActions::finishWhile(uint32_t Line, const ParserValue &Condition,
                                     const ParserValue &Body) {
  leaveLoop(/*ClosesScope=*/true);
  return Builder.makeLoopNode(Body.intermNode, Condition.getTyped(), nullptr, /*TestFirst=*/true,
                              Line);
}

IntermNode *GlslActions::finishDo(const ParserValue &Body, const ParserValue &Condition,
                                  uint32_t Line, uint32_t EndLine) {
  // The condition stands behind the body, so it is checked here and reported at EndLine, while the
  // loop itself gets the line where it began.
  if (Condition.getTyped())
    Context.requireBoolScalar(EndLine, Condition.getTyped());
  leaveLoop(/*ClosesScope=*/false);
  return Builder.makeLoopNode(Body.intermNode, Condition.getTyped(), nullptr, /*TestFirst=*/false,
                              Line);
}

/// The loop stands in a sequence, behind what comes before its first round.
IntermNode *GlslActions::finishFor(uint32_t Line, uint32_t InitLine, const ParserValue &Init,
                                   const ParserValue &Rest, const ParserValue &Body) {
  leaveLoop(/*ClosesScope=*/true);
  // Rest carries the condition in its first node and the step in its second. Either can be
  // missing, as in `for (;;)`, and goes to the loop as null.
  TypedNode *Step = Rest.secondNode ? Rest.secondNode->getAsTyped() : nullptr;
  IntermNode *Loop =
      Builder.makeLoopNode(Body.intermNode, Rest.getTyped(), Step, /*TestFirst=*/true, Line);
  // `for (int i = 0; i < 3; ++i) f();` becomes a sequence of two: the declaration of i, then a
  // loop with `i < 3`, `++i` and the call. The loop is appended behind the start, so the start
  // runs once.
  ParserValue Sequence;
  Sequence.intermNode =
      Builder.appendToAggregate(Builder.wrapInAggregate(Init.intermNode, InitLine), Loop, Line);
  finishSequence(Sequence);
  return Sequence.intermNode;
}

void GlslActions::checkCondition(const ParserValue &Condition) {
  // A missing condition passes without an error, which `for (;;)` needs.
  if (TypedNode *Node = Condition.getTyped())
    Context.requireBoolScalar(Node->getLine(), Node);
}

/// `while (bool b = f())`
TypedNode *GlslActions::declareCondition(const ParserValue &Type, const ParserValue &Name,
                                         const ParserValue &Initializer) {
  Context.checkDeclarationQualifier(Name.line, *Type.type);
  // True means that the type was wrong and has been reported. The name is declared all the same,
  // so that the body can use it without a second error.
  if (Context.requireBoolType(Name.line, *Type.type)) {
    Context.declareSubstitute(Name.string);
    return nullptr;
  }
  IntermNode *Code = nullptr;
  // The order matters: without a typed initializer there is nothing to execute. executeInitializer
  // also returns true for failure, and Code is then not to be used.
  if (!Initializer.getTyped() ||
      Context.executeInitializer(Name.line, Name.string, *Type.type, Initializer.getTyped(), Code))
    return nullptr;
  // When the initializer made code, that code is the condition, so the variable is set in the same
  // expression that is tested. Otherwise the initializer stands for itself.
  return Code ? Code->getAsTyped() : Initializer.getTyped();
}

//===----------------------------------------------------------------------===//
// Labels and jumps
//===----------------------------------------------------------------------===//

void GlslActions::checkSwitchBody(const ParserValue &Body) {
  // A switch with empty braces has no node and nothing to validate.
  if (Body.intermNode)
    Context.validateSwitchBody(Body.intermNode->getAsAggregate());
}

IntermNode *GlslActions::caseLabel(const ParserValue &Value, uint32_t Line) {
  // The stack is tested for being empty first, because back() needs an entry. The error doesn't
  // stop the label from being made, so the tree keeps its shape.
  if (Context.caseAllowedStack.empty() || !Context.caseAllowedStack.back())
    Context.error(Line,
                  "No case label can be nested inside other control flow nested within their "
                  "corresponding switch",
                  "");
  TypedNode *Node = Value.getTyped();
  if (!Node)
    return nullptr;
  // Gives at most one message about the value. requireConstant returns true when it has already
  // complained, and a substitute stands for an expression that was reported before, so both are
  // passed over.
  if (Node->getBasicType() != BasicType::Int && Node->getBasicType() != BasicType::UInt)
    Context.error(Line, "Case label has to be a constant integer expression", "");
  else if (!Context.requireConstant(Node) && !Node->isSubstitute && !Node->getAsConstantUnion())
    // Specialization constants get their values too late.
    Context.error(Line, "Case label has to be a constant integer expression", "");
  return Builder.makeBranchNode(EOpCase, Node, Line);
}

IntermNode *GlslActions::defaultLabel(uint32_t Line) {
  // Getting past this test means that the top entry came from enterSwitch, which pushes to both
  // stacks, so defaultSeenStack has an entry for back() below.
  if (Context.caseAllowedStack.empty() || !Context.caseAllowedStack.back())
    Context.error(Line,
                  "No default label can be nested inside other control flow nested within their "
                  "corresponding switch",
                  "");
  else if (Context.defaultSeenStack.back())
    Context.error(Line, "Only one Default label is allowed", "");
  else
    Context.defaultSeenStack.back() = true;
  return Builder.makeBranchNode(EOpDefault, Line);
}

// The counters tell what is around the jump at any distance: `continue` in a switch within a loop
// passes, since the loop still counts, while in a switch alone it is reported. Es3 changes only
// the wording. The branch is made after an error too.
IntermNode *GlslActions::jump(Operator Op, uint32_t Line) {
  if (Op == EOpContinue && Context.loopNestingLevel == 0)
    Context.error(Line,
                  Es3 ? "continue statement only allowed in loop statements"
                      : "continue statement only allowed in loops",
                  "");
  if (Op == EOpBreak && Context.loopNestingLevel == 0 && Context.switchNestingLevel == 0)
    Context.error(Line,
                  Es3 ? "break statement only allowed in loop and switch statements"
                      : "break statement only allowed in loops",
                  "");
  if (Op == EOpKill && Context.stage != GlslFragment)
    Context.error(Line, " supported in fragment shaders only ", "discard");
  return Builder.makeBranchNode(Op, Line);
}

IntermNode *GlslActions::returnNothing(uint32_t Line) {
  if (Context.currentReturnType->basicType != BasicType::Void)
    Context.error(Line, "non-void function must return a value", "return");
  // Only a `return` in main is noted here. functionReturned is left to returnValue, because it is
  // about functions that owe a value.
  if (Context.isCurrentFunctionMain())
    Context.returnSeenInMain = true;
  return Builder.makeBranchNode(EOpReturn, Line);
}

IntermNode *GlslActions::returnValue(const ParserValue &Value, uint32_t Line) {
  // Set before the node is looked at, so a `return` whose expression failed still counts as one.
  Context.functionReturned = true;
  if (Context.isCurrentFunctionMain())
    Context.returnSeenInMain = true;
  TypedNode *Node = Value.getTyped();
  if (!Node)
    return nullptr;
  const GlslType &ReturnType = *Context.currentReturnType;
  // A value without a precision of its own takes the one of the function's result. This has to
  // come before the branch is built around the node.
  if (!Node->getNodePrecision())
    Node->setNodePrecision(ReturnType.precision);
  // A value in a void function is reported even when it is a substitute. The comparison of types
  // leaves substitutes out, since their type says nothing about what was written.
  if (ReturnType.basicType == BasicType::Void)
    Context.error(Line, "void function cannot return a value", "return");
  else if (!Node->isSubstitute && ReturnType != Node->getType())
    Context.error(Line, "function return is not matching type:", "return");
  return Builder.makeBranchNode(EOpReturn, Node, Line);
}

} // namespace zcc
