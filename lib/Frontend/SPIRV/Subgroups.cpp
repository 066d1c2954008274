//===- Subgroups.cpp - What the invocations of a subgroup do together -------===//
//
// Each operation is a call for each component of its value. Truth values travel as
// integers.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Frontend/Builder/BuiltInInputs.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/Marks.h"
#include "Frontend/Builder/MetaInfo.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/SPIRV/SPVCodegen.h"

using namespace llvm;
using namespace zgpu::Intrinsic;
using zgpu::ChipFlag;
using zgpu::getTargetFeatureFlag;

namespace zcc {

// Turns subgroup instructions into calls of the chip's intrinsics. visitSubgroupInst strips the
// result header and the scope, and emitSubgroupOperation chooses an emitter by opcode. Broadcasts,
// shuffles, quad reads and reductions take their components from getSubgroupValue, replace them
// one by one in the record and pass it to createSubgroupResult, which restores truth values and
// width. Votes and ballots build their operands directly, and some leave their calls in
// mPerWaveStores or mBallotCalls. A null operand travels back to visitSubgroupInst as a failure.
static constexpr uint32_t ScopeSubgroup = 3;

/// The older instructions have no scope; their scope is the subgroup.
static bool hasScope(uint32_t Opcode) {
  // The core instructions are numbered up to OpGroupNonUniformQuadSwap. The rotation has a later
  // number but carries a scope all the same, while the quad votes behind it begin with their
  // predicate.
  return Opcode <= OpGroupNonUniformQuadSwap || Opcode == OpGroupNonUniformRotateKHR;
}

bool SPVCodegen::visitSubgroupInst(SPVWords operands, uint32_t opcode) {
  const SPVResult R = readResultHeader(operands);
  if (hasScope(opcode)) {
    const bool scopeSubgroup = getConstantValue(operands[0]) == ScopeSubgroup;
    assert(scopeSubgroup && "workgroup scope operations are not supported");
    // From here on operands[0] is the first real operand for both kinds of instruction, and the
    // emitters count on that.
    operands = operands.drop_front();
  }
  if (zgpu::getTargetFeatureFlag(zgpu::ChipFlag::ZF_SUPPORTS_TILED_RASTERIZATION))
    emitDisableTiledWorkItemRasterization(mCGHelper);
  applyFloatControls(R.id, R.typeId);
  // Null stands for an opcode that no emitter knows and also for a limit that
  // emitSubgroupArithmetic has reported.
  Operand *Result = emitSubgroupOperation(R, opcode, operands);
  if (!Result)
    return reportUnsupportedInstruction(opcode);
  // Only operations that were generated mark the module. Asking again finds the same entry, so
  // their number doesn't matter.
  getModule()->getOrInsertNamedMetadata(zgpu::ModuleName::HasSubgroup);
  return setValue(R.id, Result);
}

Operand *SPVCodegen::emitSubgroupOperation(const SPVResult &R, uint32_t opcode, SPVWords operands) {
  switch (opcode) {
  case OpGroupNonUniformElect:
    mCGHelper.mShaderFlags |= ShaderFlag::HasPreservedCondition;
    return mCGHelper.createOperand(
        LLVMOperand(mCGHelper.callIntrinsic(zgpu_subgroup_getone, {}, {})), R.flags);
  case OpGroupNonUniformAll:
  case OpGroupNonUniformAny:
  case OpSubgroupAllKHR:
  case OpSubgroupAnyKHR: {
    // The core instruction and its older extension form differ only in the scope, which is gone by
    // now, so they share a case.
    const bool IsAll = opcode == OpGroupNonUniformAll || opcode == OpSubgroupAllKHR;
    Value *V = mCGHelper.callIntrinsic(IsAll ? zgpu_subgroup_ball : zgpu_subgroup_bany, {},
                                       getCondition(operands[0]));
    return mCGHelper.createOperand(LLVMOperand(V), R.flags);
  }
  case OpGroupNonUniformAllEqual:
  case OpSubgroupAllEqualKHR:
    return emitSubgroupAllEqual(R, operands[0]);
  case OpGroupNonUniformBroadcast:
  case OpGroupNonUniformBroadcastFirst:
  case OpSubgroupFirstInvocationKHR:
  case OpSubgroupReadInvocationKHR:
    return emitSubgroupBroadcast(R, opcode, operands);
  case OpGroupNonUniformBallot:
  case OpSubgroupBallotKHR:
    return emitSubgroupBallot(R, operands[0]);
  case OpGroupNonUniformInverseBallot:
  case OpGroupNonUniformBallotBitExtract:
    return emitSubgroupBallotBit(R, opcode, operands);
  case OpGroupNonUniformBallotBitCount:
    return emitSubgroupBallotBitCount(R, operands);
  case OpGroupNonUniformBallotFindLSB:
  case OpGroupNonUniformBallotFindMSB:
    return emitSubgroupBallotFind(R, opcode, operands[0]);
  case OpGroupNonUniformShuffle:
  case OpGroupNonUniformShuffleXor:
  case OpGroupNonUniformShuffleUp:
  case OpGroupNonUniformShuffleDown:
  case OpGroupNonUniformRotateKHR:
    return emitSubgroupShuffle(R, opcode, operands);
  case OpGroupNonUniformQuadBroadcast:
  case OpGroupNonUniformQuadSwap:
    return emitSubgroupQuad(R, opcode, operands);
  case OpGroupNonUniformQuadAllKHR:
  case OpGroupNonUniformQuadAnyKHR:
    return emitSubgroupQuadAllAny(R, opcode, operands[0]);
  // Whatever isn't listed above is looked up in the table of reductions. A new opcode needs a case
  // here or a row there, otherwise it is refused.
  default:
    return emitSubgroupArithmetic(R, opcode, operands);
  }
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

/// The components as the calls take them: truth values as i32, bytes with clean upper bits.
LLVMOperand SPVCodegen::getSubgroupValue(uint32_t id) {
  assert(getShape(getTypeIdOf(id)).second > 0 && "a subgroup shares numbers and truth values");
  Operand *O = getIdOperand(id);
  LLVMOperand Record = mCGHelper.getOperandValue(O);
  assert(Record.mSize > 0 && "src operand is expected");
  // Without this, leftovers above the low eight bits would reach the calls as part of the number.
  if (O->getWidth() == E_WIDTH_QUARTER)
    mask8BitValues(mCGHelper, O, Record, O->isInt());
  // Sign extension makes true 0xFFFFFFFF and false 0, so bitwise operations on the words agree
  // with logical ones. The neutral values in Reductions rely on this.
  if (getScalarType(getTypeOf(id)).kind == SPVTypeKind::Bool)
    for (int I = 0; I != Record.mSize; ++I)
      Record.mValues[I] = mCGHelper.createCast(
          Instruction::SExt, mCGHelper.convertToBool(Record.mValues[I]), mCGHelper.mInt32Ty);
  Record.mMap = nullptr;
  return Record;
}

/// Back to truth values, and to the width of the result.
Operand *SPVCodegen::createSubgroupResult(const SPVResult &R, LLVMOperand Record) {
  const SPVTypeRecord &Scalar = getScalarType(*R.type);
  assert(Record.mValues[0]->getType()->isFloatingPointTy() == (Scalar.kind == SPVTypeKind::Float) &&
         "the result is of another kind than the instruction says");
  // Done before the width is looked at, since truth values need no conversion of precision.
  if (Scalar.kind == SPVTypeKind::Bool)
    for (int I = 0; I != Record.mSize; ++I)
      Record.mValues[I] = mCGHelper.convertToBool(Record.mValues[I]);
  const unsigned Bits = Record.mValues[0]->getType()->getScalarSizeInBits();
  // Only the choice between 16 and 32 bits is open. A 32-bit value for a relaxed result is
  // converted, a 16-bit one is left alone; bytes and 64-bit numbers pass unchanged.
  const bool HasRightWidth = Scalar.kind == SPVTypeKind::Bool || Scalar.data1 == 8 || Bits == 64 ||
                             (Bits == 16) == R.isRelaxed();
  if (!HasRightWidth)
    convertOperandPrecision(mCGHelper, Record, R.isRelaxed(), Scalar.kind == SPVTypeKind::Int);
  return mCGHelper.createOperand(Record, R.flags);
}

// The input is declared on first need and marked as used. Callers get an i32, zero-extended
// because the number of an invocation is never negative.
Value *SPVCodegen::getSubgroupInvocation() {
  Symbol *Sym = declareSubgroupLocalInvocationId(mCGHelper, mSymbolManager);
  markUsed(Sym);
  Value *V = mCGHelper.getOperandAsValue(Sym->operand);
  return V->getType()->isIntegerTy(32)
             ? V
             : mCGHelper.createCast(Instruction::ZExt, V, mCGHelper.mInt32Ty);
}

//===----------------------------------------------------------------------===//
// Votes
//===----------------------------------------------------------------------===//

/// One invocation stores its value in a register that the whole wave shares, and all compare.
Operand *SPVCodegen::emitSubgroupAllEqual(const SPVResult &R, uint32_t valueId) {
  const SPVTypeRecord &Scalar = getScalarType(getTypeOf(valueId));
  const LLVMOperand Record = getSubgroupValue(valueId);
  Value *Result = nullptr;
  // The first condition becomes the result itself, later ones are joined to it, so no constant
  // true is needed at the start.
  auto And = [&](Value *V) {
    Result = Result ? mCGHelper.createBinaryOp(Instruction::And, Result, V) : V;
  };

  // Truth values need no shared register: they are equal when all invocations hold true or none
  // does. With 1, 1, 0 neither holds, with 0, 0, 0 the second does.
  if (Scalar.kind == SPVTypeKind::Bool) {
    for (int I = 0; I != Record.mSize; ++I) {
      Value *All = createPreservedCondition(
          mCGHelper, mCGHelper.callIntrinsic(zgpu_ball, {}, Record.mValues[I]));
      Value *AnyOne = createPreservedCondition(
          mCGHelper, mCGHelper.callIntrinsic(zgpu_bany, {}, Record.mValues[I]));
      And(mCGHelper.createBinaryOp(Instruction::Or, All, mCGHelper.convertToBool(AnyOne, true)));
    }
    noteCurrentBlock();
    return mCGHelper.createOperand(LLVMOperand(Result), R.flags);
  }

  // Numbers of 64 bits are compared by their halves.
  SmallVector<Value *, 8> Words;
  // A vector of three 64-bit integers becomes six words here, so the number of words can exceed
  // the number of components.
  for (int I = 0; I != Record.mSize; ++I) {
    if (!Record.mValues[I]->getType()->isIntegerTy(64)) {
      Words.push_back(Record.mValues[I]);
      continue;
    }
    Value *Halves =
        mCGHelper.createCast(Instruction::BitCast, Record.mValues[I], mCGHelper.mInt32x2Ty);
    Words.push_back(mCGHelper.createExtractElement(Halves, 0));
    Words.push_back(mCGHelper.createExtractElement(Halves, 1));
  }
  // Asked once, ahead of the loop, so that a single invocation supplies all parts of the value.
  Value *IsFirst = mCGHelper.callIntrinsic(zgpu_getone, {}, {});
  // The words come from components of one value and have one type, so the first speaks for all.
  const bool IsFloat = Words[0]->getType()->isFloatingPointTy();
  // Six words make two rounds, one with the words 0 to 3 and one with 4 and 5. Each round has its
  // own global and its own load.
  for (size_t Start = 0; Start < Words.size(); Start += 4) {
    const ArrayRef<Value *> Part =
        makeArrayRef(Words).slice(Start, std::min<size_t>(4, Words.size() - Start));
    LLVMOperand PartRecord;
    for (unsigned I = 0; I != Part.size(); ++I)
      PartRecord.set(I, Part[I]);
    Value *V = mCGHelper.gatherVector(PartRecord, Part.size());
    constexpr unsigned WaveRegisterSpace = 5;
    // Each use of the instruction creates new globals. LLVM appends a number when a name is taken,
    // so the uses don't collide.
    auto *Shared = new GlobalVariable(
        *getModule(), V->getType(), false, GlobalValue::InternalLinkage,
        Constant::getNullValue(V->getType()), "SubgroupAllEqualUgpr" + Twine(Start / 4), nullptr,
        GlobalValue::NotThreadLocal, WaveRegisterSpace);
    // The store must precede the load below, which reads what the chosen invocation wrote. The
    // call is also remembered in mPerWaveStores.
    mPerWaveStores.push_back(mCGHelper.callIntrinsic(
        IsFloat ? zgpu_subgroup_fstore_perwave : zgpu_subgroup_istore_perwave,
        {Shared->getType(), V->getType()}, {Shared, IsFirst, V}));
    const LLVMOperand First = mCGHelper.scatterVector(mCGHelper.createLoad(Shared));
    // The ordered comparison is false for NaN, so a value that contains one doesn't even equal
    // itself and the vote fails. Positive and negative zero count as equal.
    for (unsigned I = 0; I != Part.size(); ++I)
      And(mCGHelper.createCmp(IsFloat ? CmpInst::FCMP_OEQ : CmpInst::ICMP_EQ, Part[I],
                              First.mValues[I]));
  }
  // So far each invocation knows only about itself. If 5 is shared and the values are 5, 5, 7, the
  // third one finds a difference, and this second vote makes the answer false for all.
  Result = mCGHelper.createCast(Instruction::ZExt, Result, mCGHelper.mInt32Ty);
  Result = createPreservedCondition(mCGHelper, mCGHelper.callIntrinsic(zgpu_ball, {}, Result));
  noteCurrentBlock();
  return mCGHelper.createOperand(LLVMOperand(Result), R.flags);
}

Operand *SPVCodegen::emitSubgroupBallot(const SPVResult &R, uint32_t predicateId) {
  CallInst *Ballot = mCGHelper.callIntrinsic(zgpu_subgroup_ballot, {}, getCondition(predicateId));
  // The call is remembered in mBallotCalls as well, besides becoming the value of R.id.
  mBallotCalls.push_back(Ballot);
  return createValueOperand(Ballot, R);
}

//===----------------------------------------------------------------------===//
// Masks of invocations
//===----------------------------------------------------------------------===//

/// The four words of a mask. Relaxed operations leave their lower halves.
Value *SPVCodegen::getBallot(uint32_t id) {
  Value *V = mCGHelper.getOperandAsValue(getIdOperand(id));
  // The words must be extended with zeros. A half of 0x8000 becomes 0x00008000; with its sign
  // spread it would be 0xFFFF8000 and name the invocations 16 to 31 too.
  if (V->getType()->getScalarType()->isIntegerTy(16))
    V = castTo(V, mCGHelper.mInt32x4Ty, /*isSigned=*/false);
  assert(V->getType() == mCGHelper.mInt32x4Ty &&
         "Value must be a unsigned vec4 of 32 bit integer type");
  return V;
}

Operand *SPVCodegen::emitSubgroupBallotBit(const SPVResult &R, uint32_t opcode, SPVWords operands) {
  const bool IsInverse = opcode == OpGroupNonUniformInverseBallot;
  Value *Ballot = getBallot(operands[0]);
  // The inverse ballot asks about the calling invocation and has no second operand, so operands[1]
  // may only be read for the bit extraction.
  Value *Index = IsInverse ? getSubgroupInvocation() : getIndexValue(operands[1]);
  Value *V = mCGHelper.callIntrinsic(IsInverse ? zgpu_sub_group_inverse_ballot
                                               : zgpu_sub_group_ballot_bit_extract,
                                     {}, {Ballot, Index});
  return mCGHelper.createOperand(LLVMOperand(V), R.flags);
}

// The numbers are SPIR-V's group operations as they stand in the instruction. They are handed to
// the bit count and select a row of Calls in emitSubgroupArithmetic, so their order is fixed.
enum GroupOperation : uint32_t { Reduce, InclusiveScan, ExclusiveScan, ClusteredReduce };

Operand *SPVCodegen::emitSubgroupBallotBitCount(const SPVResult &R, SPVWords operands) {
  const uint32_t Operation = operands[0];
  // A reduction counts the whole ballot and needs no mask, so it stays undefined unless a scan
  // replaces it.
  Value *Mask = UndefValue::get(mCGHelper.mInt32x4Ty);
  if (Operation == InclusiveScan || Operation == ExclusiveScan) {
    constexpr unsigned LeMask = 58, LtMask = 59;
    // An inclusive scan counts the own bit, an exclusive one doesn't. If all bits are set,
    // invocation 5 gets 6 from the bits 0 to 5 and 5 from the bits 0 to 4.
    Symbol *Sym = declareSubgroupMask(mCGHelper, mSymbolManager,
                                      Operation == InclusiveScan ? LeMask : LtMask);
    markUsed(Sym);
    Mask = mCGHelper.getOperandAsValue(Sym->operand);
  }
  Value *Count = mCGHelper.callIntrinsic(
      zgpu_sub_group_ballot_bit_count, {},
      {getBallot(operands[1]), ConstantInt::get(mCGHelper.mInt32Ty, Operation),
       ConstantInt::get(mCGHelper.mInt32Ty, getSubgroupSize(mCGHelper)), Mask});
  return narrowFor(R, createCountOperand(R, Count));
}

Operand *SPVCodegen::emitSubgroupBallotFind(const SPVResult &R, uint32_t opcode, uint32_t valueId) {
  // For a mask of 12, with the bits 2 and 3 set, the lowest is 2 and the highest 3. The size of
  // the subgroup goes along as a constant, as in the bit count.
  Value *Bit = mCGHelper.callIntrinsic(
      opcode == OpGroupNonUniformBallotFindLSB ? zgpu_sub_group_ballot_lsb
                                               : zgpu_sub_group_ballot_msb,
      {}, {getBallot(valueId), ConstantInt::get(mCGHelper.mInt32Ty, getSubgroupSize(mCGHelper))});
  return narrowFor(R, createCountOperand(R, Bit));
}

//===----------------------------------------------------------------------===//
// Values of other invocations
//===----------------------------------------------------------------------===//

Operand *SPVCodegen::emitSubgroupBroadcast(const SPVResult &R, uint32_t opcode, SPVWords operands) {
  const bool IsFirst =
      opcode == OpGroupNonUniformBroadcastFirst || opcode == OpSubgroupFirstInvocationKHR;
  LLVMOperand Record = getSubgroupValue(operands[0]);
  const bool IsFloat = Record.mValues[0]->getType()->isFloatingPointTy();
  // Reading from the first invocation takes no index, so operands[1] doesn't exist then. Otherwise
  // index and invocation are made once and serve all components.
  Value *Index = IsFirst ? nullptr : getIndexValue(operands[1]);
  Value *Invocation = IsFirst ? nullptr : getSubgroupInvocation();
  for (int I = 0; I != Record.mSize; ++I) {
    // A reference, so that the result of the call replaces the component in the record.
    Value *&V = Record.mValues[I];
    if (IsFirst)
      V = mCGHelper.callIntrinsic(IsFloat ? zgpu_sub_group_broadcast_first_float
                                          : zgpu_sub_group_broadcast_first_int,
                                  V->getType(), V);
    else
      V = mCGHelper.callIntrinsic(IsFloat ? zgpu_sub_group_broadcast_float
                                          : zgpu_sub_group_broadcast_int,
                                  V->getType(), {V, Index, Invocation});
  }
  return createSubgroupResult(R, Record);
}

// The values go into the calls as constants and must keep their numbers: 0 and 1, then 3, 4 and 5.
// There is no 2.
enum ShuffleMode : uint32_t { Up, Down, Rotate = 3, Xor, Index };

// Mode decides how Selector is read: as a distance for Up, Down and Rotate, as a mask for Xor, as
// the number of an invocation for Index. A ClusterCode of 0 means no cluster.
Value *SPVCodegen::shuffle(Value *V, Value *Selector, uint32_t Mode, uint32_t ClusterCode) {
  llvm::Type *Ty = V->getType();
  return mCGHelper.callIntrinsic(
      Ty->isFloatingPointTy() ? zgpu_subgroup_fshuffle : zgpu_subgroup_ishuffle,
      {Ty, Ty, Ty, mCGHelper.mInt32Ty},
      {V, Selector, ConstantInt::get(mCGHelper.mInt32Ty, ClusterCode), V,
       ConstantInt::get(mCGHelper.mInt32Ty, Mode), getSubgroupInvocation()});
}

Operand *SPVCodegen::emitSubgroupShuffle(const SPVResult &R, uint32_t opcode, SPVWords operands) {
  // The dispatcher sends five opcodes here, so the last branch stands for
  // OpGroupNonUniformShuffle.
  uint32_t Mode = opcode == OpGroupNonUniformShuffleUp     ? uint32_t(Up)
                  : opcode == OpGroupNonUniformShuffleDown ? uint32_t(Down)
                  : opcode == OpGroupNonUniformRotateKHR   ? uint32_t(Rotate)
                  : opcode == OpGroupNonUniformShuffleXor  ? uint32_t(Xor)
                                                           : uint32_t(Index);
  LLVMOperand Record = getSubgroupValue(operands[0]);
  Value *Selector = getIndexValue(operands[1]), *Invocation = getSubgroupInvocation();
  uint32_t ClusterCode = 0;
  // The size of the cluster is optional for a rotation. Without it the whole subgroup rotates and
  // the code stays 0.
  if (opcode == OpGroupNonUniformRotateKHR && operands.size() > 2) {
    const uint64_t Size = getConstantValue(operands[2]);
    assert(Size > 0 && "a cluster without invocations");
    if (Size == 4 || Size == 8) {
      // Clusters of four get code 1, clusters of eight get code 2, and Mode remains Rotate.
      ClusterCode = Size / 4;
    } else { // lane / n * n + (lane % n + delta) % n
      Value *N = ConstantInt::get(mCGHelper.mInt32Ty, Size);
      auto Op = [&](Instruction::BinaryOps Code, Value *A, Value *B) {
        return mCGHelper.createBinaryOp(Code, A, B);
      };
      // With n = 16, lane 18 and a distance of 15, Start is 16 and Place is 2 + 15 = 17, which
      // wraps to 1. The source is lane 17, in the same cluster.
      Value *Start = Op(Instruction::Mul, Op(Instruction::UDiv, Invocation, N), N);
      Value *Place = Op(Instruction::Add, Op(Instruction::URem, Invocation, N), Selector);
      Selector = Op(Instruction::Add, Start, Op(Instruction::URem, Place, N));
      // Selector now names the source lane itself, so the call must no longer add a distance to
      // it.
      Mode = Index;
    }
  }
  for (int I = 0; I != Record.mSize; ++I)
    Record.mValues[I] = shuffle(Record.mValues[I], Selector, Mode, ClusterCode);
  return createSubgroupResult(R, Record);
}

/// From the neighbour in a direction: across, down, diagonally.
Value *SPVCodegen::swapInQuad(Value *V, Value *Direction) {
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_MOVS_WITH_LANE_ID))
    return mCGHelper.callIntrinsic(V->getType()->isFloatingPointTy() ? zgpu_subgroup_fquadswap
                                                                     : zgpu_subgroup_iquadswap,
                                   V->getType(), {V, Direction});
  // The lanes of a quad differ in their two low bits. The directions 0, 1, 2 become the masks 1,
  // 2, 3: lane 6 with direction 1 reads from 6 ^ 2 = 4.
  return shuffle(V, mCGHelper.createBinaryOp(Instruction::Add, Direction, mCGHelper.mConstI32One),
                 Xor, 0);
}

