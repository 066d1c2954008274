//===- Constants.cpp - Constants and specialization constants --------------===//
//
// A plain constant is an operand that holds LLVM constants. A specialization constant
// is a global that the shader's first block fills: the driver gives the value with the
// link. What the module itself needs to know, lengths of arrays and sizes of work
// groups, is computed here with the values of this request.
//
//===----------------------------------------------------------------------===//

#include "Foundation/ModuleNames.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Frontend/Builder/Types.h"
#include "Frontend/Builder/Variables.h"
#include "Frontend/SPIRV/SPVCodegen.h"
#include "Symbols/SPIRVSymbolType.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace zcc {

// Turns the module's constant instructions into operands that are entered under their result ids.
// Plain constants become operands around LLVM constants, while specialization constants, and
// composites with a part that has an address, become operands around a global. Scalar integers and
// truth values also leave their number in mConstantValues, and the sides of the work group are
// picked up on the way. Parts are looked up by id, so a constituent has to be visited before the
// composite that names it.
bool SPVCodegen::visitConstantInst(SPVWords operands, uint32_t opcode) {
  switch (opcode) {
  case OpConstantTrue:
  case OpConstantFalse:
  case OpConstant:
    return generateScalarConstant(operands, opcode, false);
  // The first two words are the result type and the result id, so only the constituents are asked.
  // One with an address lies in a global and can't be part of an LLVM constant.
  case OpConstantComposite:
    // Some tools call it a plain constant, though one of its parts is the driver's choice.
    return any_of(operands.drop_front(2),
                  [&](uint32_t Id) { return getIdOperand(Id)->getAddress(); })
               ? handleSpecCompositeConstruct(operands)
               : generateConstantComposite(operands);
  case OpConstantNull:
    return generateNullConstant(operands);
  case OpSpecConstantTrue:
  case OpSpecConstantFalse:
  case OpSpecConstant:
    // The presence of the named node is the mark. Later specialization constants find the node
    // that is already there.
    mCGHelper.getModule()->getOrInsertNamedMetadata(zgpu::ModuleName::HasSpecConst);
    return generateScalarConstant(operands, opcode, true);
  case OpSpecConstantComposite:
    return handleSpecCompositeConstruct(operands);
  case OpSpecConstantOp:
    return generateSpecConstantOp(operands);
  default:
    return reportUnsupportedInstruction(opcode);
  }
}

//===----------------------------------------------------------------------===//
// Scalars
//===----------------------------------------------------------------------===//

/// The value that the request gives a constant, as many bytes as there are.
static uint64_t readSpecialization(const SpecializationElement &Element, bool IsBool) {
  const uint64_t Value = Element.readValue();
  // Any nonzero number counts as true, so a given 2 becomes 1.
  return IsBool ? Value != 0 : Value;
}

/// Integers are kept as numbers: extended from their width by their sign.
static uint64_t extend(uint64_t Value, const SPVTypeRecord &Type) {
  // Floats and truth values pass as raw bits, and 64 bits leave nothing to extend.
  if (Type.kind != SPVTypeKind::Int || Type.data1 == 64)
    return Value;
  // A 16-bit 0xFFFF becomes 0xFFFFFFFFFFFFFFFF, which is -1, in a signed type and stays 65535 in
  // an unsigned one.
  return Type.data2 ? SignExtend64(Value, Type.data1)
                    : Value & maskTrailingOnes<uint64_t>(Type.data1);
}

