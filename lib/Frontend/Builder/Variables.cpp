//===- Variables.cpp - Storage of symbols -----------------------------------===//
//
// A variable of a function is an alloca in its first block. All others are globals:
//
//   uniforms, buffers, shared memory   a named address space; the address is its null pointer
//   inputs and outputs                 a plain global, which finalizeShader copies in and out
//   samplers and textures              a global that stands for the slot; it has no address
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Variables.h"
#include "Foundation/IRExtensions.h"
#include "Frontend/Builder/Marks.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/Types.h"
#include "Symbols/BuiltInVariables.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "llvm/Support/SaveAndRestore.h"

using namespace llvm;

namespace zcc {

/// The GPU delivers these in registers, whatever the stage does with its other inputs.
static bool comesInRegister(const Symbol &Sym, unsigned ShaderType) {
  // declareGlobal hands the answer to getOrInsertSymbolGlobal as NoNamedSpace. Qualifiers that
  // aren't listed give false.
  switch (Sym.type.qualifier) {
  case EvqTessCoord:
  case EvqFramebufferClock:
  case EvqViewID:
  case EvqDeviceIndex:
  case EvqPrimitiveID:
    return true;
  // This one depends on the stage: in a fragment shader it is treated like the other inputs.
  case EvqPrimitiveIDIn:
    return ShaderType != ZGLC_SHADERTYPE_Fragment;
  default:
    return false;
  }
}

/// The type of the symbol's storage. ElementTy is that of a scalar.
static Type *getStorageType(const CodeGenHelper &Builder, const Symbol &Sym, Type *ElementTy,
                            bool Widen) {
  const SymbolType &Ty = Sym.type;
  // Only the two 16-bit types are replaced; an ElementTy of another width passes unchanged.
  if (Widen && ElementTy == Builder.mFloat16Ty)
    ElementTy = Builder.mFloat32Ty;
  else if (Widen && ElementTy == Builder.mInt16Ty)
    ElementTy = Builder.mInt32Ty;
  // This comes after the widening and overrides the caller's ElementTy. It holds for scalars only.
  if (Ty.basicType == BasicType::UInt64 && Ty.dimension == ST_SCALAR)
    ElementTy = Builder.mInt64Ty;

  // The flag without dimensions adds no array: the code below then returns the type of one
  // element. Arrays of structures and matrices take their scalars from the symbol's own flags and
  // ignore ElementTy.
  if (Sym.has(SymbolFlag::isArray) && Ty.arrayDimensions) {
    if (Ty.fields || Ty.isMatrix())
      return getLLVMTypeForSymbolType(Builder, Ty.arrayDimensions, Ty, Widen);
    Type *Result = Ty.isVector() ? FixedVectorType::get(ElementTy, Ty.getVectorSize()) : ElementTy;
    for (uint32_t Length : reverse(*Ty.arrayDimensions))
      Result = ArrayType::get(Result, Length);
    return Result;
  }
  if (Ty.fields)
    return getStructTypeForFields(Builder, *Ty.fields, Widen);
  // Unlike an array of matrices, a single matrix is built from ElementTy.
  if (Ty.isMatrix())
    return ArrayType::get(FixedVectorType::get(ElementTy, Ty.getNumRows()), Ty.getNumCols());
  return Ty.isVector() ? FixedVectorType::get(ElementTy, Ty.getVectorSize()) : ElementTy;
}

GlobalVariable *getOrInsertSymbolGlobal(CodeGenHelper &Builder, StringRef Name, bool SmallAlignment,
                                        Type *Ty, unsigned Category, Constant *Initializer,
                                        bool NoNamedSpace) {
  return Builder.getModuleUpdater().getOrInsertSymbolGlobal(
      Builder.getModule(), Builder.mShaderType, Name, SmallAlignment, Ty, Category, Initializer,
      NoNamedSpace);
}

static void setMatrixShape(LLVMOperand &Record, const SymbolType &Ty) {
  if (Ty.isMatrix()) {
    Record.mRowSize = Ty.getNumRows();
    Record.mColSize = Ty.getNumCols();
  }
}

static LLVMOperand declareGlobal(CodeGenHelper &Builder, StringRef Name, Symbol &Sym,
                                 Type *ElementTy, Type *ExplicitTy, bool Widen,
                                 Constant *Initializer) {
  // True also finds globals with internal linkage. A name that exists already is reused, and then
  // ElementTy, Widen and Initializer have no effect.
  GlobalVariable *GV = Builder.getModule()->getGlobalVariable(Name, true);
  if (!GV && Sym.category == zgpu::LGT_ACCELERATION_STRUCTURE) {
    // The shader stores a handle in it before it is read.
    GV = new GlobalVariable(*Builder.getModule(), ExplicitTy, false, GlobalValue::ExternalLinkage,
                            UndefValue::get(ExplicitTy), Name);
  } else if (!GV) {
    // What the driver fills, and memory of a work group, has 32 bits whatever its precision.
    Widen |= Sym.category == zgpu::LGT_UNIFORM || Sym.category == zgpu::LGT_STORAGE_BUFFER ||
             Sym.category == zgpu::LGT_SHARED;
    // An explicit type is taken as it is, so Widen doesn't reach it.
    Type *Ty = ExplicitTy ? ExplicitTy : getStorageType(Builder, Sym, ElementTy, Widen);
    // An array initializer decides the type, including its length, over what the symbol says.
    if (Initializer && !ExplicitTy && Initializer->getType()->isArrayTy())
      Ty = Initializer->getType();
    // The conversion of the initializer must yield a constant, which the cast below demands,
    // because a global has no block to hold instructions. The old value of the flag returns at the
    // end of this branch.
    SaveAndRestore<bool> IsGlobal(Builder.mGlobalScopeCode, true);
    if (Initializer)
      Initializer = cast<Constant>(Builder.createImplicitCast(Initializer, Ty, true, true));
    bool IsScalar = !Sym.type.isVector();
    GV = getOrInsertSymbolGlobal(Builder, Name, IsScalar, Ty, Sym.category, Initializer,
                                 comesInRegister(Sym, Builder.mShaderType));
  }
  assert(GV && "GlobalVariable should not be Null here");
  assert((!ExplicitTy || GV->getValueType() == ExplicitTy) &&
         "two variables of one name have other types");

  // There are three cases: a sampler gets a null pointer in the private space wherever its global
  // lies, a global in a named space gets the null pointer of that space, and any other global is
  // its own address.
  Value *Address = GV;
  if (Sym.type.isSamplerOrTexture())
    Address = getNullPointerInAddressSpace(GV, zgpu::AddressSpace::Private);
  else if (zgpu::isNamedAddressSpace(GV->getAddressSpace()))
    Address = getNullPointerInAddressSpace(GV, GV->getAddressSpace());
  LLVMOperand Record = LLVMOperand::atAddress(Address);
  // The null address no longer tells which slot is meant, so the global itself is kept beside it.
  if (Sym.type.isSamplerOrTexture())
    Record.mSymbolPointer = GV;
  setMatrixShape(Record, Sym.type);
  return Record;
}

static LLVMOperand declareLocal(CodeGenHelper &Builder, Symbol &Sym, Type *ElementTy,
                                Type *ExplicitTy) {
  const SymbolType &Ty = Sym.type;
  bool IsParameter = Sym.has(SymbolFlag::isParameter);
  bool IsAggregate = Sym.has(SymbolFlag::isArray) || Ty.dimension == ST_STRUCT || Ty.isMatrix();
  LLVMOperand Record;
  // These parameters live in memory that the argument points to, so no alloca is made and both
  // type parameters go unused. mCurrentArgument must already be the argument that belongs to Sym.
  // A scalar or vector that is only read in gets an alloca like a local variable, and its value
  // isn't stored here.
  if (Sym.has(SymbolFlag::isOutParameter) || (IsParameter && IsAggregate)) {
    assert(Builder.mCurrentArgument && !Builder.mCurrentArgument->hasStructRetAttr() &&
           "!arg->hasStructRetAttr()");
    Record = LLVMOperand::atAddress(Builder.mCurrentArgument);
  } else {
    Type *StorageTy = ExplicitTy ? ExplicitTy : getStorageType(Builder, Sym, ElementTy, false);
    AllocaInst *Variable = Builder.createEntryAlloca(StorageTy);
    markPrecise(Builder, Variable, Sym.has(SymbolFlag::isPrecise));
    // Reading a variable before it is set gives zeros, so that a shader's fault shows the same
    // picture each time. Arrays are left out for their size.
    if (!StorageTy->isArrayTy() || Ty.isMatrix())
      zeroInitialize(Builder, StorageTy, Variable);
    Record = LLVMOperand::atAddress(Variable);
  }
  setMatrixShape(Record, Ty);
  return Record;
}

LLVMOperand declareVariable(CodeGenHelper &Builder, StringRef Name, Type *ElementTy, Symbol *Sym,
                            Type *ExplicitTy, bool Widen, Constant *Initializer) {
  assert(Sym && "Symbol sym is Null");
  Builder.keepOperands(); // the symbol gets one
  // The category must be set before this call, as it alone decides between the two. Name, Widen
  // and Initializer are dropped for variables of a function.
  return Sym->category == FunctionCategory
             ? declareLocal(Builder, *Sym, ElementTy, ExplicitTy)
             : declareGlobal(Builder, Name, *Sym, ElementTy, ExplicitTy, Widen, Initializer);
}

// The symbol is made only to give declareVariable a type and a category. The result is the
// address, so a caller has to load the number. A second call with the same name makes another
// symbol but finds the same global.
Value *declareFloatGlobal(CodeGenHelper &Builder, StringRef Name) {
  Symbol *Sym =
      Builder.mSymbolManager->createSymbol(SymbolType(ST_SCALAR, EvpqHigh, false, EvqGlobal, 0), 0);
  Sym->name = Name.str();
  Sym->category = zgpu::LGT_INPUT_8;
  return declareVariable(Builder, Name, Builder.mFloat32Ty, Sym).mAddrPointer;
}

// The address is a null pointer in the space of the global, without the test for a named space
// that declareGlobal makes. Samplers and matrix shapes get no treatment here either.
LLVMOperand declarePlainGlobal(CodeGenHelper &Builder, StringRef Name, Symbol *Sym, Type *Ty) {
  GlobalVariable *GV = Builder.getModule()->getGlobalVariable(Name, true);
  if (!GV)
    GV = getOrInsertSymbolGlobal(Builder, Name, false, Ty, Sym->category, nullptr, false);
  // This also changes the alignment of a global that was found by name.
  GV->setAlignment(Align(4));
  return LLVMOperand::atAddress(getNullPointerInAddressSpace(GV, GV->getAddressSpace()));
}

void addSymbolConstantBufferLocation(CodeGenHelper &Builder, Symbol *Sym) {
  // The block must have been declared under the symbol's own name before. Globals with internal
  // linkage aren't found by this lookup.
  GlobalVariable *GV = Builder.getModule()->getGlobalVariable(Sym->name);
  assert(GV && "GV != __null");
  zgpu::CBLocation Location;
  Location.Global = GV;
  // The slot number shares its word with a flag that says the record covers the block as a whole,
  // which is why MemberIndex names no member.
  Location.cbSlot = Sym->symbolID | zgpu::CBLocation::WholeBlock;
  Location.MemberIndex = ~0u;
  Location.BufferSize = Sym->type.getSize();
  Location.DescriptorSet = Sym->bindingSet;
  Location.Binding = Sym->binding;
  Location.DescriptorStride = DescriptorBytes;
  Location.DynamicOffset = Location.LastDynamicOffset = ~0u;
  Builder.getModuleUpdater().addConstantBufferLocation(Builder.getModule(), Location);
}

} // namespace zcc
