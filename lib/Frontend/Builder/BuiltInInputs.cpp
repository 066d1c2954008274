//===- BuiltInInputs.cpp - Built-in variables that operations need ----------===//
//
// Sample id and mask, the question whether an invocation only helps its neighbours,
// limits of the driver, specialization constants. Each is declared when it is first
// asked for.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Frontend/Builder/BuiltInQualifiers.h"
#include "Frontend/Builder/CodeGenHelper.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

Symbol *CodeGenHelper::createBuiltInSymbol(SymbolManager &Symbols, StringRef Name,
                                           const SymbolType &Ty) {
  Symbol *Sym = Symbols.createSymbol(Ty, 0);
  Sym->name = Name.str();
  Sym->category = LGT_BUILTIN_INPUT;
  constexpr unsigned QualifierShift = 28;
  Sym->locationWord = uint64_t(Ty.qualifier) << QualifierShift;
  Sym->flags |= SymbolFlag::isUsed | SymbolFlag::isActive;
  Symbols.addBuiltinInput(Sym);
  return Sym;
}

//===----------------------------------------------------------------------===//
// Samples
//===----------------------------------------------------------------------===//

Symbol *CodeGenHelper::declareSampleID(SymbolManager &Symbols, bool SampleRate) {
  mSampleRateRequested |= SampleRate;
  if (mSampleIDSymbol)
    return mSampleIDSymbol;
  SymbolType Ty(ST_SCALAR, EvpqHigh, false, EvqSampleID, 0);
  Ty.basicType = BasicType::Int;
  Symbol *Sym = mSampleIDSymbol = createBuiltInSymbol(Symbols, "gl_SampleID", Ty);
  mSampleIdDeclared = true;
  Sym->operand = createOperand(declareVariable(Sym->name, mInt16Ty, Sym),
                               TypeFlag::Bits16 | TypeFlag::Integer, Sym);
  return Sym;
}

Symbol *CodeGenHelper::declareSampleMaskIn(SymbolManager &Symbols) {
  if (mSampleMaskInSymbol)
    return mSampleMaskInSymbol;
  SymbolType Ty(ST_SCALAR, EvpqHigh, true, EvqSampleMaskIn, 1);
  Ty.basicType = BasicType::Int;
  Symbol *Sym = mSampleMaskInSymbol = createBuiltInSymbol(Symbols, "gl_SampleMaskIn", Ty);
  Sym->flags |= SymbolFlag::isArray;
  // Integers are integers here, also where GLSL's int is a float.
  Sym->operand =
      createOperand(declareVariable(Sym->name, mInt32Ty, Sym, ArrayType::get(mInt32Ty, 1)),
                    TypeFlag::Integer, Sym);
  return Sym;
}

Operand *CodeGenHelper::getFirstCoveredSample(SymbolManager &Symbols) {
  Symbol *Mask = declareSampleMaskIn(Symbols);
  Value *Word = createLoad(extractElementAt(Mask->operand->getAddress(), 0));
  Value *First = callIntrinsic(zgpu::Intrinsic::zgpu_ctz, mInt32Ty, Word);
  mSampleIdFromMask = true;
  return createOperand(LLVMOperand(First), TypeFlag::Integer);
}

//===----------------------------------------------------------------------===//
// Helper invocations
//===----------------------------------------------------------------------===//

GlobalVariable *CodeGenHelper::getHelperInvocationGlobal() {
  if (mHelperInvocationGV)
    return mHelperInvocationGV;
  mHelperInvocationGV = getModule()->getGlobalVariable(ModuleName::IsHelperInvocation, true);
  if (!mHelperInvocationGV)
    mHelperInvocationGV = createFlag(ModuleName::IsHelperInvocation);
  return mHelperInvocationGV;
}

GlobalVariable *CodeGenHelper::createFlag(StringRef Name) {
  auto *GV = new GlobalVariable(*getModule(), mInt1Ty, false, GlobalValue::PrivateLinkage,
                                ConstantInt::getFalse(getContext()), Name);
  GV->setAlignment(Align(4));
  return GV;
}

GlobalVariable *CodeGenHelper::getHelperInvocationFlag(Symbol *SampleID, Symbol *SampleMaskIn) {
  if (mHelperInvocationGV)
    return mHelperInvocationGV;
  BasicBlock *Current = getCurrentBlock();
  setInsertBlock(getMainEntryBB());
  Value *Id = createLoad(SampleID->operand->getAddress());
  if (Id->getType() != mInt32Ty)
    Id = createCast(Instruction::SExt, Id, mInt32Ty);
  Value *Bit = createBinaryOp(Instruction::Shl, mConstI32One, Id);
  Value *Mask = createLoad(extractElementAt(SampleMaskIn->operand->getAddress(), 0));
  Value *IsCovered = createBinaryOp(Instruction::And, Mask, Bit);
  createStore(convertToBool(IsCovered, true), getHelperInvocationGlobal());
  setInsertBlock(Current);
  return mHelperInvocationGV;
}