// Decodes the literal once for both kinds. A plain constant gets its operand here, while a
// specialization constant leaves that to declareSpecConstant, the one step that can make this
// fail.
bool SPVCodegen::generateScalarConstant(SPVWords operands, uint32_t opcode, bool isSpecialization) {
  // This takes the type and the result id off the front, so operands[0] is the first word of the
  // literal afterwards.
  const SPVResult R = readResultHeader(operands);
  const SPVTypeRecord &Type = *R.type;
  const bool IsBool = opcode != OpConstant && opcode != OpSpecConstant;
  assert((IsBool ? Type.kind == SPVTypeKind::Bool
                 : Type.kind == SPVTypeKind::Int || Type.kind == SPVTypeKind::Float) &&
         "the value of a constant doesn't fit its type");
  // For truth values the opcode itself is the value, as no literal follows.
  uint64_t Literal = opcode == OpConstantTrue || opcode == OpSpecConstantTrue;
  if (!IsBool) {
    Literal = operands[0];
    // The low word comes first: the words 5 and 1 give 0x100000005.
    if (Type.data1 == 64)
      Literal |= uint64_t(operands[1]) << 32;
    Literal = extend(Literal, Type);
  }

  if (isSpecialization) {
    if (!declareSpecConstant(R, opcode, Literal))
      return false;
  } else {
    Constant *C;
    if (IsBool) {
      C = getScalarConstant(mCGHelper, true, Literal, EvpqHigh);
    } else if (Type.kind == SPVTypeKind::Float) {
      // The literal has the type's width, whatever the result is decorated with. Who reads it with
      // medium precision keeps its digits.
      APFloat Value(Type.data1 == 16 ? APFloat::IEEEhalf() : APFloat::IEEEsingle(),
                    APInt(Type.data1, Literal));
      C = ConstantFP::get(mCGHelper.getContext(), Value);
    } else if (Type.data1 == 64) {
      C = ConstantInt::get(mCGHelper.mInt64Ty, Literal);
    } else {
      // Values of 8 bits live in registers of 16.
      const bool Is16Bit = Type.data1 < 32 || R.isRelaxed();
      C = ConstantInt::get(Is16Bit ? mCGHelper.mInt16Ty : mCGHelper.mInt32Ty, Literal);
    }
    // The flags have to describe the LLVM type that was chosen, not the decoration. A 32-bit float
    // loses a Bits16 that came from relaxed precision, and an i16 gains it unless it only carries
    // an 8-bit number.
    uint32_t Flags = R.flags;
    if (C->getType()->isHalfTy() || (C->getType()->isIntegerTy(16) && Type.data1 != 8))
      Flags |= TypeFlag::Bits16;
    else if (C->getType()->isFloatTy())
      Flags &= ~TypeFlag::Bits16;
    Operand *O = mCGHelper.createOperand(LLVMOperand(C), Flags);
    O->set(OperandFlag::Constant);
    setValue(R.id, O);
    // The record holds the extended literal in 64 bits, whichever register width was chosen above.
    // Floats leave no entry.
    if (Type.kind != SPVTypeKind::Float)
      mConstantValues[R.id] = Literal;
  }

  // On both paths the value is recorded by now, and noteLocalSize reads it back by id. A plain
  // constant passes NoId, so the side isn't tied to a specialization.
  const DecorationInfo *Decoration = findDecoration(R.id);
  noteLocalSize(R.id, isSpecialization && Decoration ? Decoration->SpecId : NoId);
  return true;
}

/// A global with the symbol through which the driver sets it.
Operand *SPVCodegen::createSpecConstantVariable(const SPVResult &R, Symbol *&Sym) {
  llvm::Type *Ty = mTypeManager.getCachedLLVMType(R.typeId, false);
  assert(Ty && "a specialization constant of unknown type");
  Sym = mSymbolManager.createSymbol(
      makeSymbolTypeFromTypeId(mTypeManager, R.typeId, EvqGlobal, EvpqHigh),
      mSymbolManager.mNextConstantSlot);
  // The next global starts behind all components of this one: with three components at slot 4, the
  // next slot is 7.
  mSymbolManager.mNextConstantSlot += mTypeManager.getComponentCount(R.typeId);
  // Result ids are unique within a module, which keeps these names apart.
  Sym->name = "$specConst_" + std::to_string(R.id);
  markUsed(Sym);

  LLVMOperand Record = declareVariable(mCGHelper, Sym->name, Ty->getScalarType(), Sym, Ty);
  // The global is declared with the unrelaxed type, so Bits16 from a decoration would be wrong for
  // it. The flag is dropped first and set again only if the type itself has 16 bits and isn't
  // marked as an 8-bit one.
  uint32_t Flags = R.flags & ~TypeFlag::Bits16;
  if (Ty->getScalarSizeInBits() == 16 && !(Flags & TypeFlag::Bits8))
    Flags |= TypeFlag::Bits16;
  Operand *O = mCGHelper.createOperand(Record, Flags, Sym);
  setMatrixShape(O, *R.type);
  Sym->operand = O;
  return O;
}