Value *SPVCodegen::readFromQuad(Value *V, Value *Place) {
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_MOVS_WITH_LANE_ID))
    return mCGHelper.callIntrinsic(V->getType()->isFloatingPointTy() ? zgpu_subgroup_fquadbroadcast
                                                                     : zgpu_subgroup_iquadbroadcast,
                                   V->getType(), {V, Place});
  // Clearing the two low bits gives the first lane of the quad, and Place, from 0 to 3, fills them
  // again. Lane 6 with place 3 reads from 4 | 3 = 7.
  Value *First = mCGHelper.createBinaryOp(Instruction::And, getSubgroupInvocation(),
                                          ConstantInt::getSigned(mCGHelper.mInt32Ty, -4));
  return shuffle(V, mCGHelper.createBinaryOp(Instruction::Or, First, Place), Index, 0);
}

Operand *SPVCodegen::emitSubgroupQuad(const SPVResult &R, uint32_t opcode, SPVWords operands) {
  const bool IsSwap = opcode == OpGroupNonUniformQuadSwap;
  LLVMOperand Record = getSubgroupValue(operands[0]);
  // One selector serves all components: a direction for the swap, a place within the quad for the
  // broadcast.
  Value *Selector = getIndexValue(operands[1]);
  for (int I = 0; I != Record.mSize; ++I) {
    Value *&V = Record.mValues[I];
    V = IsSwap ? swapInQuad(V, Selector) : readFromQuad(V, Selector);
  }
  return createSubgroupResult(R, Record);
}

