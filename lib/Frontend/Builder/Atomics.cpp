//===- Atomics.cpp - Operations that nobody interrupts --------------------------===//
//
// Memory of buffers is changed by calls of the `.oob` family, which check the buffer's
// size; memory of a work group by LLVM's own instructions. Atomic counters are words of
// buffers whose places the driver supplies.
//
//===----------------------------------------------------------------------===//

#include "Foundation/IRExtensions.h"
#include "Foundation/ModuleNames.h"
#include "Frontend/Builder/Term.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

/// The operand's first component as an integer of 32 or 64 bits.
Value *CodeGenHelper::getAtomicWord(Operand *O) {
  LLVMOperand Record = getOperandValue(O);
  assert(Record.mValues[0] && "data is NULL.");
  Term V(*this, Record.mValues[0]);
  if (V.getType()->isFloatingPointTy())
    return V.toFloat(mFloat32Ty).asBits();
  return V.getType()->getIntegerBitWidth() < 32
             ? V.cast(O->isUint() ? Instruction::ZExt : Instruction::SExt, mInt32Ty)
             : V;
}

/// Where the operand lies in memory: its own address, or that of the load that it comes from.
Value *CodeGenHelper::getAtomicAddress(Operand *O, Type *WordTy) {
  const LLVMOperand *Record = O->getLLVMOperand();
  assert(Record && "Address operand must be an instruction");
  Value *Address = Record->mAddrPointer;
  if (!Address) {
    Value *V = Record->mValues[0];
    if (auto *Extract = dyn_cast_or_null<ExtractElementInst>(V))
      V = Extract->getVectorOperand();
    auto *Load = dyn_cast_or_null<LoadInst>(V);
    assert(Load && "load instruction is expected!");
    Address = Load->getPointerOperand();
  }
  unsigned Space = Address->getType()->getPointerAddressSpace();
  uint32_t Component = O->mSwizzle[0];
  bool IsInVector = Address->getType()->getPointerElementType()->isVectorTy();
  Type *PtrTy = WordTy->getPointerTo(Space);
  if (IsInVector && Component && Component < 4) {
    uint32_t Bytes = WordTy->getScalarSizeInBits() / 8;
    return createByteOffsetPointer(Address, ConstantInt::get(mInt32Ty, Component * Bytes), PtrTy);
  }
  return Address->getType() == PtrTy ? Address : createCast(Instruction::BitCast, Address, PtrTy);
}

/// Other invocations may have changed what was known of the memory.
Operand *CodeGenHelper::makeAtomicResult(Value *Old, bool IsUnsigned) {
  int Width = Old->getType()->isIntegerTy(64) ? E_WIDTH_DOUBLE : E_WIDTH_SINGLE;
  invalidateValueCaches();
  return createOperandWithWidth(LLVMOperand(Old), Width, !IsUnsigned, IsUnsigned);
}

static unsigned getBufferAtomic(unsigned Operator, bool IsUnsigned, bool Is64Bit) {
  switch (Operator) {
#define ATOMIC(Operator, Signed, Unsigned)                                                         \
  case Operator:                                                                                   \
    if (Is64Bit)                                                                                   \
      return IsUnsigned ? Intrinsic::zgpu_atomic64_##Unsigned##_oob                                \
                        : Intrinsic::zgpu_atomic64_##Signed##_oob;                                 \
    return IsUnsigned ? Intrinsic::zgpu_atomic_##Unsigned##_oob                                    \
                      : Intrinsic::zgpu_atomic_##Signed##_oob;
    ATOMIC(EOpAtomicAdd, add, add)
    ATOMIC(EOpAtomicMin, imin, umin)
    ATOMIC(EOpAtomicMax, imax, umax)
    ATOMIC(EOpAtomicAnd, and, and)
    ATOMIC(EOpAtomicOr, or, or)
    ATOMIC(EOpAtomicXor, xor, xor)
    ATOMIC(EOpAtomicExchange, xchg, xchg)
    ATOMIC(EOpAtomicCompSwap, cmp_xchg, cmp_xchg)
#undef ATOMIC
  }
  llvm_unreachable("not an atomic operation on a buffer");
}