// Declares the global first, then settles its default: the module's literal, unless the request
// has an entry for the same SpecId. It fails only if that entry has the wrong size.
bool SPVCodegen::declareSpecConstant(const SPVResult &R, uint32_t opcode, uint64_t literal) {
  const DecorationInfo *Decoration = findDecoration(R.id);
  const uint32_t SpecId = Decoration ? Decoration->SpecId : NoId;
  Symbol *Sym;
  setValue(R.id, createSpecConstantVariable(R, Sym));
  Sym->flags |= SymbolFlag::isSpecConstant;
  Sym->type.specConstantId = SpecId;
  mSymbols[R.id] = Sym;

  // A library keeps the values that it was made with, as the link doesn't bring them again.
  if (auto Given = mSpecConstantMap.find(SpecId); Given != mSpecConstantMap.end()) {
    const bool IsBool = R.type->kind == SPVTypeKind::Bool;
    // checkSize returns a message, which is empty if the size fits. It is asked with the declared
    // width in bits, and with 1 for a truth value.
    const std::string Problem = Given->second->checkSize(IsBool ? 1 : R.type->data1);
    if (!Problem.empty())
      return reportError(Problem);
    // Replacing the literal here changes both the default and the recorded number below. If the
    // module says 4 and the request 16, both become 16.
    literal = extend(readSpecialization(*Given->second, IsBool), *R.type);
  }
  Constant *Default;
  if (R.type->kind == SPVTypeKind::Float) {
    const bool IsHalf = R.type->data1 == 16;
    Default = ConstantFP::get(mCGHelper.getContext(),
                              APFloat(IsHalf ? APFloat::IEEEhalf() : APFloat::IEEEsingle(),
                                      APInt(R.type->data1, literal)));
  } else {
    // A truth value is kept as a 32-bit 0 or 1. Integers have exactly their declared width here,
    // so 8 bits give an i8, unlike the i16 of a plain constant.
    const uint32_t Width = R.type->kind == SPVTypeKind::Bool ? 32 : R.type->data1;
    Default = ConstantInt::get(IntegerType::get(mCGHelper.getContext(), Width), literal);
  }
  // The symbol is part of the key, so two constants that share a SpecId keep separate defaults.
  mCGHelper.mSpecConstDefaults[{SpecId, Sym}] = Default;

  if (R.type->kind != SPVTypeKind::Float)
    mConstantValues[R.id] = literal;
  return true;
}

/// The constant may be one side of the work group.
void SPVCodegen::noteLocalSize(uint32_t id, uint32_t specId) {
  for (unsigned I = 0; I != mLocalSizeIds.size(); ++I) {
    // The search goes on after a match, because one id may stand for several sides. With the ids
    // 7, 7, 9 the constant 7 fills the first two.
    if (mLocalSizeIds[I] != id)
      continue;
    mLocalSizeSpecIds[I] = specId;
    mLocalSize[I] = getConstantValue(id);
  }
}

bool SPVCodegen::generateNullConstant(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  assert(R.type->kind != SPVTypeKind::Void && "a constant of no type");
  Value *Null;
  if (isWorkgroupPointerTypeId(mCGHelper, R.typeId)) {
    // Address 0 is a variable.
    llvm::Type *Ty = getWorkgroupPointerTypeForTypeId(mCGHelper, R.typeId, false);
    // All bits set stands for null here, that is 0xFFFFFFFF as a 32-bit address.
    Null = ConstantExpr::getIntToPtr(ConstantInt::getSigned(mCGHelper.mInt32Ty, -1), Ty);
  } else if (isBufferPointerTypeId(mCGHelper, R.typeId)) {
    StructType *structTy = getVkPointerType(mCGHelper);
    assert(structTy && "structTy is NULL!");
    // Each of the six members becomes -1. The fifth is a pointer, so there the number needs a
    // cast.
    Constant *None = ConstantInt::getSigned(mCGHelper.mInt32Ty, -1);
    Null = ConstantStruct::get(
        structTy, {None, None, None, None,
                   ConstantExpr::getIntToPtr(None, structTy->getElementType(4)), None});
  } else {
    Null = Constant::getNullValue(getLLVMTypeForTypeId(mCGHelper, R.typeId, R.isRelaxed()));
  }
  // The number has to be recorded before noteLocalSize asks for it. Null values of other types are
  // only remembered by their id in mNullConstants.
  if (R.type->kind == SPVTypeKind::Int || R.type->kind == SPVTypeKind::Bool) {
    mConstantValues[R.id] = 0;
    noteLocalSize(R.id, NoId);
  }
  mNullConstants.insert(R.id);
  Operand *O = createValueOperand(Null, R);
  O->set(OperandFlag::Constant);
  return setValue(R.id, O);
}

//===----------------------------------------------------------------------===//
// Composites
//===----------------------------------------------------------------------===//

