//===- Loops.cpp - Loops and jumps ----------------------------------------===//

#include "Frontend/Builder/Kill.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"

using namespace llvm;

namespace zcc {

void Codegen::visitBranch(BranchNode *Node) {
  switch (Node->getFlowOp()) {
  case EOpKill:
    return generateDiscard(Builder);
  case EOpBreak:
    return Builder.generateLoopBranch(/*IsBreak=*/true);
  case EOpContinue:
    return Builder.generateLoopBranch(/*IsBreak=*/false);
  case EOpReturn:
    break;
  default:
    assert(false && "a label outside of a switch");
  }

  TypedNode *Value = Node->getExpression();
  if (!Value) {
    Builder.mHasReturned = true;
    return Builder.createBranch(Builder.mCurrentExitBB);
  }
  Operand *Result = evaluate(Value);
  const GlslType &Type = Value->getType();
  if (Value->isInBlockObject() && (Type.isArray() || Type.structure || Type.isMatrix())) {
    copyBetweenLayouts({Builder.mCurrentFunction->getArg(0), *CurrentReturnType, false},
                       {Result->getAddress(), Type, true});
    return Builder.createBranch(Builder.mCurrentExitBB);
  }
  Builder.generateReturn(Result);
}

void Codegen::visitLoop(LoopNode *Node) {
  Builder.mShaderFlags |= ShaderFlag::HasLoop;
  if (Node->isTestFirst() && Node->getCondition())
    return visitTestFirstLoop(Node);

  // do-while, and `for` without a condition. `continue` leads to the test block.
  BasicBlock *Body = Builder.createBasicBlock(), *Exit = Builder.createBasicBlock();
  Builder.pushInsertBeforeBlock(Exit);
  BasicBlock *Test = Builder.createBasicBlock();
  Builder.pushInsertBeforeBlock(Test);
  Builder.createBranch(Body);
  Builder.mLoopTargetStack.push_back({Exit, Test});
  Loops.push_back({Body, Exit, Builder.mCurrentExitBB});
  ++LoopDepth;
  Builder.setInsertBlock(Body);
  if (Node->getBody())
    traverseNode(Node->getBody());
  Builder.mLoopTargetStack.pop_back();
  Builder.popInsertBeforeBlock();
  Builder.createBranch(Test);

  Builder.setInsertBlock(Test);
  if (Node->getTerminal())
    traverseNode(Node->getTerminal());
  TypedNode *const Again = Node->getCondition();
  const ConstantUnionNode *const Known = Again ? Again->getAsConstantUnion() : nullptr;
  Value *Condition = Again && !Known ? evaluateCondition(Again) : nullptr;
  --LoopDepth;
  if (Condition)
    Builder.createCondBranchFromCurrent(Body, Exit, Condition);
  else // many write `do { ... } while (false)` for the sake of `break`
    Builder.createBranch(Known && !Known->getCells()->asBool() ? Exit : Body);
  Builder.popInsertBeforeBlock();
  Builder.setInsertBlock(Exit);
}

void Codegen::visitTestFirstLoop(LoopNode *Node) {
  BasicBlock *Test = Builder.createBasicBlock();
  Builder.createBranch(Test);
  Builder.setInsertBlock(Test);
  ++LoopDepth;
  Value *Condition = evaluateCondition(Node->getCondition());
  BasicBlock *TestEnd = Builder.ensureOpenBlock();

  BasicBlock *Exit = Builder.createBasicBlock();
  Builder.pushInsertBeforeBlock(Exit);
  BasicBlock *Continue = Builder.createBasicBlock();
  Builder.pushInsertBeforeBlock(Continue);
  Builder.mLoopTargetStack.push_back({Exit, Continue});
  Loops.push_back({Test, Exit, Builder.mCurrentExitBB});
  BasicBlock *Body = Builder.createBasicBlock();
  Builder.createCondBranch(TestEnd, Body, Exit, Condition);

  Builder.setInsertBlock(Body);
  if (Node->getBody())
    traverseNode(Node->getBody());
  Builder.createBranch(Continue);
  Builder.popInsertBeforeBlock();
  Builder.setInsertBlock(Continue);
  if (Node->getTerminal())
    traverseNode(Node->getTerminal());
  Builder.createBranch(Test);
  --LoopDepth;
  Builder.mLoopTargetStack.pop_back();
  Builder.popInsertBeforeBlock();
  Builder.setInsertBlock(Exit);
}

} // namespace zcc