Operand *CodeGenHelper::generateBufferAtomic(Operand *Address, Operand *Data, Operand *Compare,
                                             unsigned Operator, bool ForceUint, bool ForceInt,
                                             uint32_t Semantics) {
  bool IsUnsigned = ForceUint || ForceInt ? ForceUint && !ForceInt : Data->isUint();
  Value *Word = getAtomicWord(Data), *Expected = Compare ? getAtomicWord(Compare) : nullptr;
  Type *WordTy = Word->getType();
  bool Is64Bit = WordTy == mInt64Ty;

  unsigned ID = getBufferAtomic(Operator, IsUnsigned, Is64Bit);
  Value *Pointer = getAtomicAddress(Address, mInt32Ty);
  SmallVector<Value *, 10> Args{Pointer, Word};
  if (Expected)
    Args.push_back(Expected);
  Args.append({mConstI32Zero, mConstI32Zero, mConstI32One});
  if (Is64Bit)
    Args.append(3, mConstI32Zero);
  Args.push_back(ConstantInt::get(mInt32Ty, Semantics));
  SmallVector<Type *, 5> Types{Pointer->getType()};
  if (Is64Bit) {
    Types = {mInt64Ty, Pointer->getType(), mInt64Ty};
    if (Expected)
      Types.push_back(mInt64Ty);
  }
  Types.push_back(mInt32Ty);
  Value *Old = callIntrinsic(ID, Types, Args);
  getModule()->getOrInsertNamedMetadata(zgpu::ModuleName::HasAtomic);
  return makeAtomicResult(Old, IsUnsigned);
}

Operand *CodeGenHelper::generateVkPointerAtomic(Operand *Address, Operand *Data, Operand *Compare,
                                                unsigned Operator, Type *ElementTy,
                                                uint32_t Semantics) {
  assert(Address->getLLVMOperand() && "Address operand must be an instruction");
  Value *Pointer = Address->getAddress();
  if (uint32_t Component = Address->mSwizzle[0]; Component && Component < 4)
    Pointer = offsetVkPointer(
        Pointer,
        ConstantInt::get(mInt32Ty, Component * getModule()->getDataLayout().getTypeAllocSize(
                                                   ElementTy->getScalarType())));
  auto Member = [&](unsigned I) { return createExtractValue(Pointer, I); };
  Value *Word = getAtomicWord(Data);
  Type *WordTy = Word->getType();
  SmallVector<Value *, 10> Args{Member(4), Word};
  if (Compare)
    Args.push_back(getAtomicWord(Compare));
  Args.append({Member(0), Member(2), mConstI32One, Member(3), mConstI32Zero, Member(1),
               ConstantInt::get(mInt32Ty, Semantics)});
  SmallVector<Type *, 5> Types{WordTy, mInt32Ty->getPointerTo(), WordTy};
  if (Compare)
    Types.push_back(WordTy);
  Types.push_back(mInt32Ty);
  Value *Old = callIntrinsic(getBufferAtomic(Operator, Data->isUint(), true), Types, Args);
  getModule()->getOrInsertNamedMetadata(zgpu::ModuleName::HasAtomic);
  return makeAtomicResult(Old, Data->isUint());
}

static AtomicRMWInst::BinOp getMemoryOperation(unsigned Operator, bool IsUnsigned) {
  switch (Operator) {
  case EOpAtomicAdd:
    return AtomicRMWInst::Add;
  case EOpAtomicMin:
    return IsUnsigned ? AtomicRMWInst::UMin : AtomicRMWInst::Min;
  case EOpAtomicMax:
    return IsUnsigned ? AtomicRMWInst::UMax : AtomicRMWInst::Max;
  case EOpAtomicAnd:
    return AtomicRMWInst::And;
  case EOpAtomicOr:
    return AtomicRMWInst::Or;
  case EOpAtomicXor:
    return AtomicRMWInst::Xor;
  case EOpAtomicExchange:
    return AtomicRMWInst::Xchg;
  }
  llvm_unreachable("not an atomic operation");
}

Operand *CodeGenHelper::generateAtomicRMW(Operand *Address, Operand *Data, Operand *Compare,
                                          unsigned Operator, bool ForceUint, bool ForceInt,
                                          uint32_t Semantics) {
  bool IsUnsigned = ForceUint || ForceInt ? ForceUint && !ForceInt : Data->isUint();
  Value *Word = getAtomicWord(Data);
  Value *Pointer = getAtomicAddress(Address, Word->getType());
  Align WordAlign(Word->getType()->getScalarSizeInBits() / 8);
  zgpu::MemoryOrdering Ordering;
  zgpu::Sync Sync = decodeSemantics(Semantics, Ordering);
  AtomicOrdering InIR = zgpu::getIROrdering(Ordering, Sync, false);
  if (Operator == EOpAtomicCompSwap) {
    assert(Compare && "Compare can't be null for AtomicCmpXchgInst");
    Value *Exchange = insertInstruction(
        new AtomicCmpXchgInst(Pointer, getAtomicWord(Compare), Word, WordAlign, InIR,
                              AtomicCmpXchgInst::getStrongestFailureOrdering(InIR),
                              zgpu::encodeSync(getContext(), Sync)));
    return makeAtomicResult(createExtractValue(Exchange, 0), IsUnsigned);
  }
  constexpr uint32_t Reads = 1 << 18, Writes = 1 << 19;
  Sync.HasRead = Semantics & Reads;
  Sync.HasWrite = Semantics & Writes;
  Value *Old =
      insertInstruction(new AtomicRMWInst(getMemoryOperation(Operator, IsUnsigned), Pointer, Word,
                                          WordAlign, InIR, zgpu::encodeSync(getContext(), Sync)));
  return makeAtomicResult(Old, IsUnsigned);
}