Operand *SPVCodegen::emitSubgroupQuadAllAny(const SPVResult &R, uint32_t opcode,
                                            uint32_t predicateId) {
  // The swaps take numbers, so the predicate travels as 0 or -1. With these two values the bitwise
  // operation gives the logical answer, which createSubgroupResult turns back into a truth value.
  Value *V = mCGHelper.createCast(Instruction::SExt, getCondition(predicateId), mCGHelper.mInt32Ty);
  const auto Code = opcode == OpGroupNonUniformQuadAllKHR ? Instruction::And : Instruction::Or;
  Value *Result = V;
  // The own value and those of the three neighbours make up the quad, so all four lanes reach the
  // same answer. Each swap starts from the own predicate V, not from the partial result.
  for (unsigned Direction = 0; Direction != 3; ++Direction)
    Result = mCGHelper.createBinaryOp(
        Code, Result, swapInQuad(V, ConstantInt::get(mCGHelper.mInt32Ty, Direction)));
  return createSubgroupResult(R, LLVMOperand(Result));
}

//===----------------------------------------------------------------------===//
// Reductions and scans
//===----------------------------------------------------------------------===//

namespace {
// What a reduction starts from: the value that leaves the other operand as it is. For a minimum
// this is the largest number, for a maximum the smallest.
enum Identity { Zero, One, AllOnes, SignedMax, SignedMin, Infinity, MinusInfinity };
struct ReductionRow {
  uint32_t Opcode;
  uint32_t Code; ///< of the intrinsics
  Identity Neutral;
};
} // namespace

