//===- SpecConstantOps.cpp - Operations on specialization constants --------===//
//
// The result lies in a global. The operation is an ordinary instruction in the shader's
// first block, so that it sees the driver's values. Integers and booleans are also
// computed here, with the values of this request, for whoever needs a number.
//
//===----------------------------------------------------------------------===//

#include "Frontend/SPIRV/SPVCodegen.h"

using namespace llvm;

namespace zcc {

// Runs each operation along two paths that share the id of the result. generateSpecConstantOp
// rebuilds the words of a plain instruction, generateInnerOperation hands them to the visitor of
// their category, and foldConstantOp then tries the same with numbers. Folding works on flat lists
// with one optional number for each scalar inside a value, and countParts and countPartsBefore
// translate types and indices into places in these lists. What is known lands in mConstantValues
// or mFoldedComposites, where getFoldedParts finds it when a later operation names the id.
static uint64_t extendByType(const APInt &V, const SPVTypeRecord &Type) {
  // The map holds 64-bit numbers, so the sign has to be spread here: eight bits 0xFF become -1 for
  // a signed type and 255 for an unsigned one.
  return Type.kind == SPVTypeKind::Int && Type.data2 ? V.getSExtValue() : V.getZExtValue();
}

bool SPVCodegen::generateSpecConstantOp(SPVWords operands) {
  SPVWords Rest = operands;
  const SPVResult R = readResultHeader(Rest);
  const uint32_t Inner = Rest[0];
  Rest = Rest.drop_front();

  Symbol *Sym;
  Operand *Variable = createSpecConstantVariable(R, Sym);
  // The visitors expect type, result id and operands in a row, as in an instruction of its own, so
  // the inner opcode is left out.
  SmallVector<uint32_t, 8> Words{R.typeId, R.id};
  Words.append(Rest.begin(), Rest.end());
  if (!generateInnerOperation(Inner, Words))
    return reportUnsupportedInstruction(Inner);
  // The visitor has bound R.id to the computed value. It must be stored before setValue binds the
  // id to the variable, or the global would be filled from itself.
  storeTypedValue(R.typeId, Variable->getAddress(), getWholeValue(R.id), PointerLayout());
  setValue(R.id, Variable);

  // An empty list only means that no number is known. The instruction has been generated, so that
  // still counts as success.
  const FoldedParts Parts = foldConstantOp(Inner, R, Rest);
  if (Parts.empty())
    return true;
  // Floating-point scalars take this way too, since mConstantValues receives integers and truth
  // values only. Single parts of the list may be unknown.
  if (R.type->kind != SPVTypeKind::Int && R.type->kind != SPVTypeKind::Bool) {
    mFoldedComposites[R.id] = Parts;
    noteWorkgroupSize(R.id, {});
  } else if (Parts[0]) {
    mConstantValues[R.id] = *Parts[0];
    noteLocalSize(R.id, NoId);
  }
  return true;
}

// False means that the operation can't stand inside a specialization constant or that its visitor
// failed; the caller reports both alike. The comparisons of opcodes rely on SPIR-V's numbering
// within a category.
bool SPVCodegen::generateInnerOperation(uint32_t opcode, SPVWords operands) {
  const SPVOpcodeInfo *Info = findOpcodeInfo(opcode);
  if (!Info)
    return false;
  switch (Info->category) {
  case SPVOpcodeCategory::Memory:
    return opcode == OpAccessChain && generateAccessChain(operands, opcode);
  case SPVOpcodeCategory::Composite:
    return (opcode == OpVectorShuffle || opcode == OpCompositeExtract ||
            opcode == OpCompositeInsert) &&
           visitCompositeInst(operands, opcode);
  case SPVOpcodeCategory::Arithmetic:
    // Products of vectors and matrices are numbered behind OpFMod and are refused.
    return opcode <= OpFMod && visitArithmeticInst(operands, opcode);
  case SPVOpcodeCategory::Bit:
    return opcode <= OpNot && visitBitInst(operands, opcode);
  case SPVOpcodeCategory::RelationalAndLogical:
    // This range takes in OpSelect and the integer comparisons, but not the floating-point ones,
    // which come later.
    return opcode >= OpLogicalEqual && opcode <= OpSLessThanEqual &&
           visitRelationalInst(operands, opcode);
  case SPVOpcodeCategory::Conversion:
    return visitConversionInst(operands, opcode);
  default:
    return false;
  }
}

//===----------------------------------------------------------------------===//
// Folding
//===----------------------------------------------------------------------===//

/// V are the components of the operands.
static Optional<APInt> foldComponent(uint32_t opcode, const SPVTypeRecord &Type,
                                     ArrayRef<APInt> V) {
  // Type is the type of the result. The operands keep their own widths, which differ from it in
  // conversions and comparisons.
  const unsigned Width = Type.kind == SPVTypeKind::Bool ? 1 : Type.data1;
  const bool IsSigned = Type.kind == SPVTypeKind::Int && Type.data2;
  auto Finish = [&](const APInt &Result) -> Optional<APInt> {
    return IsSigned ? Result.sextOrTrunc(Width) : Result.zextOrTrunc(Width);
  };
  const APInt &A = V[0];
  // Constants are few; a missing operand was refused when the instruction was built.
  APInt B = V.size() > 1 ? V[1] : A;
  // The amount of a shift may have another width than the shifted value. An amount of 33 for 32
  // bits stays 33, and APInt then shifts everything out.
  const bool IsShift = opcode >= OpShiftRightLogical && opcode <= OpShiftLeftLogical;
  if (IsShift)
    B = B.zextOrTrunc(A.getBitWidth());
  // APInt must not divide by zero, so each division below asks this first.
  const bool DividesByZero = B.isZero();
  auto Truth = [&](bool Value) { return Optional<APInt>(APInt(1, Value)); };

  switch (opcode) {
  case OpSConvert:
    // The opcode decides how to extend, not the sign of the result type: 0xF0 widened to 32 bits
    // gives 0xFFFFFFF0 here and 0xF0 for OpUConvert.
    return Finish(A.sextOrTrunc(Width));
  case OpUConvert:
    return Finish(A.zextOrTrunc(Width));
  case OpSNegate:
    return Finish(-A);
  case OpNot:
    return Finish(~A);
  case OpIAdd:
    return Finish(A + B);
  case OpISub:
    return Finish(A - B);
  case OpIMul:
    return Finish(A * B);
  // A division by zero has no result. The dividend is as good as any.
  case OpUDiv:
    return Finish(DividesByZero ? A : A.udiv(B));
  case OpSDiv:
    return Finish(DividesByZero ? A : A.sdiv(B));
  case OpUMod:
    return Finish(DividesByZero ? A : A.urem(B));
  case OpSRem:
    return Finish(DividesByZero ? A : A.srem(B));
  case OpSMod: { // has the divisor's sign
    // For -7 and 3 srem leaves -1, whose sign differs from the divisor's, so 3 is added and the
    // result is 2. For 7 and -3 it is 1 - 3 = -2.
    const APInt Rest = DividesByZero ? A : A.srem(B);
    const bool HasOtherSign = !Rest.isZero() && Rest.isNegative() != B.isNegative();
    return Finish(HasOtherSign && !DividesByZero ? Rest + B : Rest);
  }
  case OpShiftRightLogical:
    return Finish(A.lshr(B));
  case OpShiftRightArithmetic:
    return Finish(A.ashr(B));
  case OpShiftLeftLogical:
    return Finish(A.shl(B));
  case OpBitwiseOr:
  case OpLogicalOr:
    return Finish(A | B);
  case OpBitwiseXor:
    return Finish(A ^ B);
  case OpBitwiseAnd:
  case OpLogicalAnd:
    return Finish(A & B);
  case OpLogicalNot:
    return Truth(A.isZero());
  case OpSelect:
    // Only conditions that are vectors come here; foldConstantOp settles a single condition
    // itself.
    return Finish(A.isZero() ? V[2] : B);
  case OpIEqual:
  case OpLogicalEqual:
    return Truth(A == B);
  case OpINotEqual:
  case OpLogicalNotEqual:
    return Truth(A != B);
  case OpUGreaterThan:
    return Truth(A.ugt(B));
  case OpSGreaterThan:
    return Truth(A.sgt(B));
  case OpUGreaterThanEqual:
    return Truth(A.uge(B));
  case OpSGreaterThanEqual:
    return Truth(A.sge(B));
  case OpULessThan:
    return Truth(A.ult(B));
  case OpSLessThan:
    return Truth(A.slt(B));
  case OpULessThanEqual:
    return Truth(A.ule(B));
  case OpSLessThanEqual:
    return Truth(A.sle(B));
  default:
    return None;
  }
}

/// How many numbers a value of the type has. Its elements have been counted: they aren't too many.
uint32_t SPVCodegen::countParts(uint32_t typeId) const {
  if (!mTypeManager.getLeafElementCount(typeId)) // empty structures may nest in any number
    return 0;
  const SPVTypeRecord &Type = getType(typeId);
  // A matrix of two columns with three rows has 2 * 3 = 6 parts.
  if (Type.kind == SPVTypeKind::Vector || Type.kind == SPVTypeKind::Matrix ||
      Type.kind == SPVTypeKind::Array)
    return Type.data2 * countParts(Type.data1);
  // A scalar counts as one, a structure only as the sum of its members.
  uint32_t Count = Type.kind != SPVTypeKind::Struct;
  for (const SPVStructMember &Member : Type.members)
    Count += countParts(Member.typeId);
  return Count;
}

// The list is as long as countParts says even when nothing is known, so that offsets into it stay
// valid. Results of earlier folding come first, then single numbers, then the constituents one
// after another.
SPVCodegen::FoldedParts SPVCodegen::getFoldedParts(uint32_t id) const {
  const uint32_t Count = countParts(getTypeIdOf(id));
  auto Folded = mFoldedComposites.find(id);
  if (Folded != mFoldedComposites.end())
    return Folded->second;
  auto Known = mConstantValues.find(id);
  if (Known != mConstantValues.end())
    return {Known->second};
  auto Constituents = mConstituents.find(id);
  // A null constant yields zeros, any other id without a record yields unknown parts. Values
  // without parts stop here and their constituents aren't visited.
  if (!Count || Constituents == mConstituents.end())
    return FoldedParts(Count, mNullConstants.count(id) ? Optional<uint64_t>(0) : None);
  FoldedParts Result;
  for (uint32_t Constituent : Constituents->second)
    Result.append(getFoldedParts(Constituent));
  return Result;
}

/// How many numbers stand in front of the part that the indices lead to.
uint32_t SPVCodegen::countPartsBefore(uint32_t typeId, SPVWords indices) const {
  // In a structure of a float and a vector of three, the indices 1, 2 skip the float (1) and two
  // components (2), which gives 3. Indices must lie within the type.
  uint32_t Count = 0;
  for (uint32_t Index : indices) {
    const SPVTypeRecord &Type = getType(typeId);
    if (Type.kind != SPVTypeKind::Struct) {
      typeId = Type.data1;
      Count += Index * countParts(typeId);
      continue;
    }
    for (uint32_t I = 0; I != Index; ++I)
      Count += countParts(Type.members[I].typeId);
    typeId = Type.members[Index].typeId;
  }
  return Count;
}

SPVCodegen::FoldedParts SPVCodegen::foldConstantOp(uint32_t opcode, const SPVResult &R,
                                                   SPVWords operands) {
  constexpr uint32_t MostParts = 1 << 16; // nobody takes a length out of a longer table
  // Behind what these read there are literals.
  const size_t NumIds = opcode == OpCompositeExtract ? 1
                        : opcode == OpCompositeInsert || opcode == OpVectorShuffle
                            ? 2
                            : operands.size();
  SmallVector<FoldedParts, 3> Values;
  for (uint32_t Id : operands.take_front(NumIds)) {
    // Checked before the list is built, since getFoldedParts would allocate all of it.
    if (mTypeManager.getPartCount(getTypeIdOf(Id)) > MostParts)
      return {};
    Values.push_back(getFoldedParts(Id));
  }

  FoldedParts Result;
  switch (opcode) {
  case OpCompositeExtract: {
    const auto *First =
        Values[0].begin() + countPartsBefore(getTypeIdOf(operands[0]), operands.drop_front());
    Result.append(First, First + countParts(R.typeId));
    return Result;
  }
  case OpCompositeInsert:
    // The object comes first and the composite second. The object's parts overwrite their place in
    // the copy of the composite, which then is the result.
    copy(Values[0], Values[1].begin() + countPartsBefore(R.typeId, operands.drop_front(2)));
    return Values[1];
  case OpVectorShuffle:
    // Selectors count through both vectors: with two components each, 3 is the second one of the
    // second vector. A selector of all ones asks for an undefined component and gets zero.
    Values[0].append(Values[1]);
    for (uint32_t Selector : operands.drop_front(2))
      Result.push_back(Selector == ~0u ? Optional<uint64_t>(0) : Values[0][Selector]);
    return Result;
  case OpSelect:
    if (Values[0].size() > 1) // component by component
      break;
    // One condition picks a whole object, of whatever type, with its unknown parts. If the
    // condition is unknown, so is the result.
    return Values[0][0] ? Values[*Values[0][0] ? 1 : 2] : Result;
  }

  auto GetScalar = [&](uint32_t TypeId) -> const SPVTypeRecord & {
    const SPVTypeRecord &Type = getType(TypeId);
    return Type.kind == SPVTypeKind::Vector ? getType(Type.data1) : Type;
  };
  const SPVTypeRecord &Type = GetScalar(R.typeId);
  // Floating-point results aren't computed, they can only be moved by the cases above.
  if (Type.kind != SPVTypeKind::Bool && Type.kind != SPVTypeKind::Int)
    return {};
  for (uint32_t I = 0, Count = countParts(R.typeId); I != Count; ++I) {
    SmallVector<APInt, 3> Components;
    for (auto [Id, Parts] : zip(operands, Values)) {
      // An operand with a single part serves all components. One unknown part gives up the whole
      // result.
      const Optional<uint64_t> Part = Parts[Parts.size() > 1 ? I : 0];
      if (!Part)
        return {};
      const SPVTypeRecord &Source = GetScalar(getTypeIdOf(Id));
      // APInt keeps the low bits, so a -1 stored as 64 ones becomes 32 ones for a 32-bit source.
      Components.push_back(APInt(Source.kind == SPVTypeKind::Bool ? 1 : Source.data1, *Part));
    }
    const Optional<APInt> Value = foldComponent(opcode, Type, Components);
    if (!Value)
      return {};
    // Brought into the 64-bit form that getFoldedParts returns, so that later operations can read
    // it.
    Result.push_back(extendByType(*Value, Type));
  }
  return Result;
}

} // namespace zcc
