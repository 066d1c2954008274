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

static uint64_t extendByType(const APInt &V, const SPVTypeRecord &Type) {
  return Type.kind == SPVTypeKind::Int && Type.data2 ? V.getSExtValue() : V.getZExtValue();
}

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

  const FoldedComponents Value = foldConstantOp(Inner, R, Rest);
  if (Value.empty())
    return true;
  if (R.type->kind == SPVTypeKind::Vector) {
    mFoldedVectors[R.id] = Value;
    return true;
  }
  mConstantValues[R.id] = extendByType(Value[0], *R.type);
  noteLocalSize(R.id, NoId);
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

/// V are the components of the operands.
static Optional<APInt> foldComponent(uint32_t opcode, const SPVTypeRecord &Type,
                                     ArrayRef<APInt> V) {
  const unsigned Width = Type.kind == SPVTypeKind::Bool ? 1 : Type.data1;
  const bool IsSigned = Type.kind == SPVTypeKind::Int && Type.data2;
  auto Finish = [&](const APInt &Result) -> Optional<APInt> {
    return IsSigned ? Result.sextOrTrunc(Width) : Result.zextOrTrunc(Width);
  };
  const APInt &A = V[0];
  // Constants are few; a missing operand was refused when the instruction was built.
  APInt B = V.size() > 1 ? V[1] : A;
  const bool IsShift = opcode >= OpShiftRightLogical && opcode <= OpShiftLeftLogical;
  if (IsShift)
    B = B.zextOrTrunc(A.getBitWidth());
  const bool DividesByZero = B.isZero();
  auto Truth = [&](bool Value) { return Optional<APInt>(APInt(1, Value)); };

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

/// The components of a known integer, boolean or vector of them, each in the width of its type.
/// Nothing when one of them isn't known.
SPVCodegen::FoldedComponents SPVCodegen::getFoldedComponents(uint32_t id) const {
  const SPVTypeRecord &Type = getTypeOf(id);
  auto Vector = mFoldedVectors.find(id);
  if (Vector != mFoldedVectors.end())
    return Vector->second;
  FoldedComponents Result;
  if (Type.kind != SPVTypeKind::Vector) {
    auto Known = mConstantValues.find(id);
    if (Known != mConstantValues.end())
      Result.push_back(APInt(Type.kind == SPVTypeKind::Int ? Type.data1 : 1, Known->second));
    return Result;
  }
  for (uint32_t Constituent : mConstituents.lookup(id)) {
    const FoldedComponents Component = getFoldedComponents(Constituent);
    if (Component.empty())
      return {};
    Result.append(Component);
  }
  return Result;
}

/// What an instruction takes from a composite, or the composite that it makes of another one.
SPVCodegen::FoldedComponents SPVCodegen::foldCompositeOp(uint32_t opcode, const SPVResult &R,
                                                         SPVWords operands) {
  if (opcode == OpCompositeExtract) {
    uint32_t Id = operands[0];
    for (SPVWords Indices = operands.drop_front(); !Indices.empty();
         Indices = Indices.drop_front()) {
      if (getTypeOf(Id).kind == SPVTypeKind::Vector) {
        const FoldedComponents Vector = getFoldedComponents(Id);
        return Vector.empty() ? Vector : FoldedComponents{Vector[Indices[0]]};
      }
      auto Constituents = mConstituents.find(Id);
      if (Constituents == mConstituents.end())
        return {};
      Id = Constituents->second[Indices[0]];
    }
    if (R.type->kind != SPVTypeKind::Vector && mConstituents.count(Id))
      mConstituents[R.id] = SmallVector<uint32_t, 4>(mConstituents.lookup(Id));
    return getFoldedComponents(Id);
  }

  if (opcode == OpCompositeInsert) {
    const uint32_t ObjectId = operands[0], CompositeId = operands[1], Index = operands[2];
    if (R.type->kind != SPVTypeKind::Vector) {
      if (operands.size() == 3 && mConstituents.count(CompositeId)) {
        SmallVector<uint32_t, 4> Constituents = mConstituents.lookup(CompositeId);
        Constituents[Index] = ObjectId;
        mConstituents[R.id] = std::move(Constituents);
      }
      return {};
    }
    FoldedComponents Vector = getFoldedComponents(CompositeId);
    const FoldedComponents Object = getFoldedComponents(ObjectId);
    if (Vector.empty() || Object.empty())
      return {};
    Vector[Index] = Object[0];
    return Vector;
  }

  FoldedComponents Sources = getFoldedComponents(operands[0]), Result;
  const FoldedComponents Others = getFoldedComponents(operands[1]);
  if (Sources.empty() || Others.empty())
    return {};
  Sources.append(Others);
  for (uint32_t Selector : operands.drop_front(2))
    Result.push_back(Sources[Selector == ~0u ? 0 : Selector]);
  return Result;
}

SPVCodegen::FoldedComponents SPVCodegen::foldConstantOp(uint32_t opcode, const SPVResult &R,
                                                        SPVWords operands) {
  if (opcode == OpCompositeExtract || opcode == OpCompositeInsert || opcode == OpVectorShuffle)
    return foldCompositeOp(opcode, R, operands);
  const SPVTypeRecord &Type =
      R.type->kind == SPVTypeKind::Vector ? getType(R.type->data1) : *R.type;
  if (Type.kind != SPVTypeKind::Bool && Type.kind != SPVTypeKind::Int)
    return {};
  SmallVector<FoldedComponents, 3> Operands;
  for (uint32_t Id : operands) {
    Operands.push_back(getFoldedComponents(Id));
    if (Operands.back().empty())
      return {};
  }
  FoldedComponents Result;
  for (uint32_t I = 0, Count = R.type->kind == SPVTypeKind::Vector ? R.type->data2 : 1; I != Count;
       ++I) {
    SmallVector<APInt, 3> Components;
    for (const FoldedComponents &Operand : Operands)
      Components.push_back(Operand[Operand.size() > 1 ? I : 0]);
    const Optional<APInt> Value = foldComponent(opcode, Type, Components);
    if (!Value)
      return {};
    Result.push_back(*Value);
  }
  return Result;
}

} // namespace zcc
