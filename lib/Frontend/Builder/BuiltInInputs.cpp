//===- BuiltInInputs.cpp - Built-in variables that operations need ----------===//
//
// Sample id and mask, the question whether an invocation only helps its neighbours,
// limits of the driver, specialization constants. Each is declared when it is first
// asked for.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/BuiltInInputs.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/Meetings.h"
#include "Foundation/ModuleNames.h"
#include "Frontend/Builder/Types.h"
#include "Frontend/Builder/Variables.h"
#include "Symbols/BuiltInVariables.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "llvm/Analysis/ValueTracking.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

// Declares or reads the inputs that generated code needs, whether the shader names them or not.
// The symbols for sample id and mask are registered here as built-in inputs and then get a
// variable as storage; the builder keeps them, so a second request returns the same symbol. The
// flag for helper invocations is a private bool filled at the start of main, either from the bit
// of the invocation's own sample or, by markHelpers, from the whole mask. The remaining functions
// build operands from driver limits, the workgroup size, specialization constants, the sample
// count and the clock.
Symbol *createBuiltInSymbol(SymbolManager &Symbols, StringRef Name, const SymbolType &Ty) {
  Symbol *Sym = Symbols.createSymbol(Ty, 0);
  Sym->name = Name.str();
  Sym->category = LGT_BUILTIN_INPUT;
  Sym->locationWord = uint64_t(Ty.qualifier) << LocationField::Qualifier;
  Sym->flags |= SymbolFlag::isUsed | SymbolFlag::isActive;
  Symbols.addBuiltinInput(Sym);
  return Sym;
}

//===----------------------------------------------------------------------===//
// Samples
//===----------------------------------------------------------------------===//

Symbol *declareSampleID(CodeGenHelper &Builder, SymbolManager &Symbols, bool SampleRate) {
  // Stands before the early return, so that a request for sample rate counts even when the symbol
  // exists already. A later request without it doesn't take it back.
  Builder.mSampleRateRequested |= SampleRate;
  if (Builder.mSampleIDSymbol)
    return Builder.mSampleIDSymbol;
  SymbolType Ty(ST_SCALAR, EvpqHigh, false, EvqSampleID, 0);
  Ty.basicType = BasicType::Int;
  Symbol *Sym = Builder.mSampleIDSymbol = createBuiltInSymbol(Symbols, "gl_SampleID", Ty);
  // patchBuiltinInput looks at this flag: once the id is declared, the loaded sample mask is cut
  // down to the bit of that sample.
  Builder.mSampleIdDeclared = true;
  // The variable has 16 bits. Code that shifts by the id or combines it with 32-bit values has to
  // extend it first.
  Sym->operand = Builder.createOperand(declareVariable(Builder, Sym->name, Builder.mInt16Ty, Sym),
                                       TypeFlag::Bits16 | TypeFlag::Integer, Sym);
  return Sym;
}

// The mask is an array with one element, as in GLSL, so users address element 0 and not the
// variable itself.
Symbol *declareSampleMaskIn(CodeGenHelper &Builder, SymbolManager &Symbols) {
  if (Builder.mSampleMaskInSymbol)
    return Builder.mSampleMaskInSymbol;
  SymbolType Ty(ST_SCALAR, EvpqHigh, true, EvqSampleMaskIn, 1);
  Ty.basicType = BasicType::Int;
  Symbol *Sym = Builder.mSampleMaskInSymbol = createBuiltInSymbol(Symbols, "gl_SampleMaskIn", Ty);
  Sym->flags |= SymbolFlag::isArray;
  // Integers are integers here, also where GLSL's int is a float.
  Sym->operand = Builder.createOperand(declareVariable(Builder, Sym->name, Builder.mInt32Ty, Sym,
                                                       ArrayType::get(Builder.mInt32Ty, 1)),
                                       TypeFlag::Integer, Sym);
  return Sym;
}

Operand *getFirstCoveredSample(CodeGenHelper &Builder, SymbolManager &Symbols) {
  Symbol *Mask = declareSampleMaskIn(Builder, Symbols);
  Value *Word = Builder.createLoad(Builder.extractElementAt(Mask->operand->getAddress(), 0));
  // Counting the zeros below the lowest set bit gives the sample's number: a mask of 0b1100 yields
  // 2.
  Value *First = Builder.callIntrinsic(zgpu::Intrinsic::zgpu_ctz, Builder.mInt32Ty, Word);
  // Keeps patchBuiltinInput from reducing the mask to the bit of one sample. The search above
  // needs all covered samples.
  Builder.mSampleIdFromMask = true;
  return Builder.createOperand(LLVMOperand(First), TypeFlag::Integer);
}

//===----------------------------------------------------------------------===//
// Helper invocations
//===----------------------------------------------------------------------===//

static GlobalVariable *createFlag(CodeGenHelper &Builder, StringRef Name) {
  // Starts as false: as long as nothing is stored, an invocation doesn't count as a helper.
  auto *GV =
      new GlobalVariable(*Builder.getModule(), Builder.mInt1Ty, false, GlobalValue::PrivateLinkage,
                         ConstantInt::getFalse(Builder.getContext()), Name);
  GV->setAlignment(Align(4));
  return GV;
}

