//===- Blocks.cpp - Control flow --------------------------------------------===//
//
// Structured code pushes the block behind a construct before it builds the construct's
// inner blocks. So blocks stand in a function in the order of the source.
//
//===----------------------------------------------------------------------===//

#include "Foundation/ModuleNames.h"
#include "Frontend/Builder/Assignment.h"
#include "Frontend/Builder/Marks.h"

using namespace llvm;

namespace zcc {

// Makes the blocks of a function, ends them with branches and tracks where the next instruction
// and the next block go. The current block and mInsertBeforeBB are the shared state: most branches
// start from the first, and createBasicBlock places new blocks by the second. A block takes a
// single terminator, so createBranch and ensureOpenBlock ask isBlockOpen first. Moves to another
// block go through setInsertBlock, which also drops cached values, as a value computed in one
// block needn't be available in the next.
void CodeGenHelper::setInsertBlock(BasicBlock *Block) {
  mIREmitter.setCurrentBlock(Block);
  invalidateValueCaches();
}

BasicBlock *CodeGenHelper::createBasicBlock(const Twine &Name) {
  return BasicBlock::Create(getContext(), Name, mCurrentFunction, mInsertBeforeBB);
}

// The block has no parent function yet, so it must be placed, as appendBlockToFunction does,
// before the function is complete.
BasicBlock *CodeGenHelper::createDetachedBasicBlock(const Twine &Name) {
  DetachedBlocks.push_back(BasicBlock::Create(getContext(), Name));
  return cast<BasicBlock>(DetachedBlocks.back());
}

void CodeGenHelper::appendBlockToFunction(BasicBlock *Block) {
  Block->insertInto(mCurrentFunction);
}

bool CodeGenHelper::isBlockOpen(const BasicBlock *Block) const {
  return Block && !Block->getTerminator();
}

BasicBlock *CodeGenHelper::ensureOpenBlock(const Twine &Name) {
  // After a return or a break the current block is closed. Code that follows gets a fresh block,
  // which nothing branches to yet.
  if (!isBlockOpen(getCurrentBlock()))
    setInsertBlock(createBasicBlock(Name));
  return getCurrentBlock();
}

void CodeGenHelper::createCondBranch(BasicBlock *Block, BasicBlock *True, BasicBlock *False,
                                     Value *Condition) {
  assert(Block && True && False && "There is NULL basic block!");
  // A conditional branch takes only an i1.
  if (!Condition->getType()->isIntegerTy(1))
    Condition = convertToBool(Condition);
  setDebugLineInfo(BranchInst::Create(True, False, Condition, Block));
}

void CodeGenHelper::createCondBranchFromCurrent(BasicBlock *True, BasicBlock *False,
                                                Value *Condition) {
  createCondBranch(getCurrentBlock(), True, False, Condition);
}

void CodeGenHelper::createBranch(BasicBlock *Target) {
  if (isBlockOpen(getCurrentBlock()))
    setDebugLineInfo(BranchInst::Create(Target, getCurrentBlock()));
}

void CodeGenHelper::createBranchAndSetInsertBlock(BasicBlock *Target) {
  // Unlike createBranch, this doesn't check: the current block must still be open.
  setDebugLineInfo(BranchInst::Create(Target, getCurrentBlock()));
  setInsertBlock(Target);
}

SwitchInst *CodeGenHelper::createSwitch(Value *V, BasicBlock *Default, unsigned NumCases) {
  auto *Switch = SwitchInst::Create(V, Default, NumCases);
  insertInstruction(Switch);
  return Switch;
}

void CodeGenHelper::generateReturn(Operand *Value) {
  Operand *Destination = mReturnValue;
  // A first argument marked sret is the caller's memory for the result, so the value goes there
  // instead of to mReturnValue.
  if (mCurrentFunction->arg_size() && mCurrentFunction->getArg(0)->hasStructRetAttr()) {
    LLVMOperand Record = LLVMOperand::atAddress(mCurrentFunction->getArg(0));
    Record.mRowSize = Value->getLLVMOperand()->mRowSize;
    Record.mColSize = Value->getLLVMOperand()->mColSize;
    Destination =
        createOperandWithWidth(Record, Value->getWidth(), Value->isInt(), Value->isUint());
    Destination->set(OperandFlag::Matrix, Value->isMatrix());
  }
  generateAssignment(*this, Destination, Value);
  // Comes after the assignment, since the branch closes the block.
  createBranch(mCurrentExitBB);
}

void CodeGenHelper::generateLoopBranch(bool IsBreak) {
  assert(!mLoopTargetStack.empty() && "a branch out of a loop outside of any loop");
  const LoopTargets &Loop = mLoopTargetStack.back();
  insertInstruction(BranchInst::Create(IsBreak ? Loop.Break : Loop.Continue));
}

static void push(SmallVectorImpl<BasicBlock *> &Stack, BasicBlock *&Top, BasicBlock *Block) {
  Stack.push_back(Block);
  Top = Block;
}

static void pop(SmallVectorImpl<BasicBlock *> &Stack, BasicBlock *&Top) {
  assert(!Stack.empty() && "more blocks are popped than were pushed");
  Stack.pop_back();
  // With an empty stack the top is null, and createBasicBlock appends to the end of the function
  // again.
  Top = Stack.empty() ? nullptr : Stack.back();
}

void CodeGenHelper::pushInsertBeforeBlock(BasicBlock *Block) {
  push(mInsertBeforeStack, mInsertBeforeBB, Block);
}
void CodeGenHelper::popInsertBeforeBlock() { pop(mInsertBeforeStack, mInsertBeforeBB); }
void CodeGenHelper::pushMergeBlock(BasicBlock *Block) {
  push(mMergeBlockStack, mCurrentMergeBB, Block);
}
void CodeGenHelper::popMergeBlock() { pop(mMergeBlockStack, mCurrentMergeBB); }

// Turns the condition into control flow and back into a value: a true condition goes From, True,
// Join and yields true, a false one goes straight from From to Join and yields false.
Value *createPreservedCondition(CodeGenHelper &Builder, Value *Condition) {
  Builder.mShaderFlags |= ShaderFlag::HasPreservedCondition;
  BasicBlock *From = Builder.getCurrentBlock();
  BasicBlock *True = Builder.createBasicBlock(), *Join = Builder.createBasicBlock();
  Builder.createCondBranch(From, True, Join, Condition);
  setPreserveCfg(Builder, From->getTerminator());
  // createBranch would do nothing here: the current block is still From, which already has its
  // terminator.
  BranchInst *ToJoin = BranchInst::Create(Join, True);
  Builder.setDebugLineInfo(ToJoin);
  setPreserveCfg(Builder, ToJoin);

  Builder.setInsertBlock(Join);
  PHINode *Result = PHINode::Create(Builder.mInt1Ty, 2);
  // A PHI needs an entry for each predecessor of its block, here True and From.
  Result->addIncoming(ConstantInt::getTrue(Builder.getContext()), True);
  Result->addIncoming(ConstantInt::getFalse(Builder.getContext()), From);
  return Builder.insertInstruction(Result);
}

void setPreserveCfg(CodeGenHelper &Builder, Value *V) {
  // A value that is no instruction, such as a constant, can't carry this metadata and is left
  // alone.
  if (auto *I = dyn_cast<Instruction>(V))
    I->setMetadata(
        zgpu::ModuleName::PreserveCfg,
        MDNode::get(Builder.getContext(), ConstantAsMetadata::get(Builder.mConstI32One)));
}

} // namespace zcc