bool SPVCodegen::generateConstantComposite(SPVWords operands) {
  // Builds one LLVM constant from the constituents, after each has been brought to the exact type
  // of its element.
  const SPVResult R = readResultHeader(operands);
  checkConstituents(R, operands);
  // With relaxed precision a composite takes the narrow type, but a float vector keeps its full
  // width, as scalar float literals do.
  const bool KeepsDigits =
      R.type->kind == SPVTypeKind::Vector && getScalarType(*R.type).kind == SPVTypeKind::Float;
  const bool IsNarrow = mRelaxedPrecision && !KeepsDigits;
  llvm::Type *Ty = getLLVMTypeForTypeId(mCGHelper, R.typeId, IsNarrow);
  const bool IsMatrix = R.type->kind == SPVTypeKind::CooperativeMatrix;
  // A struct has its member count in data1, the other types have their count in data2. A
  // cooperative matrix takes a single constituent, which fills all its elements.
  const uint32_t Count = R.type->kind == SPVTypeKind::Struct ? R.type->data1
                         : IsMatrix                          ? 1
                                                             : R.type->data2;
  assert(operands.size() == Count && "a composite needs a constituent for each element");
  // The constituents are entered first, since noteWorkgroupSize asks for the folded parts by this
  // id.
  mConstituents[R.id].assign(operands.begin(), operands.end());
  noteWorkgroupSize(R.id, operands);

  SmallVector<Constant *, 16> Elements;
  for (uint32_t I = 0; I != Count; ++I) {
    Operand *O = getIdOperand(operands[I]);
    auto *C = dyn_cast<Constant>(getWholeValue(O, getTypeIdOf(operands[I]), nullptr));
    assert(C && "a constituent is no constant");
    llvm::Type *ElementTy = GetElementPtrInst::getTypeAtIndex(Ty, uint64_t(I));
    assert(ElementTy && "the type of a composite has no elements");
    // The constant may be wider or narrower than its element, for example an i32 scalar in a
    // narrow composite. LLVM aggregates demand equal types, so it is converted with the operand's
    // own sign. An undefined value is simply made anew.
    if (C->getType() != ElementTy)
      C = isa<UndefValue>(C) ? UndefValue::get(ElementTy)
                             : convertAggregate(mCGHelper, C, ElementTy, !O->isUint());
    assert(C && C->getType() == ElementTy && "a constituent doesn't fit the type of its element");
    Elements.push_back(C);
  }

  Constant *Value;
  if (auto *StructTy = dyn_cast<StructType>(Ty))
    Value = ConstantStruct::get(StructTy, Elements);
  else if (auto *ArrayTy = dyn_cast<ArrayType>(Ty))
    Value = ConstantArray::get(ArrayTy, Elements);
  else if (IsMatrix)
    Value = ConstantVector::getSplat(cast<VectorType>(Ty)->getElementCount(), Elements[0]);
  else
    Value = ConstantVector::get(Elements);

  // A decoration can set Bits16 although the value has stayed at 32 bits, so the flag is cleared
  // to match the constant.
  uint32_t Flags = R.flags;
  if (!IsNarrow && is32BitScalarType(*R.type))
    Flags &= ~TypeFlag::Bits16;
  Operand *O = createValueOperand(Value, R.typeId, Flags);
  O->set(OperandFlag::Constant);
  return setValue(R.id, O);
}

/// A composite that is decorated as the size of the work group tells it.
void SPVCodegen::noteWorkgroupSize(uint32_t id, ArrayRef<uint32_t> constituents) {
  const DecorationInfo *Decoration = findDecoration(id);
  // With a tile shading rate the decorated size is ignored, and mLocalSize stays as it is.
  if (!Decoration || Decoration->BuiltIn != BuiltInWorkgroupSize || mHasTileShadingRate)
    return;
  const SPVTypeRecord &Type = getTypeOf(id);
  assert(Type.kind == SPVTypeKind::Vector && Type.data2 == 3 &&
         "the size of a work-group has three sides");
  const FoldedParts Sides = getFoldedParts(id);
  for (unsigned I = 0; I != 3; ++I) {
    // Without constituents the sides still get their numbers, but no specialization ids.
    const DecorationInfo *Constituent =
        constituents.empty() ? nullptr : findDecoration(constituents[I]);
    assert(Sides[I] && "the size of a work-group isn't known");
    mLocalSize[I] = *Sides[I];
    mLocalSizeSpecIds[I] = Constituent ? Constituent->SpecId : NoId;
  }
}

/// The composite lies in a global, which the shader's first block fills.
bool SPVCodegen::handleSpecCompositeConstruct(SPVWords operands) {
  // readResultHeader shortens operands, while emitCompositeConstruct needs the header too, so the
  // whole instruction is kept.
  const SPVWords Whole = operands;
  const SPVResult R = readResultHeader(operands);
  mConstituents[R.id].assign(operands.begin(), operands.end());
  noteWorkgroupSize(R.id, operands);

  Symbol *Sym;
  Operand *Variable = createSpecConstantVariable(R, Sym);
  // The composite is first built as an ordinary value under this id, and getWholeValue reads it
  // from there for the store. Only then is the id bound to the global. An LLVM value from this
  // block couldn't be used in another function, but the global can be loaded anywhere.
  if (!emitCompositeConstruct(Whole))
    return false;
  storeTypedValue(R.typeId, Variable->getAddress(), getWholeValue(R.id), PointerLayout());
  return setValue(R.id, Variable);
}

} // namespace zcc