LoadInst *CodeGenHelper::loadHelperInvocation() {
  if (!mHelperInvocationGV) {
    Symbol *SampleID = declareSampleID(*mSymbolManager, true);
    getHelperInvocationFlag(SampleID, declareSampleMaskIn(*mSymbolManager));
  }
  return createLoad(mHelperInvocationGV);
}

Operand *CodeGenHelper::createOperandFromLoad(GlobalVariable *GV, bool Is16Bit) {
  return createOperandWithPrecision(LLVMOperand(createLoad(GV)), Is16Bit, true, false);
}

//===----------------------------------------------------------------------===//
// Constants
//===----------------------------------------------------------------------===//

Operand *CodeGenHelper::createBuiltinConstant(unsigned Qualifier, bool Is16Bit) {
  // The limits in the order of their words. Those with three components have three rows.
  static constexpr uint8_t QualifiersOfLimits[] = {
#define SHADER_LIMIT(Name, QueryId, Default, GLSLName, Qualifier, ...) Qualifier,
#include "zcc/ShaderLimits.def"
#undef SHADER_LIMIT
  };
  Is16Bit |= Qualifier == EvqMaxSamples;
  Type *Ty = getBasicScalarType(Is16Bit, true);
  LLVMOperand Record;
  for (unsigned Word = 0; Word < array_lengthof(QualifiersOfLimits); ++Word)
    if (QualifiersOfLimits[Word] == Qualifier)
      Record.set(Record.mSize, ConstantInt::get(Ty, int32_t(getShaderLimit(Word)), true));
  if (!Record.mSize)
    Record.set(0, Constant::getNullValue(Ty));
  return createOperandWithPrecision(Record, Is16Bit, true, false);
}

Operand *CodeGenHelper::createWorkGroupSizeOperand(bool Is16Bit) {
  Type *Ty = getBasicScalarType(Is16Bit, true);
  LLVMOperand Record;
  for (unsigned I = 0; I < 3; ++I) {
    Constant *Size = ConstantInt::get(Ty, mCSData->workGroupSize[I]);
    uint32_t SpecId = mCSData->workGroupSizeIds[I];
    mHasSpecConst |= SpecId != ~0u;
    Record.set(I, SpecId == ~0u ? static_cast<Value *>(Size) : createSpecConstQuery(SpecId, Size));
  }
  return mWorkGroupSizeOperand = createOperandWithPrecision(Record, Is16Bit, false, true);
}

CallInst *CodeGenHelper::createSpecConstQuery(uint32_t SpecId, Constant *Default,
                                              Instruction *Before) {
  getModule()->getOrInsertNamedMetadata(ModuleName::HasSpecConst);
  Type *Ty = Default->getType();
  Value *Args[] = {ConstantInt::get(mInt32Ty, SpecId), Default};
  if (Ty == mInt1Ty)
    return callIntrinsic(zgpu::Intrinsic::zgpu_get_special_const_bool, {}, Args, Before);
  return callIntrinsic(Ty->isIntegerTy() ? zgpu::Intrinsic::zgpu_get_special_const_int
                                         : zgpu::Intrinsic::zgpu_get_special_const_float,
                       {Ty, Ty}, Args, Before);
}

Operand *CodeGenHelper::createRGetInfoOperand(Instruction *Before) {
  constexpr unsigned SampleCount = 3;
  CallInst *Info = callIntrinsic(zgpu::Intrinsic::zgpu_rgetinfo, {}, {}, Before);
  return createOperand(LLVMOperand(createExtractElement(Info, SampleCount, Before)),
                       TypeFlag::Bits16 | TypeFlag::Integer);
}

Operand *CodeGenHelper::readShaderClock(Type *ResultTy, unsigned Scope) {
  Value *Clock = callIntrinsic(zgpu::Intrinsic::zgpu_read_shader_clock, ResultTy,
                               ConstantInt::get(mInt32Ty, Scope));
  return createOperandWithWidth(scatterVector(Clock),
                                isI64Type(ResultTy) ? E_WIDTH_DOUBLE : E_WIDTH_SINGLE, false, true);
}

} // namespace zcc