GlobalVariable *getHelperInvocationGlobal(CodeGenHelper &Builder) {
  if (Builder.mHelperInvocationGV)
    return Builder.mHelperInvocationGV;
  // The second argument admits globals with local linkage. The flag is private, so without it the
  // lookup would miss an existing one and a second flag would be created.
  Builder.mHelperInvocationGV =
      Builder.getModule()->getGlobalVariable(ModuleName::IsHelperInvocation, true);
  if (!Builder.mHelperInvocationGV)
    Builder.mHelperInvocationGV = createFlag(Builder, ModuleName::IsHelperInvocation);
  return Builder.mHelperInvocationGV;
}

GlobalVariable *getHelperInvocationFlag(CodeGenHelper &Builder, Symbol *SampleID,
                                        Symbol *SampleMaskIn) {
  // An existing flag is returned as it is, without code to fill it. Whoever created it through
  // getHelperInvocationGlobal has to see to the store, as markHelpers does.
  if (Builder.mHelperInvocationGV)
    return Builder.mHelperInvocationGV;
  BasicBlock *Current = Builder.getCurrentBlock();
  // The flag is computed in the entry block of main, so that it is set before later code reads it.
  // The former insertion block is restored at the end.
  Builder.setInsertBlock(Builder.mMainEntryBB);
  Value *Id = Builder.createLoad(SampleID->operand->getAddress());
  // Both operands of a shift must have the same type, and the id's variable has only 16 bits.
  if (Id->getType() != Builder.mInt32Ty)
    Id = Builder.createCast(Instruction::SExt, Id, Builder.mInt32Ty);
  Value *Bit = Builder.createBinaryOp(Instruction::Shl, Builder.mConstI32One, Id);
  Value *Mask =
      Builder.createLoad(Builder.extractElementAt(SampleMaskIn->operand->getAddress(), 0));
  // Sample 2 gives the bit 0b0100. With a mask of 0b0110 the result is 4, so the sample is
  // covered; with 0b0011 it is 0, which marks a helper.
  Value *IsCovered = Builder.createBinaryOp(Instruction::And, Mask, Bit);
  Builder.createStore(Builder.convertToBool(IsCovered, true), getHelperInvocationGlobal(Builder));
  Builder.setInsertBlock(Current);
  return Builder.mHelperInvocationGV;
}

Symbol *declareMaskForHelpers(CodeGenHelper &Builder, SymbolManager &Symbols) {
  // Only fragment shaders have helpers, and only those that may wait need the mark. The test comes
  // first, so other shaders get neither the flag nor the mask.
  if (Builder.mShaderType != ZGLC_SHADERTYPE_Fragment || !mayWait(*Builder.getModule()))
    return nullptr;
  // A store of a value that isn't constant means that getHelperInvocationFlag or the like has
  // already computed the flag. A second computation from the mask would be superfluous then.
  const bool IsKnown = any_of(getHelperInvocationGlobal(Builder)->users(), [](const User *U) {
    return isa<StoreInst>(U) && !isa<Constant>(U->getOperand(0)); // the shader asks for it
  });
  return IsKnown ? nullptr : declareSampleMaskIn(Builder, Symbols);
}

void markHelpers(CodeGenHelper &Builder, const Symbol &Mask) {
  // Behind the mask's own copy: the shader may wait in a function that it calls at once.
  BasicBlock &Entry = *Builder.mEntryInsertPoint->getParent();
  // getUnderlyingObject looks through address arithmetic and casts, so a store to element 0 is
  // found as well as one to the variable itself. The store must already be in the entry block when
  // this runs.
  auto Copy = find_if(Entry, [&](const Instruction &I) {
    auto *Store = dyn_cast<StoreInst>(&I);
    return Store && getUnderlyingObject(Store->getPointerOperand()) == Mask.operand->getAddress();
  });
  assert(Copy != Entry.end() && "the mask of samples isn't read");
  // A store never ends a block, so there is always a next instruction to insert before.
  IRBuilder<> Code(Copy->getNextNode());
  // The first index steps through the pointer, the second picks the only element of the array.
  Value *Place = Code.CreateConstInBoundsGEP2_32(ArrayType::get(Builder.mInt32Ty, 1),
                                                 Mask.operand->getAddress(), 0, 0);
  // Here the whole mask decides, not one sample's bit: 0 stores true, 0b0010 stores false. No
  // sample id is needed, so the shader isn't pushed to sample rate.
  Code.CreateStore(Code.CreateIsNull(Code.CreateLoad(Builder.mInt32Ty, Place)),
                   getHelperInvocationGlobal(Builder));
}

LoadInst *loadHelperInvocation(CodeGenHelper &Builder) {
  if (!Builder.mHelperInvocationGV) {
    // Passes true, so asking for the flag this way also requests sample rate: the test needs the
    // id of the invocation's own sample.
    Symbol *SampleID = declareSampleID(Builder, *Builder.mSymbolManager, true);
    getHelperInvocationFlag(Builder, SampleID,
                            declareSampleMaskIn(Builder, *Builder.mSymbolManager));
  }
  return Builder.createLoad(Builder.mHelperInvocationGV);
}

