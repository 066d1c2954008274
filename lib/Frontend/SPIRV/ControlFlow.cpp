//===- ControlFlow.cpp - Labels, branches, merges and phis -----------------===//

#include "Foundation/Chips.h"
#include "Frontend/Builder/BufferPointers.h"
#include "Frontend/Builder/BuiltInInputs.h"
#include "Frontend/Builder/Kill.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Frontend/SPIRV/SPVCodegen.h"

using namespace llvm;

namespace zcc {

// Translates the module's blocks and the instructions that join or end them into LLVM blocks. A
// block is created when its label is first mentioned, by a branch, a merge or the label itself,
// and emitLabel later puts it in place and makes it current. Merge instructions run before the
// branch of their block: they push the merge block, which emitLabel pops when it reaches that
// label, and leave loop hints for a conditional branch. Phis go through local variables instead of
// LLVM phis. Returns and dropped pixels lead to the function's common exit block.
bool SPVCodegen::visitControlFlowInst(SPVWords operands, uint32_t opcode) {
  if (opcode == OpLabel) {
    emitLabel(operands[0]);
    return true;
  }
  // Phis and merges return at once, since their block goes on. The cases that break have ended it
  // and reach popLineInfo below.
  switch (opcode) {
  case OpPhi:
    return emitPhi(operands);
  case OpLoopMerge:
    emitLoopMerge(operands);
    return true;
  case OpSelectionMerge:
    return emitSelectionMerge(operands);
  case OpBranch:
    mCGHelper.createBranch(getLabelBlock(operands[0]));
    break;
  case OpBranchConditional:
    emitBranchConditional(operands);
    break;
  case OpSwitch:
    emitSwitch(operands);
    break;
  case OpKill:
    emitKill();
    break;
  case OpTerminateInvocation:
    assert(mExecutionModel == ModelFragment && "only fragment shaders drop pixels");
    generateTerminateInvocation(mCGHelper);
    // LLVM needs a terminator in each block, so even a dropped invocation branches to the exit.
    mCGHelper.createBranch(mCGHelper.mCurrentExitBB);
    break;
  case OpReturn:
  case OpUnreachable: // somewhere it must end
    mCGHelper.createBranch(mCGHelper.mCurrentExitBB);
    break;
  case OpReturnValue:
    emitReturnValue(operands[0]);
    break;
  default:
    return reportUnsupportedInstruction(opcode);
  }
  popLineInfo(true); // a line ends with its block
  return true;
}

//===----------------------------------------------------------------------===//
// Blocks
//===----------------------------------------------------------------------===//

BasicBlock *SPVCodegen::getLabelBlock(uint32_t id) {
  // The reference writes a new block straight into the map, so a forward branch and the later
  // label share one block.
  BasicBlock *&Block = mLabelMap[id];
  if (!Block)
    Block = mCGHelper.createBasicBlock();
  return Block;
}

/// Values for a phi are stored where a block of the module ends, which needn't be where it began.
void SPVCodegen::noteCurrentBlock() { mBlockEndMap[mCurrentLabelId] = mCGHelper.getCurrentBlock(); }

// Expects the block before to be closed, except for a function's first label, where the entry
// block is still open.
void SPVCodegen::emitLabel(uint32_t id) {
  assert(mCurrentFunctionId != NoId && "a block stands outside a function");
  const bool IsNew = mDefinedLabels.insert(id).second;
  assert(IsNew && "a block begins twice");
  assert((mFirstLabelPending || !mCGHelper.isBlockOpen(mCGHelper.getCurrentBlock())) &&
         "a block has no end");
  // This has to be read before getLabelBlock, which enters the id itself.
  const bool IsKnown = mLabelMap.count(id);
  BasicBlock *Block = getLabelBlock(id);
  // Blocks are created in the order of their mention. Moving each to the end at its label restores
  // the order of the module.
  Block->moveAfter(&Block->getParent()->back());
  if (mFirstLabelPending)
    mCGHelper.createBranch(Block);
  mFirstLabelPending = false;
  // Reaching a merge label closes its construct. The pop answers the push in emitLoopMerge or
  // emitSelectionMerge, so skipping either leaves the stack uneven.
  if (IsKnown && (mSelectionMergeMap.count(id) || mLoopMergeMap.count(id)))
    mCGHelper.popMergeBlock();
  mCGHelper.setInsertBlock(Block);
  mCurrentLabelId = id;
}

/// A truth value of one component, as an i1.
Value *SPVCodegen::getCondition(uint32_t id) {
  const LLVMOperand Record = mCGHelper.getOperandValue(getIdOperand(id));
  assert(Record.mSize == 1 && "me->getSize() == 1");
  return mCGHelper.convertToBool(Record.mValues[0]);
}

void SPVCodegen::emitBranchConditional(SPVWords operands) {
  Value *Condition = getCondition(operands[0]);
  BasicBlock *True = getLabelBlock(operands[1]), *False = getLabelBlock(operands[2]);
  // The block is remembered before the branch is made, as the hints go onto its terminator
  // afterwards.
  BasicBlock *Block = mCGHelper.getCurrentBlock();
  mCGHelper.createCondBranchFromCurrent(True, False, Condition);
  // The branch out of a loop carries the loop's hints.
  auto Hints = mLoopControlMap.find(operands[1]);
  if (Hints == mLoopControlMap.end())
    Hints = mLoopControlMap.find(operands[2]);
  if (Hints != mLoopControlMap.end())
    mCGHelper.mIREmitter.setLoopHints(Block->getTerminator(), Hints->second);
}

void SPVCodegen::emitSwitch(SPVWords operands) {
  Operand *Selector = getIdOperand(operands[0]);
  const SPVTypeRecord &SelectorType = getTypeOf(operands[0]);
  // Case literals are as wide as the selector: a case takes two words with its label, or three for
  // 64 bits.
  const unsigned LiteralWords = SelectorType.data1 == 64 ? 2 : 1;
  BasicBlock *Default = getLabelBlock(operands[1]);
  // What remains are pairs of literal and label. For a signed 32-bit selector a case of 30000 fits
  // in 16 bits, while 40000 doesn't and makes the selector wide.
  SPVWords Cases = operands.drop_front(2);
  // A relaxed number has 16 bits. In them a larger case would look like another number.
  for (size_t I = 0; SelectorType.data1 == 32 && I < Cases.size(); I += 2)
    if (SelectorType.data2 ? !isInt<16>(int32_t(Cases[I])) : !isUInt<16>(Cases[I]))
      Selector = widenToType(Selector, SelectorType);
  const LLVMOperand Record = mCGHelper.getOperandValue(Selector);
  assert(Record.mSize == 1 && "me->getSize() == 1");
  auto *Ty = dyn_cast<IntegerType>(Record.mValues[0]->getType());
  assert(Ty && "a switch needs an integer");
  Value *Chosen = Record.mValues[0];
  if (SelectorType.data1 == 8) // cases have the sign of the type, the value may still have another
    Chosen = normalize8BitValue(mCGHelper, Chosen, SelectorType.typeFlags & TypeFlag::Unsigned);
  // Six remaining words are three cases, or two with a 64-bit selector.
  SwitchInst *Switch = mCGHelper.createSwitch(Chosen, Default, Cases.size() / (LiteralWords + 1));
  // LLVM keeps one ConstantInt for each type and value, so comparing pointers is enough to find a
  // repeated case.
  SmallPtrSet<ConstantInt *, 16> Values;
  for (; !Cases.empty(); Cases = Cases.drop_front(LiteralWords + 1)) {
    uint64_t Literal = Cases[0];
    if (LiteralWords == 2)
      Literal |= uint64_t(Cases[1]) << 32;
    // The case must have the selector's type, which may be narrower than the literal's: 0xFFFFFFFF
    // becomes -1 in an i16.
    auto *Value = ConstantInt::get(Ty, Literal);
    const bool IsNew = Values.insert(Value).second;
    assert(IsNew && "a switch has a case twice");
    Switch->addCase(Value, getLabelBlock(Cases[LiteralWords]));
  }
}

//===----------------------------------------------------------------------===//
// Structure
//===----------------------------------------------------------------------===//

void SPVCodegen::emitLoopMerge(SPVWords operands) {
  // These are bits of the SPIR-V loop control mask. Bit 4 is absent, as it brings no parameter and
  // gives no hint.
  enum Control : uint32_t {
    Unroll = 1,
    DontUnroll = 2,
    DependencyLength = 8,
    MinIterations = 0x10,
    MaxIterations = 0x20,
    IterationMultiple = 0x40,
    PeelCount = 0x80,
    PartialCount = 0x100
  };
  const uint32_t Mask = operands[2];
  SPVWords Parameters = operands.drop_front(3);
  SmallVector<LoopHint, 2> Hints;
  // A partial count replaces the plain unroll hint with its own entry below.
  if (Mask & Unroll && !(Mask & PartialCount))
    Hints.push_back({HintUnroll, NoLoopHintValue});
  else if (Mask & DontUnroll)
    Hints.push_back({HintDontUnroll, NoLoopHintValue});
  // Parameters follow in the order of their bits, so this list must stay ascending and must
  // contain the dependency length, although that gives no hint. With mask 0x18 and parameters 4
  // and 2, the 4 is skipped and the 2 becomes HintMin.
  for (auto [Bit, Kind] : {std::pair<uint32_t, uint32_t>{DependencyLength, NoHint},
                           {MinIterations, HintMin},
                           {MaxIterations, HintMax},
                           {IterationMultiple, HintMultiple},
                           {PeelCount, HintPeel},
                           {PartialCount, HintPartial}}) {
    if (!(Mask & Bit))
      continue;
    // A missing parameter counts as 0 instead of being read past the end.
    const uint32_t Value = Parameters.empty() ? 0 : Parameters[0];
    Parameters = Parameters.drop_front(Parameters.empty() ? 0 : 1);
    // Peeling and partial unrolling contradict DontUnroll, so their hints are dropped. Their
    // parameters are consumed all the same.
    const bool NeedsUnrolling = Kind == HintPeel || Kind == HintPartial;
    if (Kind != NoHint && !(NeedsUnrolling && Mask & DontUnroll))
      Hints.push_back({Kind, Value});
  }

  BasicBlock *Merge = getLabelBlock(operands[0]);
  mLoopMergeMap[operands[0]] = Merge;
  // The loop begins at the block of the current label, which may differ from the block where code
  // is being inserted now.
  mLoops.push_back({getLabelBlock(mCurrentLabelId), Merge, mCGHelper.mCurrentExitBB});
  mCGHelper.pushMergeBlock(Merge);
  mCGHelper.mShaderFlags |= ShaderFlag::HasLoop;
  mLoopControlMap[operands[0]] = std::move(Hints);
}

// Accepts a merge only if a conditional branch or a switch follows, and fails before anything is
// pushed.
bool SPVCodegen::emitSelectionMerge(SPVWords operands) {
  // The next instruction follows in the module's words. Some tools put the branch's line between.
  SPVWords Next(operands.end(), mSpirvWords.end());
  auto GetOpcode = [&] { return Next.empty() ? uint32_t(OpNop) : Next[0] & 0xFFFF; };
  // OpLine has four words and OpNoLine one. The minimum keeps the skip inside the module if it
  // ends early.
  while (GetOpcode() == OpLine || GetOpcode() == OpNoLine)
    Next = Next.drop_front(std::min<size_t>(GetOpcode() == OpLine ? 4 : 1, Next.size()));
  if (GetOpcode() != OpBranchConditional && GetOpcode() != OpSwitch)
    return false;
  BasicBlock *Merge = getLabelBlock(operands[0]);
  mSelectionMergeMap[operands[0]] = Merge;
  mCGHelper.pushMergeBlock(Merge);
  return true;
}

// Gives the phi a local variable and loads it where the phi stands. The pairs of value and block
// are kept in mPhis, because a value from a loop's back edge may not exist yet.
bool SPVCodegen::emitPhi(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  assert(operands.size() % 2 == 0 && "a phi needs a block for each value");
  assert(R.type->kind != SPVTypeKind::Void && "a phi has no value");
  Operand *Variable = createLocalVariable(R.typeId, R.isRelaxed());
  // The entry keeps a view into the module's words, not a copy, so those words must outlive it.
  mPhis.push_back({R.id, Variable, operands});
  if (R.type->kind == SPVTypeKind::Pointer || R.type->kind == SPVTypeKind::PhysicalPointer)
    joinPointerLayouts(R.id, operands);
  Value *V = loadComposite(R.typeId, Variable->getAddress(), PointerLayout());
  return setValue(R.id, createValueOperand(V, R));
}

//===----------------------------------------------------------------------===//
// Ends of invocations and functions
//===----------------------------------------------------------------------===//

void SPVCodegen::emitKill() {
  // A demoted invocation carries on as a helper. Without that feature a kill with a condition that
  // is true takes its place.
  if (zgpu::getTargetFeatureFlag(zgpu::ChipFlag::ZF_SUPPORTS_DEMOTE))
    generateDemote(mCGHelper, getHelperInvocationGlobal(mCGHelper));
  else
    generateKill(mCGHelper, ConstantInt::getTrue(mCGHelper.getContext()));
  // Inside a construct control goes on to the merge block, and mKillsJoin records that. Outside of
  // one it goes to the exit.
  BasicBlock *Merge = mCGHelper.mCurrentMergeBB;
  mKillsJoin |= Merge != nullptr;
  mCGHelper.createBranch(Merge ? Merge : mCGHelper.mCurrentExitBB);
}

void SPVCodegen::emitReturnValue(uint32_t valueId) {
  // The type id of a function is that of its return value, as the assertion below relies on.
  const uint32_t TypeId = getTypeIdOf(mCurrentFunctionId);
  const SPVTypeRecord &Type = getType(TypeId);
  assert(TypeId == getTypeIdOf(valueId) && "a function returns a value of another type");
  // Such a result is written through the first LLVM argument, so the function's own arguments come
  // after it. Buffer pointers have a stored form of their own.
  if (returnsThroughPointer(Type)) {
    Value *Result = mCGHelper.mCurrentFunction->getArg(0);
    if (isBufferPointerType(&Type))
      storeAsVkPointer(mCGHelper, getIdOperand(valueId), Result);
    else
      storeTypedValue(TypeId, Result, getWholeValue(valueId), PointerLayout());
    return mCGHelper.createBranch(mCGHelper.mCurrentExitBB);
  }
  if (Type.kind != SPVTypeKind::Pointer && Type.kind != SPVTypeKind::PhysicalPointer)
    return mCGHelper.generateReturn(getIdOperand(valueId));
  // Pointers are returned in the form that getCarriedPointer gives, not as their plain operand.
  mCGHelper.generateReturn(mCGHelper.createOperand(LLVMOperand(getCarriedPointer(valueId)), 0));
}

} // namespace zcc
