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

bool SPVCodegen::generateSpecConstantOp(SPVWords operands) {
  SPVWords Rest = operands;
  const SPVResult R = readResultHeader(Rest);
  const uint32_t Inner = Rest[0];
  Rest = Rest.drop_front();

  Symbol *Sym;
  Operand *Variable = createSpecConstantVariable(R, Sym);
  SmallVector<uint32_t, 8> Words{R.typeId, R.id};
  Words.append(Rest.begin(), Rest.end());
  if (!generateInnerOperation(Inner, Words))
    return reportUnsupportedInstruction(Inner);
  storeTypedValue(R.typeId, Variable->getAddress(), getWholeValue(R.id), PointerLayout());
  setValue(R.id, Variable);

  if (Optional<uint64_t> Value = foldConstantOp(Inner, R, Rest)) {
    mConstantValues[R.id] = *Value;
    noteLocalSize(R.id, NoId);
  }
  return true;
}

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
    return opcode <= OpFMod && visitArithmeticInst(operands, opcode);
  case SPVOpcodeCategory::Bit:
    return opcode <= OpNot && visitBitInst(operands, opcode);
  case SPVOpcodeCategory::RelationalAndLogical:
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

/// A known integer or boolean constant in the width of its type.
Optional<APInt> SPVCodegen::getFoldedValue(uint32_t id) const {
  auto Known = mConstantValues.find(id);
  if (Known == mConstantValues.end())
    return None;
  const SPVTypeRecord &Type = getTypeOf(id);
  return APInt(Type.kind == SPVTypeKind::Int ? Type.data1 : 1, Known->second);
}

Optional<uint64_t> SPVCodegen::foldConstantOp(uint32_t opcode, const SPVResult &R,
                                              SPVWords operands) {
  const bool IsBool = R.type->kind == SPVTypeKind::Bool;
  if (!IsBool && R.type->kind != SPVTypeKind::Int)
    return None;
  const unsigned Width = IsBool ? 1 : R.type->data1;
  const bool IsSigned = R.type->kind == SPVTypeKind::Int && R.type->data2;
  auto Finish = [&](const APInt &V) -> Optional<uint64_t> {
    const APInt Result = IsSigned ? V.sextOrTrunc(Width) : V.zextOrTrunc(Width);
    return IsSigned ? Result.getSExtValue() : Result.getZExtValue();
  };

  if (opcode == OpCompositeExtract) {
    uint32_t Id = operands[0];
    for (uint32_t Index : operands.drop_front()) {
      auto Constituents = mConstituents.find(Id);
      if (Constituents == mConstituents.end() || Index >= Constituents->second.size())
        return None;
      Id = Constituents->second[Index];
    }
    const Optional<APInt> Value = getFoldedValue(Id);
    return Value ? Finish(*Value) : None;
  }

  SmallVector<APInt, 3> V;
  for (uint32_t Id : operands) {
    const Optional<APInt> Value = getFoldedValue(Id);
    if (!Value)
      return None;
    V.push_back(*Value);
  }
  const APInt &A = V[0];
  // Constants are few; a missing operand was refused when the instruction was built.
  APInt B = V.size() > 1 ? V[1] : A;
  const bool IsShift = opcode >= OpShiftRightLogical && opcode <= OpShiftLeftLogical;
  if (IsShift)
    B = B.zextOrTrunc(A.getBitWidth());
  const bool DividesByZero = B.isZero();
  auto Truth = [&](bool Value) { return Optional<uint64_t>(Value); };

  switch (opcode) {
  case OpSConvert:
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

} // namespace zcc
