//===- Selections.cpp - `if`, `?:` and `switch` ---------------------------===//

#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/Types.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"

using namespace llvm;

namespace zcc {

// Lowers selections to basic blocks and tells the three kinds apart: a switch, a selection with a
// value, and a plain `if`. Only the one with a value returns an operand; the others return null.
// Rows of `else if` and of nested `?:` are handled in loops instead of by recursion: the blocks
// are opened from front to back and closed from back to front. That order keeps the stacks of
// debug lines and insert positions paired, so each push needs its pop in the reverse pass. A
// switch puts its exit on the stack of loop targets, where visitSwitchBody finds it as the target
// of `break`.
Operand *Codegen::visitSelection(SelectionNode *Node) {
  if (Node->isSwitch()) {
    visitSwitch(Node);
    return nullptr;
  }
  Builder.ensureOpenBlock();
  if (Node->getBasicType() != BasicType::Void)
    return visitConditional(Node);
  visitIf(Node);
  return nullptr;
}

/// An `else if` stands in the other's false block, and their exits follow each other at the end.
void Codegen::visitIf(SelectionNode *Node) {
  SmallVector<BasicBlock *, 8> Exits;
  const SmallVector<SelectionNode *, 8> Row = getRow(Node);
  for (SelectionNode *If : Row) {
    Builder.pushDebugLineInfo(If->getLineNumber());
    Value *Condition = evaluateCondition(If->getCondition());
    // Asked for after the condition, since evaluating one that contains `?:` ends in another block
    // than it began in.
    BasicBlock *From = Builder.ensureOpenBlock();
    BasicBlock *True = Builder.createBasicBlock();
    // Null when nothing follows the `if`, in which case the condition jumps straight to Exit.
    BasicBlock *False = If->getFalseBlock() ? Builder.createBasicBlock() : nullptr;
    BasicBlock *Exit = Exits.emplace_back(Builder.createBasicBlock());
    Builder.createCondBranch(From, True, False ? False : Exit, Condition);
    Builder.pushInsertBeforeBlock(Exit);
    Builder.setInsertBlock(True);
    if (If->getTrueBlock())
      traverseNode(If->getTrueBlock());
    Builder.createBranch(Exit);
    // The next condition of the row, or the final else, is emitted into this block.
    if (False)
      Builder.setInsertBlock(False);
  }
  IntermNode *Else = Row.back()->getFalseBlock();
  if (Else)
    traverseNode(Else);
  // For `if (a) .. else if (b) ..` the exits are E0 and E1. E1 is opened first and then branches
  // to E0, where the code goes on.
  for (BasicBlock *Exit : reverse(Exits)) {
    // Without a final else, the last true block has already branched to the last exit, so no open
    // block is left to close.
    if (Else || Exit != Exits.back())
      Builder.createBranch(Exit);
    Builder.popInsertBeforeBlock();
    Builder.setInsertBlock(Exit);
    Builder.popDebugLineInfo();
  }
}

/// A value that is there already, so that evaluating it costs nothing and does nothing.
static bool isReady(IntermNode *Node) {
  // Matrices, arrays and structures are left out even when they are plain symbols, so they go
  // through blocks. Typed is used just after the node has proved to be a symbol or a constant.
  TypedNode *Typed = Node->getAsTyped();
  return (Node->getAsSymbolNode() || Node->getAsConstantUnion()) && !Typed->isMatrix() &&
         !Typed->isArray() && !Typed->isStruct();
}

/// A `?:` that has its first value.
struct Codegen::Choice {
  SelectionNode *Node;
  // TrueEnd is the block in which the first branch ended, which may differ from the one it began
  // in. The phi nodes need the ending one as predecessor.
  BasicBlock *TrueEnd, *Exit;
  Operand *Value;
  Operand *Variable; ///< of an aggregate, into which both branches copy theirs
};

/// `c ? a : b`. Only the chosen branch is evaluated, and the result goes through variables.
Operand *Codegen::visitConditional(SelectionNode *Node) {
  // Holds the choices whose second value is still missing, outermost first.
  SmallVector<Choice, 4> Open;
  Operand *Result = nullptr;
  // Follows a row such as `a ? x : b ? y : z` along its false branches, and stops early once a
  // select has given the last value.
  for (IntermNode *Next = Node; Next && !Result; Next = Next->getNextInRow()) {
    Node = Next->getAsSelectionNode();
    Builder.pushDebugLineInfo(Node->getLineNumber());
    Value *Condition = evaluateCondition(Node->getCondition());
    // With both values at hand a select does the work without new blocks. Since the false side is
    // then a symbol or a constant, this is also the end of the row.
    if (isReady(Node->getTrueBlock()) && isReady(Node->getFalseBlock())) {
      Operand *True = evaluate(Node->getTrueBlock());
      Result = generateSelect(Builder, Condition, True, evaluate(Node->getFalseBlock()));
      Builder.popDebugLineInfo();
    } else {
      Open.push_back(beginChoice(Node, Condition));
    }
  }
  // Node is now the last selection of the row, and its false block is the one left open by
  // beginChoice.
  if (!Result)
    Result = evaluate(Node->getFalseBlock());
  // The result of an inner choice is the false value of the one around it: in `a ? x : b ? y : z`,
  // z closes b, and that result closes a.
  for (const Choice &C : reverse(Open)) {
    Result = finishChoice(C, Result);
    Builder.popDebugLineInfo();
  }
  return Result;
}

/// Evaluates the first branch, and leaves the block of the other one open.
Codegen::Choice Codegen::beginChoice(SelectionNode *Node, Value *Condition) {
  BasicBlock *From = Builder.ensureOpenBlock();
  BasicBlock *True = Builder.createBasicBlock(), *False = Builder.createBasicBlock();
  Choice C = {Node, nullptr, Builder.createBasicBlock(), nullptr, nullptr};
  Builder.createCondBranch(From, True, False, Condition);
  Builder.pushInsertBeforeBlock(C.Exit);
  const GlslType &Type = Node->getType();
  if (Type.isArray() || Type.structure) {
    // Arrays and structures meet in memory, not in phi nodes. The slot is made in the entry block,
    // so a choice inside a loop does not allocate one in each pass.
    AllocaInst *Slot = Builder.createEntryAlloca(getLLVMTypeForGlslType(Builder, Type));
    C.Variable = Builder.createOperand(LLVMOperand::atAddress(Slot), getTypeFlags(Type));
  }
  Builder.setInsertBlock(True);
  C.Value = evaluate(Node->getTrueBlock());
  if (C.Variable)
    copyInto(C.Variable, Type, Node->getTrueBlock()->getAsTyped(), C.Value);
  // Read after the branch has been evaluated and copied, because a nested choice in it moves the
  // current block.
  C.TrueEnd = Builder.getCurrentBlock();
  Builder.createBranch(C.Exit);
  Builder.setInsertBlock(False);
  return C;
}

// Runs with the false branch still open: it stores or joins Other, closes that branch and goes on
// in Exit.
Operand *Codegen::finishChoice(const Choice &C, Operand *Other) {
  if (C.Variable)
    copyInto(C.Variable, C.Node->getType(), C.Node->getFalseBlock()->getAsTyped(), Other);
  BasicBlock *FalseEnd = Builder.getCurrentBlock();
  Builder.createBranch(C.Exit);
  Builder.popInsertBeforeBlock();
  Builder.setInsertBlock(C.Exit);
  if (C.Variable)
    return C.Variable;

  LLVMOperand AValue, BValue;
  // The helper is given both end blocks, since the value that a phi takes from a branch must be
  // available at that branch's end.
  int Width = getBinaryOperandValues(Builder, C.Value, Other, AValue, BValue, C.TrueEnd, FalseEnd);
  assert(AValue.mSize == BValue.mSize && "the branches of ?: have different sizes");
  LLVMOperand Record;
  // One phi node for each component, so a vec3 needs three. Phi nodes must stand at the head of
  // their block, and Exit has only just been opened.
  for (int I = 0; I < AValue.mSize; ++I) {
    PHINode *Phi = PHINode::Create(AValue.mValues[I]->getType(), 2, "", C.Exit);
    Phi->addIncoming(AValue.mValues[I], C.TrueEnd);
    Phi->addIncoming(BValue.mValues[I], FalseEnd);
    Record.set(I, Phi);
  }
  Record.mRowSize = AValue.mRowSize;
  Record.mColSize = AValue.mColSize;
  Operand *Result =
      Builder.createOperandWithWidth(Record, Width, C.Value->isInt(), C.Value->isUint());
  Result->set(OperandFlag::Matrix, C.Value->isMatrix());
  // The bool mark comes from the type of the selection, while the signs and the matrix mark come
  // from the first value.
  Result->set(OperandFlag::Bool, C.Node->getBasicType() == BasicType::Bool);
  return Result;
}

void Codegen::visitSwitch(SelectionNode *Node) {
  Value *Selector = evaluateScalar(Node->getCondition());
  const bool IsUnsigned = Node->getCondition()->getBasicType() == BasicType::UInt;
  // The extension follows the selector's sign, so a 16-bit 65535 stays 65535 if unsigned and a
  // 16-bit -1 stays -1.
  if (Selector->getType() != Builder.mInt32Ty) // cases can be larger, and have another sign
    Selector = Builder.createCast(IsUnsigned ? Instruction::ZExt : Instruction::SExt, Selector,
                                  Builder.mInt32Ty);
  BasicBlock *From = Builder.ensureOpenBlock();
  BasicBlock *Exit = Builder.createBasicBlock();
  Builder.pushInsertBeforeBlock(Exit);
  // Until a default label replaces it, Exit is the default target, so a value that matches no case
  // skips the body. The 10 merely reserves room for cases.
  auto *Switch = SwitchInst::Create(Selector, Exit, 10, From);
  Builder.setDebugLineInfo(Switch);

  // `continue` still means the loop around the switch.
  BasicBlock *Continue =
      Builder.mLoopTargetStack.empty() ? nullptr : Builder.mLoopTargetStack.back().Continue;
  // `break` in the body leads to Exit. The entry must be popped before the code behind the switch
  // is emitted.
  Builder.mLoopTargetStack.push_back({Exit, Continue});
  AggregateNode *Body = Node->getTrueBlock() ? Node->getTrueBlock()->getAsAggregate() : nullptr;
  assert(Body && "switch body AST type is not correct!");
  visitSwitchBody(Body, Switch);
  Builder.mLoopTargetStack.pop_back();
  Builder.popInsertBeforeBlock();
  Builder.setInsertBlock(Exit);
}

/// Each group of labels starts a block. What stands before it falls into that block unless it has
/// left the switch.
void Codegen::visitSwitchBody(AggregateNode *Body, SwitchInst *Switch) {
  // IsReachable says whether control can get to the next statement, and IsBehindLabel whether a
  // label came just before. In `case 1: case 2: x; break; y; case 3: z;` the first two labels
  // share a block, y is dropped, and the block of 3 gets no branch from above.
  bool IsReachable = false, IsBehindLabel = false;
  for (IntermNode *Statement : Body->getSequence()) {
    if (BranchNode *Label = getAsLabel(Statement)) {
      if (!IsBehindLabel) {
        BasicBlock *Block = Builder.createBasicBlock();
        if (IsReachable)
          Builder.createBranch(Block);
        Builder.setInsertBlock(Block);
      }
      // For a second label in a row this is still the block made for the first one.
      BasicBlock *Block = Builder.getCurrentBlock();
      IsReachable = IsBehindLabel = true;
      if (Label->getFlowOp() == EOpDefault) {
        Switch->setDefaultDest(Block);
        continue;
      }
      ConstantUnionNode *Value = Label->getExpression()->getAsConstantUnion();
      assert(Value && "case value is not integer!");
      // The bits are taken as they are: case -1 becomes 0xFFFFFFFF, which equals a 32-bit selector
      // of -1.
      Switch->addCase(
          ConstantInt::get(cast<IntegerType>(Builder.mInt32Ty), Value->getCells()->asUInt()),
          Block);
      continue;
    }
    IsBehindLabel = false;
    // Statements before the first label, or behind one that leaves the switch, produce no code.
    if (!IsReachable)
      continue;
    traverseNode(Statement);
    IsReachable = !findTerminatingBranch(Statement, /*FirstOnly=*/false);
  }
  // The last group falls out of the switch here, to the Exit that visitSwitch pushed.
  Builder.createBranch(Builder.mLoopTargetStack.back().Break);
}

} // namespace zcc