// Integer and floating-point rows may share a code, as with 3 and 5, because they go to different
// intrinsics. Signed and unsigned minimum and maximum need codes of their own. The logical AND
// starts from all ones since true arrives as 0xFFFFFFFF.
static constexpr ReductionRow Reductions[] = {
    {OpGroupNonUniformIAdd, 0, Zero},          {OpGroupNonUniformFAdd, 0, Zero},
    {OpGroupNonUniformIMul, 1, One},           {OpGroupNonUniformFMul, 1, One},
    {OpGroupNonUniformSMin, 2, SignedMax},     {OpGroupNonUniformUMin, 3, AllOnes},
    {OpGroupNonUniformFMin, 3, Infinity},      {OpGroupNonUniformSMax, 4, SignedMin},
    {OpGroupNonUniformUMax, 5, Zero},          {OpGroupNonUniformFMax, 5, MinusInfinity},
    {OpGroupNonUniformBitwiseAnd, 6, AllOnes}, {OpGroupNonUniformBitwiseOr, 7, Zero},
    {OpGroupNonUniformBitwiseXor, 8, Zero},    {OpGroupNonUniformLogicalAnd, 9, AllOnes},
    {OpGroupNonUniformLogicalOr, 10, Zero},    {OpGroupNonUniformLogicalXor, 11, Zero}};

