//===- Instructions.cpp - How instructions and calls get into a block -------===//

#include "Foundation/Intrinsics.h"
#include "Frontend/Builder/Marks.h"

using namespace llvm;

namespace zcc {

// Each push needs its own pop, as popDebugLineInfo asserts that there is something left to remove.
void CodeGenHelper::pushDebugLineInfo(uint32_t Line) { mDebugLineInfoStack.push_back(Line); }

void CodeGenHelper::popDebugLineInfo() {
  assert(!mDebugLineInfoStack.empty() && "popping empty debug line info stack");
  mDebugLineInfoStack.pop_back();
}

Instruction *CodeGenHelper::insertInstructionAtEnd(Instruction *I, BasicBlock *Block,
                                                   PrecisionKind Precision) {
  assert(Block && "Invalid block.");
  setDebugLineInfo(I);
  // Nothing may follow a terminator, so a block that has already ended gets the instruction in
  // front of it.
  if (Instruction *Terminator = Block->getTerminator())
    I->insertBefore(Terminator);
  else
    Block->getInstList().push_back(I);
  // The precision is applied once the instruction is in its block.
  mIREmitter.applyPrecision(I, Precision);
  return I;
}

// Gives the same place as insertInstructionAtEnd. What is created through this plain IRBuilder
// doesn't pass through setDebugLineInfo or applyPrecision, so a caller who needs those has to see
// to them.
IRBuilder<> CodeGenHelper::getBlockEnd() const {
  BasicBlock *Block = getCurrentBlock();
  Instruction *Terminator = Block->getTerminator();
  return {Block, Terminator ? Terminator->getIterator() : Block->end()};
}

Instruction *CodeGenHelper::insertInstruction(Instruction *I, PrecisionKind Precision) {
  return insertInstructionAtEnd(I, getCurrentBlock(), Precision);
}

Instruction *CodeGenHelper::insertAt(Instruction *I, Instruction *Before, PrecisionKind Precision) {
  return mIREmitter.insertInstruction(I, Before, Precision);
}

Instruction *CodeGenHelper::insertInEntryBlock(Instruction *I) {
  setDebugLineInfo(I);
  // Before there is a function, for instance, the instruction goes to the emitter's detached
  // block.
  BasicBlock &Entry =
      mCurrentFunction ? mCurrentFunction->getEntryBlock() : *mIREmitter.getDetachedBlock();
  Entry.getInstList().push_front(I);
  mIREmitter.applyPrecision(I, DefaultPrecision);
  return I;
}

// Without Before the variable is in no block yet and the caller has to insert it, as
// createEntryAlloca does. The address space and the alignment come from the module's data layout.
AllocaInst *CodeGenHelper::createAlloca(Type *Ty, const Twine &Name, Instruction *Before) {
  // The flag is only added here, so one aggregate variable is enough to mark the whole shader.
  if (Ty->isAggregateType())
    mShaderFlags |= ShaderFlag::HasAggregateAlloca;
  const DataLayout &DL = getModule()->getDataLayout();
  auto *Alloca =
      new AllocaInst(Ty, DL.getAllocaAddrSpace(), nullptr, DL.getPrefTypeAlign(Ty), Name, Before);
  setDebugLineInfo(Alloca);
  return Alloca;
}

AllocaInst *CodeGenHelper::createEntryAlloca(Type *Ty, const Twine &Name) {
  AllocaInst *Alloca = createAlloca(Ty, Name);
  insertInEntryBlock(Alloca);
  return Alloca;
}

//===----------------------------------------------------------------------===//
// Calls
//===----------------------------------------------------------------------===//

CallInst *CodeGenHelper::createCallWithPrecision(Function *Callee, ArrayRef<Value *> Args,
                                                 const Twine &Name, Instruction *Before,
                                                 PrecisionKind Precision) {
  assert(Callee && "callee is not defined");
  // LLVM allows no name on a void value, so Name is dropped for such callees. The call is created
  // outside any block, and insertAt places it.
  CallInst *Call =
      CallInst::Create(Callee, Args, Callee->getReturnType()->isVoidTy() ? Twine() : Name);
  Call->setDoesNotThrow();
  insertAt(Call, Before, Precision);
  return Call;
}

// The callee may write memory, so cached values are dropped after the call. callIntrinsic does
// neither this nor the flag, and generateImageAtomic, for one, drops the caches itself.
CallInst *CodeGenHelper::createCall(Function *Callee, ArrayRef<Value *> Args, Instruction *Before) {
  CallInst *Call = createCallWithPrecision(Callee, Args, "", Before, DefaultPrecision);
  mShaderFlags |= ShaderFlag::HasCall;
  invalidateValueCaches();
  return Call;
}

CallInst *CodeGenHelper::callIntrinsic(unsigned ID, ArrayRef<Type *> Types, ArrayRef<Value *> Args,
                                       Instruction *Before) {
  Function *Callee = zgpu::Intrinsic::getDeclaration(getModule(), ID, Types);
  return createCallWithPrecision(Callee, Args, "", Before, DefaultPrecision);
}

//===----------------------------------------------------------------------===//
// How exact an instruction is
//===----------------------------------------------------------------------===//

void markPrecise(CodeGenHelper &Builder, Value *V, bool Precise) {
  // Constants and arguments carry no precision and are passed over. V must not be null, as
  // dyn_cast doesn't accept that.
  if (auto *I = dyn_cast<Instruction>(V); I && Precise)
    Builder.mIREmitter.applyPrecision(I, PrecisePrecision);
}

static void markInvariant(CodeGenHelper &Builder, Value *V, bool Invariant) {
  if (auto *I = dyn_cast<Instruction>(V); I && Invariant)
    Builder.mIREmitter.applyPrecision(I, InvariantPrecision);
}

// Both can be asked for, and the invariant precision is then applied last.
void CodeGenHelper::setPreciseInvariant(Value *V, bool Precise, bool Invariant) {
  markPrecise(*this, V, Precise);
  markInvariant(*this, V, Invariant);
}

// Changes only the instructions that directly produce the components, not those they are computed
// from. Empty slots of the record are allowed.
void clearUnsafeAlgebra(Operand *O) {
  const LLVMOperand &Record = *O->getLLVMOperand();
  for (int Index = 0; Index < Record.mSize; ++Index)
    if (auto *I = dyn_cast_or_null<Instruction>(Record.mValues[Index]))
      clearFloatFlags(*I);
}

// The use is placed at the end of the entry block, so V has to be available there: a value
// computed in a later block would not dominate it. The entry block must already have its
// terminator.
void markLastRegisterUse(CodeGenHelper &Builder, Value *V) {
  Instruction *Export = Builder.mCurrentFunction->getEntryBlock().getTerminator();
  assert(Export && "EntryBB has NULL terminator.");
  Builder.callIntrinsic(zgpu::Intrinsic::zgpu_global_last_reg_vuse, {}, V, Export);
}

//===----------------------------------------------------------------------===//
// Single instructions
//===----------------------------------------------------------------------===//

Instruction *CodeGenHelper::createBinaryOp(Instruction::BinaryOps Op, Value *L, Value *R,
                                           const Twine &Name, Instruction *Before) {
  // The emitter both creates and places the instruction, here and in the two functions below, so a
  // caller must not insert the result again.
  return mIREmitter.createBinaryOp(Op, L, R, Name, Before);
}

Instruction *CodeGenHelper::createCmp(CmpInst::Predicate Predicate, Value *L, Value *R,
                                      const Twine &Name, Instruction *Before) {
  return mIREmitter.createCmp(Predicate, L, R, Name, Before);
}

Instruction *CodeGenHelper::createSelect(Value *Condition, Value *True, Value *False,
                                         const Twine &Name, Instruction *Before) {
  return mIREmitter.createSelect(Condition, True, False, Name, Before);
}

} // namespace zcc
