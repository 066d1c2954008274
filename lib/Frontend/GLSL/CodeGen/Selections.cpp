//===- Selections.cpp - `if`, `?:` and `switch` ---------------------------===//

#include "Frontend/Builder/Assignment.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/Types.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"

using namespace llvm;

namespace zcc {

Operand *Codegen::visitSelection(SelectionNode *Node) {
  if (Node->isSwitch()) {
    visitSwitch(Node);
    return nullptr;
  }
  Builder.ensureOpenBlock();
  Value *Condition = evaluateCondition(Node->getCondition());
  if (Node->getBasicType() != BasicType::Void)
    return visitConditional(Node, Condition);

  BasicBlock *From = Builder.ensureOpenBlock();
  BasicBlock *True = Builder.createBasicBlock();
  BasicBlock *False = Node->getFalseBlock() ? Builder.createBasicBlock() : nullptr;
  BasicBlock *Exit = Builder.createBasicBlock();
  Builder.createCondBranch(From, True, False ? False : Exit, Condition);
  Builder.pushInsertBeforeBlock(Exit);
  Builder.setInsertBlock(True);
  if (Node->getTrueBlock())
    traverseNode(Node->getTrueBlock());
  Builder.createBranch(Exit);
  if (False) {
    Builder.setInsertBlock(False);
    traverseNode(Node->getFalseBlock());
    Builder.createBranch(Exit);
  }
  Builder.popInsertBeforeBlock();
  Builder.setInsertBlock(Exit);
  return nullptr;
}

/// A value that is there already, so that evaluating it costs nothing and does nothing.
static bool isReady(IntermNode *Node) {
  TypedNode *Typed = Node->getAsTyped();
  return (Node->getAsSymbolNode() || Node->getAsConstantUnion()) && !Typed->isMatrix() &&
         !Typed->isArray() && !Typed->isStruct();
}

/// `c ? a : b`. Only the chosen branch is evaluated, and the result goes through variables.
Operand *Codegen::visitConditional(SelectionNode *Node, Value *Condition) {
  if (isReady(Node->getTrueBlock()) && isReady(Node->getFalseBlock())) {
    Operand *True = evaluate(Node->getTrueBlock());
    return generateSelect(Builder, Condition, True, evaluate(Node->getFalseBlock()));
  }

  BasicBlock *From = Builder.ensureOpenBlock();
  BasicBlock *True = Builder.createBasicBlock(), *False = Builder.createBasicBlock();
  BasicBlock *Exit = Builder.createBasicBlock();
  Builder.createCondBranch(From, True, False, Condition);
  Builder.pushInsertBeforeBlock(Exit);
  const GlslType &Type = Node->getType();
  bool IsAggregate = Type.isArray() || Type.structure;

  // An aggregate is copied into one variable by both branches.
  Operand *Variable = nullptr;
  if (IsAggregate) {
    AllocaInst *Slot = Builder.createEntryAlloca(getLLVMTypeForGlslType(Builder, Type));
    Variable = Builder.createOperand(LLVMOperand::atAddress(Slot), getTypeFlags(Type));
  }
  auto Branch = [&](BasicBlock *Block, IntermNode *Side) {
    Builder.setInsertBlock(Block);
    Operand *Result = evaluate(Side);
    if (IsAggregate)
      generateAssignment(Builder, Variable, copyOutOfBlock(Side->getAsTyped(), Result));
    return Result;
  };
  Operand *A = Branch(True, Node->getTrueBlock());
  BasicBlock *TrueEnd = Builder.getCurrentBlock();
  Builder.createBranch(Exit);
  Operand *B = Branch(False, Node->getFalseBlock());
  BasicBlock *FalseEnd = Builder.getCurrentBlock();
  Builder.createBranch(Exit);
  Builder.popInsertBeforeBlock();
  Builder.setInsertBlock(Exit);
  if (IsAggregate)
    return Variable;

  LLVMOperand AValue, BValue;
  int Width = getBinaryOperandValues(Builder, A, B, AValue, BValue, TrueEnd, FalseEnd);
  assert(AValue.mSize == BValue.mSize && "the branches of ?: have different sizes");
  LLVMOperand Record;
  for (int I = 0; I < AValue.mSize; ++I) {
    PHINode *Phi = PHINode::Create(AValue.mValues[I]->getType(), 2, "", Exit);
    Phi->addIncoming(AValue.mValues[I], TrueEnd);
    Phi->addIncoming(BValue.mValues[I], FalseEnd);
    Record.set(I, Phi);
  }
  Record.mRowSize = AValue.mRowSize;
  Record.mColSize = AValue.mColSize;
  Operand *Result = Builder.createOperandWithWidth(Record, Width, A->isInt(), A->isUint());
  Result->set(OperandFlag::Matrix, A->isMatrix());
  Result->set(OperandFlag::Bool, Node->getBasicType() == BasicType::Bool);
  return Result;
}

void Codegen::visitSwitch(SelectionNode *Node) {
  Value *Selector = evaluateScalar(Node->getCondition());
  BasicBlock *From = Builder.ensureOpenBlock();
  BasicBlock *Exit = Builder.createBasicBlock();
  Builder.pushInsertBeforeBlock(Exit);
  auto *Switch = SwitchInst::Create(Selector, Exit, 10, From);
  Builder.setDebugLineInfo(Switch);

  // `continue` still means the loop around the switch.
  BasicBlock *Continue =
      Builder.mLoopTargetStack.empty() ? nullptr : Builder.mLoopTargetStack.back().Continue;
  Builder.mLoopTargetStack.push_back({Exit, Continue});
  AggregateNode *Body = Node->getTrueBlock() ? Node->getTrueBlock()->getAsAggregate() : nullptr;
  assert(Body && "switch body AST type is not correct!");
  visitSwitchBody(Body, Switch, Node->getCondition()->getBasicType() == BasicType::UInt);
  Builder.mLoopTargetStack.pop_back();
  Builder.popInsertBeforeBlock();
  Builder.setInsertBlock(Exit);
}

static BranchNode *getLabel(IntermNode *Node) {
  BranchNode *Branch = Node->getAsBranchNode();
  bool IsLabel = Branch && (Branch->getFlowOp() == EOpCase || Branch->getFlowOp() == EOpDefault);
  return IsLabel ? Branch : nullptr;
}

/// Each group of labels starts a block. What stands before it falls into that block unless it has
/// left the switch.
void Codegen::visitSwitchBody(AggregateNode *Body, SwitchInst *Switch, bool IsUnsigned) {
  auto *SelectorTy = cast<IntegerType>(Switch->getCondition()->getType());
  bool IsReachable = false, IsBehindLabel = false;
  SmallDenseMap<ConstantInt *, bool, 16> Cases; // has the selector's type this number?
  for (IntermNode *Statement : Body->getSequence()) {
    if (BranchNode *Label = getLabel(Statement)) {
      if (!IsBehindLabel) {
        BasicBlock *Block = Builder.createBasicBlock();
        if (IsReachable)
          Builder.createBranch(Block);
        Builder.setInsertBlock(Block);
      }
      BasicBlock *Block = Builder.getCurrentBlock();
      IsReachable = IsBehindLabel = true;
      if (Label->getFlowOp() == EOpDefault) {
        Switch->setDefaultDest(Block);
        continue;
      }
      ConstantUnionNode *Value = Label->getExpression()->getAsConstantUnion();
      assert(Value && "case value is not integer!");
      const uint32_t Number = Value->getCells()->asUInt();
      auto *Constant = ConstantInt::get(SelectorTy, Number);
      // A selector of 16 bits never has a larger value, and can't tell -1 and 65535 apart. When
      // there are cases for both, the one that its type has counts.
      const bool IsSmall = isInt<16>(int32_t(Number)), IsSmallUnsigned = isUInt<16>(Number);
      if (SelectorTy->getBitWidth() == 16 && !IsSmall && !IsSmallUnsigned)
        continue;
      const bool IsExact = IsUnsigned ? IsSmallUnsigned : IsSmall;
      auto [Case, IsNew] = Cases.insert({Constant, IsExact});
      if (IsNew)
        Switch->addCase(Constant, Block);
      else if (IsExact && !std::exchange(Case->second, true))
        Switch->findCaseValue(Constant)->setSuccessor(Block);
      continue;
    }
    IsBehindLabel = false;
    if (!IsReachable)
      continue;
    traverseNode(Statement);
    IsReachable = !findTerminatingBranch(Statement, /*FirstOnly=*/false);
  }
  Builder.createBranch(Builder.mLoopTargetStack.back().Break);
}

} // namespace zcc