/// Bytes live in registers of 16 bits, but have the limits of bytes.
static Constant *getIdentity(Identity Neutral, llvm::Type *Ty, bool IsByte) {
  if (Ty->isFloatingPointTy())
    switch (Neutral) {
    case Infinity:
    case MinusInfinity:
      // Positive infinity for a minimum, negative infinity for a maximum.
      return ConstantFP::getInfinity(Ty, Neutral == MinusInfinity);
    default:
      return ConstantFP::get(Ty, Neutral == One ? 1.0 : 0.0);
    }
  const unsigned Width = IsByte ? 8 : Ty->getIntegerBitWidth();
  // One gives 1 here and the rest start as 0. Zero keeps that, the other three are replaced below.
  APInt V(Width, Neutral == One);
  if (Neutral == AllOnes)
    V = APInt::getAllOnes(Width);
  else if (Neutral == SignedMax)
    V = APInt::getSignedMaxValue(Width);
  else if (Neutral == SignedMin)
    V = APInt::getSignedMinValue(Width);
  // A byte's limit is spread over its register: the signed minimum 0x80 becomes 0xFF80, still
  // -128, and the maximum 0x7F stays 127. For other numbers the width already fits.
  return ConstantInt::get(Ty, V.sextOrSelf(Ty->getIntegerBitWidth()));
}