//===----------------------------------------------------------------------===//
// Atomic counters
//===----------------------------------------------------------------------===//

// The driver says in named constants where the buffers of counters lie, and how far a counter is
// from the next one.
constexpr unsigned CounterBases32 = 29, CounterBases64 = 30, CounterStride = 31;
constexpr unsigned CounterBindings = 8;

Operand *CodeGenHelper::getCounterConstant(unsigned Number) {
  if (Symbol *Known = findNamedConstantSymbol(Number); Known && Known->operand)
    return Known->operand;
  bool IsArray = Number != CounterStride, IsPair = Number == CounterBases64;
  SymbolType Ty(IsPair ? ST_VEC2 : ST_SCALAR, EvpqHigh, IsArray, EvqUniform,
                IsArray ? CounterBindings : 0);
  Ty.basicType = BasicType::UInt;
  Symbol *Sym = getOrCreateNamedConstantSymbol(Number, Ty);
  return IsArray ? declareNamedConstantArray(Sym, IsPair ? 2 : 1, CounterBindings, false, true)
                 : declareWithOperand(Sym, mInt32Ty, mConstI32Zero,
                                      TypeFlag::Integer | TypeFlag::Unsigned);
}

void CodeGenHelper::computeAtomicCounterAddress(LLVMOperand &Counter, Symbol *Sym) {
  assert(Sym->binding < CounterBindings && "invalid atomic counter binding");
  Value *Bases =
      getCounterConstant(mUse64BitAddressing ? CounterBases64 : CounterBases32)->getAddress();
  Value *BaseWord = createLoad(extractElementAt(Bases, Sym->binding));
  if (mUse64BitAddressing)
    BaseWord = createCast(Instruction::BitCast, BaseWord, mInt64Ty);
  Term Base(*this, BaseWord);
  Term Stride(*this, getOperandValue(getCounterConstant(CounterStride)).mValues[0]);
  Term Offset = Stride * Sym->layoutOffset;
  if (mUse64BitAddressing)
    Offset = Offset.cast(Instruction::ZExt, mInt64Ty);
  Counter.mAddrPointer =
      (Base + Offset)
          .cast(Instruction::IntToPtr, mInt32Ty->getPointerTo(zgpu::AddressSpace::Global));
}

Operand *CodeGenHelper::computeAtomicCounterElementAddress(Operand *Counter, Value *Index) {
  Value *Base = Counter->getAddress();
  assert(Base && Index && "baseVal && idxVal");
  if (Index->getType()->isPointerTy())
    Index = createLoad(Index);
  Term Distance = Term(*this, createImplicitCast(Index, mInt32Ty, true, true)) * 4;
  Term Stride(*this, getOperandValue(getCounterConstant(CounterStride)).mValues[0]);
  Value *Address = createByteOffsetPointer(Base, Distance * Stride, Base->getType());
  return createOperand(LLVMOperand::atAddress(Address), TypeFlag::Integer | TypeFlag::Unsigned,
                       Counter->mSymbol);
}

Operand *CodeGenHelper::generateAtomicCounterOp(Operand *Counter, unsigned Operator) {
  bool IsQuery = Operator == EOpAtomicCounter, IsDecrement = Operator == EOpAtomicCounterDecrement;
  zgpu::Sync Sync;
  Sync.Scope = zgpu::MemoryScope::Device;
  Sync.MemoryTypes = zgpu::MemoryType::AtomicCounter;
  Sync.HasRead = true;
  Sync.HasWrite = !IsQuery;
  Term Old(*this, insertInstruction(new AtomicRMWInst(
                      IsDecrement ? AtomicRMWInst::Sub : AtomicRMWInst::Add, Counter->getAddress(),
                      IsQuery ? mConstI32Zero : mConstI32One, Align(4), AtomicOrdering::Monotonic,
                      zgpu::encodeSync(getContext(), Sync))));
  return makeAtomicResult(IsDecrement ? Old - 1 : Old, true);
}

} // namespace zcc