Operand *createOperandFromLoad(CodeGenHelper &Builder, GlobalVariable *GV, bool Is16Bit) {
  return Builder.createOperandWithPrecision(LLVMOperand(Builder.createLoad(GV)), Is16Bit, true,
                                            false);
}

//===----------------------------------------------------------------------===//
// Constants
//===----------------------------------------------------------------------===//

Operand *createBuiltinConstant(CodeGenHelper &Builder, unsigned Qualifier, bool Is16Bit) {
  // The limits in the order of their words. Those with three components have three rows.
  static constexpr uint8_t QualifiersOfLimits[] = {
#define SHADER_LIMIT(Name, QueryId, Default, GLSLName, Qualifier, ...) Qualifier,
#include "zcc/ShaderLimits.def"
#undef SHADER_LIMIT
  };
  // The number of samples is given 16 bits even if the caller asked for 32.
  Is16Bit |= Qualifier == EvqMaxSamples;
  Type *Ty = getBasicScalarType(Builder, Is16Bit, true);
  LLVMOperand Record;
  // The row's position in the list is also the word's number for getShaderLimit, so both must keep
  // the same order. Matching rows are appended: three rows with one qualifier become components 0,
  // 1 and 2.
  for (unsigned Word = 0; Word < array_lengthof(QualifiersOfLimits); ++Word)
    if (QualifiersOfLimits[Word] == Qualifier)
      Record.set(Record.mSize, ConstantInt::get(Ty, int32_t(Builder.getShaderLimit(Word)), true));
  // A qualifier without a row yields a single zero, so that the operand has at least one
  // component.
  if (!Record.mSize)
    Record.set(0, Constant::getNullValue(Ty));
  return Builder.createOperandWithPrecision(Record, Is16Bit, true, false);
}

Operand *createWorkGroupSizeOperand(CodeGenHelper &Builder, bool Is16Bit) {
  Type *Ty = getBasicScalarType(Builder, Is16Bit, true);
  LLVMOperand Record;
  for (unsigned I = 0; I < 3; ++I) {
    Constant *Size = ConstantInt::get(Ty, Builder.mCSData->workGroupSize[I]);
    uint32_t SpecId = Builder.mCSData->workGroupSizeIds[I];
    // An id of ~0u means that this dimension is a plain number. Otherwise the driver is asked,
    // with that number as the default, so one size can mix both kinds, as in (8, query, 1).
    Record.set(I, SpecId == ~0u ? static_cast<Value *>(Size)
                                : createSpecConstQuery(Builder, SpecId, Size));
  }
  return Builder.mWorkGroupSizeOperand =
             Builder.createOperandWithPrecision(Record, Is16Bit, false, true);
}

CallInst *createSpecConstQuery(CodeGenHelper &Builder, uint32_t SpecId, Constant *Default,
                               Instruction *Before) {
  // Marks the module as having specialization constants. Further calls find the entry and add no
  // second one.
  Builder.getModule()->getOrInsertNamedMetadata(ModuleName::HasSpecConst);
  Type *Ty = Default->getType();
  Value *Args[] = {ConstantInt::get(Builder.mInt32Ty, SpecId), Default};
  // Must come before the test for integers, because i1 is an integer type too. The query for bool
  // takes no type arguments, while the others are overloaded on Ty.
  if (Ty == Builder.mInt1Ty)
    return Builder.callIntrinsic(zgpu::Intrinsic::zgpu_get_special_const_bool, {}, Args, Before);
  return Builder.callIntrinsic(Ty->isIntegerTy() ? zgpu::Intrinsic::zgpu_get_special_const_int
                                                 : zgpu::Intrinsic::zgpu_get_special_const_float,
                               {Ty, Ty}, Args, Before);
}

Operand *createRGetInfoOperand(CodeGenHelper &Builder, Instruction *Before) {
  constexpr unsigned SampleCount = 3;
  // The query returns several values at once; the number of samples is component 3. With Before
  // set, both the call and the extraction go in front of that instruction.
  CallInst *Info = Builder.callIntrinsic(zgpu::Intrinsic::zgpu_rgetinfo, {}, {}, Before);
  return Builder.createOperand(LLVMOperand(Builder.createExtractElement(Info, SampleCount, Before)),
                               TypeFlag::Bits16 | TypeFlag::Integer);
}

Operand *readShaderClock(CodeGenHelper &Builder, Type *ResultTy, unsigned Scope) {
  Value *Clock = Builder.callIntrinsic(zgpu::Intrinsic::zgpu_read_shader_clock, ResultTy,
                                       ConstantInt::get(Builder.mInt32Ty, Scope));
  // The clock can be asked for as one 64-bit integer or as a vector of narrower ones. The element
  // type sets the operand's width, and the vector is split into components.
  return Builder.createOperandWithWidth(
      Builder.scatterVector(Clock),
      ResultTy->getScalarType()->isIntegerTy(64) ? E_WIDTH_DOUBLE : E_WIDTH_SINGLE, false, true);
}

} // namespace zcc