Operand *SPVCodegen::emitSubgroupArithmetic(const SPVResult &R, uint32_t opcode,
                                            SPVWords operands) {
  const ReductionRow *Row =
      find_if(Reductions, [&](const ReductionRow &R) { return R.Opcode == opcode; });
  // Nothing has been generated yet, so the caller can refuse the instruction.
  if (Row == std::end(Reductions))
    return nullptr;
  // Rows follow GroupOperation, the columns are integer and floating point.
  static constexpr unsigned Calls[][2] = {
      {zgpu_subgroup_reduce_int, zgpu_subgroup_reduce_float},
      {zgpu_subgroup_inclusive_int, zgpu_subgroup_inclusive_float},
      {zgpu_subgroup_exclusive_int, zgpu_subgroup_exclusive_float},
      {zgpu_subgroup_clustered_int, zgpu_subgroup_clustered_float}};
  const uint32_t Operation = operands[0], ValueId = operands[1];
  // Must come before Calls is indexed, which has no row beyond ClusteredReduce.
  if (Operation > ClusteredReduce) {
    reportLimit("partitioned subgroup operations are not supported");
    return nullptr;
  }
  assert((Operation != ClusteredReduce || isPowerOf2_64(getConstantValue(operands[2]))) &&
         "a cluster has 1, 2, 4 or more invocations");
  LLVMOperand Record = getSubgroupValue(ValueId);
  // Relaxed numbers can add up to more than 16 bits hold.
  if (Operand *O = getIdOperand(ValueId), *Fitting = R.isRelaxed() ? O : fitTo(R, O);
      Fitting != O) {
    // Another operand means that the record above is out of date. Two invocations with 40000 each
    // add up to 80000, past the 65535 of 16 bits, so the wider values are taken.
    Record = mCGHelper.getOperandValue(Fitting);
    Record.mMap = nullptr;
  }
  // The width is judged only now, because fitting the operand may have changed it. Such a chip
  // gets neither 64-bit integers nor clusters; both end with a message and null.
  if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_ADVANCED_SUBGROUP_ARITHMETIC)) {
    const bool Is64Bit = Record.mValues[0]->getType()->isIntegerTy(64);
    if (Is64Bit || Operation == ClusteredReduce) {
      reportLimit(Is64Bit ? "the GPU has no subgroup operations for 64-bit numbers"
                          : "the GPU has no subgroup operations for clusters");
      return nullptr;
    }
  }
  const bool IsByte = getScalarType(*R.type).data1 == 8 && R.flags & TypeFlag::Bits8;
  const bool IsSigned = opcode == OpGroupNonUniformSMin || opcode == OpGroupNonUniformSMax;
  for (int I = 0; I != Record.mSize; ++I) {
    Value *&V = Record.mValues[I];
    // getSubgroupValue has cleared the upper bits, so -1 arrives as 255 and would lose a signed
    // minimum against 1. Its sign is restored before the comparison.
    if (IsByte && IsSigned)
      V = normalize8BitValue(mCGHelper, V, false);
    llvm::Type *Ty = V->getType();
    // The neutral value takes the type that V has after the step above, because the call is
    // overloaded on one type for both.
    SmallVector<Value *, 4> Arguments{ConstantInt::get(mCGHelper.mInt32Ty, Row->Code),
                                      getIdentity(Row->Neutral, Ty, IsByte), V};
    // Only the clustered calls have this last argument, the size of the cluster.
    if (Operation == ClusteredReduce)
      Arguments.push_back(getIndexValue(operands[2]));
    V = mCGHelper.callIntrinsic(Calls[Operation][Ty->isFloatingPointTy()], Ty, Arguments);
    // The register has room for more than a byte: 200 + 100 gives 300, which has to wrap to 44.
    // The sign of the result type decides how the upper bits are filled.
    if (IsByte)
      V = normalize8BitValue(mCGHelper, V, R.flags & TypeFlag::Unsigned);
  }
  return createSubgroupResult(R, Record);
}

} // namespace zcc
