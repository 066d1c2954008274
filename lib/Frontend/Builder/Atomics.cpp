//===- Atomics.cpp - Operations that nobody interrupts --------------------------===//
//
// Memory of buffers is changed by calls of the `.oob` family, which check the buffer's
// size; memory of a work group by LLVM's own instructions. Atomic counters are words of
// buffers whose places the driver supplies.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Atomics.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/ModuleNames.h"
#include "Frontend/Builder/Addresses.h"
#include "Frontend/Builder/BufferPointers.h"
#include "Frontend/Builder/NamedConstants.h"
#include "Frontend/Builder/Term.h"
#include "Symbols/NamedConstants.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

/// The operand's first component as an integer of 32 or 64 bits.
static Value *getAtomicWord(CodeGenHelper &Builder, Operand *O) {
  LLVMOperand Record = Builder.getOperandValue(O);
  assert(Record.mValues[0] && "data is NULL.");
  Term V(Builder, Record.mValues[0]);
  // Floating-point values are brought to 32 bits first and then taken bit for bit, so an exchange
  // moves the pattern and not a rounded integer.
  if (V.getType()->isFloatingPointTy())
    return V.toFloat(Builder.mFloat32Ty).asBits();
  // The operand's sign decides how a narrow integer grows: 16 bits that are all set become 65535
  // if unsigned and -1 otherwise. Words of 32 and 64 bits stay as they are.
  return V.getType()->getIntegerBitWidth() < 32
             ? V.cast(O->isUint() ? Instruction::ZExt : Instruction::SExt, Builder.mInt32Ty)
             : V;
}

/// Where the operand lies in memory: its own address, or that of the load that it comes from.
static Value *getAtomicAddress(CodeGenHelper &Builder, Operand *O, Type *WordTy) {
  const LLVMOperand *Record = O->getLLVMOperand();
  assert(Record && "Address operand must be an instruction");
  Value *Address = Record->mAddrPointer;
  // An operand that was already read has only a value. The way back leads through the extraction
  // of a component, if there is one, to the load, whose pointer is the place to change.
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
  // A place inside a vector needs an offset for all but the first component. Component 2 of 32-bit
  // words lies 8 bytes on. Selectors of 4 and above name no component and add nothing.
  if (IsInVector && Component && Component < 4) {
    uint32_t Bytes = WordTy->getScalarSizeInBits() / 8;
    return createByteOffsetPointer(Builder, Address,
                                   ConstantInt::get(Builder.mInt32Ty, Component * Bytes), PtrTy);
  }
  return Address->getType() == PtrTy ? Address
                                     : Builder.createCast(Instruction::BitCast, Address, PtrTy);
}

/// Other invocations may have changed what was known of the memory.
static Operand *makeAtomicResult(CodeGenHelper &Builder, Value *Old, bool IsUnsigned) {
  // Old is what the memory held before the operation, or what the caller made of it. Its type
  // alone decides the width of the result.
  int Width = Old->getType()->isIntegerTy(64) ? E_WIDTH_DOUBLE : E_WIDTH_SINGLE;
  Builder.invalidateValueCaches();
  return Builder.createOperandWithWidth(LLVMOperand(Old), Width, !IsUnsigned, IsUnsigned);
}

// Picks the intrinsic by operation, sign and width. An operator outside the table is a mistake of
// the caller and ends in the unreachable below.
static unsigned getBufferAtomic(unsigned Operator, bool IsUnsigned, bool Is64Bit) {
  switch (Operator) {
#define ATOMIC(Operator, Signed, Unsigned)                                                         \
  case Operator:                                                                                   \
    if (Is64Bit)                                                                                   \
      return IsUnsigned ? Intrinsic::zgpu_atomic64_##Unsigned##_oob                                \
                        : Intrinsic::zgpu_atomic64_##Signed##_oob;                                 \
    return IsUnsigned ? Intrinsic::zgpu_atomic_##Unsigned##_oob                                    \
                      : Intrinsic::zgpu_atomic_##Signed##_oob;
    // Only minimum and maximum depend on the sign: a word with all bits set is the largest
    // unsigned number but -1 as a signed one. The other operations name the same intrinsic twice.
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

/// Is the word in memory unsigned?
static bool isUnsigned(const AtomicOperation &Operation) {
  // One flag alone overrides the data's type. If both are set the word counts as signed, and if
  // neither is, the data operand decides.
  return Operation.ForceUint || Operation.ForceInt ? Operation.ForceUint && !Operation.ForceInt
                                                   : Operation.Data->isUint();
}

Operand *generateBufferAtomic(CodeGenHelper &Builder, Operand *Address,
                              const AtomicOperation &Operation) {
  bool IsUnsigned = isUnsigned(Operation);
  Value *Word = getAtomicWord(Builder, Operation.Data),
        *Expected = Operation.Compare ? getAtomicWord(Builder, Operation.Compare) : nullptr;
  Type *WordTy = Word->getType();
  // The data's width chooses the family of intrinsics, so a 64-bit operand is enough to get a
  // 64-bit operation.
  bool Is64Bit = WordTy == Builder.mInt64Ty;

  unsigned ID = getBufferAtomic(Operation.Operator, IsUnsigned, Is64Bit);
  // The pointer is one to 32-bit words even when the data has 64 bits. The width is told by the
  // intrinsic and by the overloaded types.
  Value *Pointer = getAtomicAddress(Builder, Address, Builder.mInt32Ty);
  // The new word comes before the expected one, the reverse of the order that LLVM's cmpxchg takes
  // in generateAtomicRMW.
  SmallVector<Value *, 10> Args{Pointer, Word};
  if (Expected)
    Args.push_back(Expected);
  Args.append({Builder.mConstI32Zero, Builder.mConstI32Zero, Builder.mConstI32One});
  // The 64-bit calls take three more operands, which must stand before the semantics. With a word
  // to compare, that makes 3 + 3 + 3 + 1 = 10 arguments.
  if (Is64Bit)
    Args.append(3, Builder.mConstI32Zero);
  Args.push_back(ConstantInt::get(Builder.mInt32Ty, Operation.Semantics));
  // These are the overloaded types, in the order that the intrinsic's declaration needs. The
  // 32-bit form lists only the pointer and the last integer; the 64-bit form also lists the
  // result, the data and, if present, the word to compare.
  SmallVector<Type *, 5> Types{Pointer->getType()};
  if (Is64Bit) {
    Types = {Builder.mInt64Ty, Pointer->getType(), Builder.mInt64Ty};
    if (Expected)
      Types.push_back(Builder.mInt64Ty);
  }
  Types.push_back(Builder.mInt32Ty);
  Value *Old = Builder.callIntrinsic(ID, Types, Args);
  // The entry is made once for the module, and later operations find it there.
  Builder.getModule()->getOrInsertNamedMetadata(zgpu::ModuleName::HasAtomic);
  return makeAtomicResult(Builder, Old, IsUnsigned);
}

// Here the address is an aggregate of at least five members and not an LLVM pointer. Its members
// are handed to the 64-bit intrinsics one by one.
Operand *generateVkPointerAtomic(CodeGenHelper &Builder, Operand *Address,
                                 const AtomicOperation &Operation, Type *ElementTy) {
  assert(Address->getLLVMOperand() && "Address operand must be an instruction");
  Value *Pointer = Address->getAddress();
  // The offset must be added before the members are taken out, because Member reads Pointer when
  // it is called. With elements of 4 bytes, component 3 moves the pointer by 12.
  if (uint32_t Component = Address->mSwizzle[0]; Component && Component < 4)
    Pointer = offsetVkPointer(
        Builder, Pointer,
        ConstantInt::get(Builder.mInt32Ty,
                         Component * Builder.getModule()->getDataLayout().getTypeAllocSize(
                                         ElementTy->getScalarType())));
  auto Member = [&](unsigned I) { return Builder.createExtractValue(Pointer, I); };
  Value *Word = getAtomicWord(Builder, Operation.Data);
  Type *WordTy = Word->getType();
  // Member 4 stands where generateBufferAtomic passes its pointer, and the order of data and
  // comparison is the same as there.
  SmallVector<Value *, 10> Args{Member(4), Word};
  if (Operation.Compare)
    Args.push_back(getAtomicWord(Builder, Operation.Compare));
  // This is the 64-bit argument list of generateBufferAtomic with members 0, 2, 3 and 1 in place
  // of four of its zeros. The one and the remaining zero keep their positions, so a change to
  // either list has to respect the other.
  Args.append({Member(0), Member(2), Builder.mConstI32One, Member(3), Builder.mConstI32Zero,
               Member(1), ConstantInt::get(Builder.mInt32Ty, Operation.Semantics)});
  SmallVector<Type *, 5> Types{WordTy, Builder.mInt32Ty->getPointerTo(), WordTy};
  if (Operation.Compare)
    Types.push_back(WordTy);
  Types.push_back(Builder.mInt32Ty);
  // The 64-bit family is asked for whatever the word's width; a 32-bit word differs only in the
  // types listed above.
  Value *Old = Builder.callIntrinsic(
      getBufferAtomic(Operation.Operator, Operation.Data->isUint(), true), Types, Args);
  Builder.getModule()->getOrInsertNamedMetadata(zgpu::ModuleName::HasAtomic);
  return makeAtomicResult(Builder, Old, Operation.Data->isUint());
}

// Comparing and swapping is an instruction of its own in LLVM, so it is absent here and must be
// dealt with before this is called.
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

Operand *generateAtomicRMW(CodeGenHelper &Builder, Operand *Address,
                           const AtomicOperation &Operation) {
  bool IsUnsigned = isUnsigned(Operation);
  Value *Word = getAtomicWord(Builder, Operation.Data);
  // The pointer takes the type of the word and not that of the variable, because the instruction
  // wants both to agree. A float in memory is thus reached as a 32-bit integer.
  Value *Pointer = getAtomicAddress(Builder, Address, Word->getType());
  // The word is taken to lie at a multiple of its own size: 4 bytes for 32 bits, 8 for 64.
  Align WordAlign(Word->getType()->getScalarSizeInBits() / 8);
  zgpu::MemoryOrdering Ordering;
  // decodeSemantics also fills Ordering, so it has to run before the ordering is translated for
  // LLVM.
  zgpu::Sync Sync = decodeSemantics(Operation.Semantics, Ordering);
  AtomicOrdering InIR = zgpu::getIROrdering(Ordering, Sync, false);
  if (Operation.Operator == EOpAtomicCompSwap) {
    assert(Operation.Compare && "Compare can't be null for AtomicCmpXchgInst");
    // LLVM takes the expected word first and the new one second. A failed comparison stores
    // nothing, so its ordering can't include a release: acquire-release becomes acquire.
    Value *Exchange = Builder.insertInstruction(
        new AtomicCmpXchgInst(Pointer, getAtomicWord(Builder, Operation.Compare), Word, WordAlign,
                              InIR, AtomicCmpXchgInst::getStrongestFailureOrdering(InIR),
                              zgpu::encodeSync(Builder.getContext(), Sync)));
    // The instruction yields a pair of the old word and a success bit. Callers get the word and
    // can compare it themselves.
    return makeAtomicResult(Builder, Builder.createExtractValue(Exchange, 0), IsUnsigned);
  }
  // Bits 18 and 19 of the semantics overwrite both flags in Sync, whatever decodeSemantics left
  // there. The comparison above has returned by now and keeps the decoded ones.
  constexpr uint32_t Reads = 1 << 18, Writes = 1 << 19;
  Sync.HasRead = Operation.Semantics & Reads;
  Sync.HasWrite = Operation.Semantics & Writes;
  Value *Old = Builder.insertInstruction(
      new AtomicRMWInst(getMemoryOperation(Operation.Operator, IsUnsigned), Pointer, Word,
                        WordAlign, InIR, zgpu::encodeSync(Builder.getContext(), Sync)));
  return makeAtomicResult(Builder, Old, IsUnsigned);
}

//===----------------------------------------------------------------------===//
// Atomic counters
//===----------------------------------------------------------------------===//

/// The driver says in named constants where the buffers of counters lie, and how far a counter is
/// from the next one.
static Operand *getCounterConstant(CodeGenHelper &Builder, unsigned Number) {
  // The first use declares the constant and gives it an operand; later uses return that operand,
  // so each constant is declared once.
  if (Symbol *Known = findNamedConstantSymbol(Builder, Number); Known && Known->operand)
    return Known->operand;
  // The stride is a single number, while the bases are arrays with one entry for each binding. A
  // 64-bit base is held as two unsigned words.
  bool IsArray = Number != NamedConstant::AtomicCounterStride,
       IsPair = Number == NamedConstant::AtomicCounterBasesPtr64;
  SymbolType Ty(IsPair ? ST_VEC2 : ST_SCALAR, EvpqHigh, IsArray, EvqUniform,
                IsArray ? NamedConstant::NumCounterBases : 0);
  Ty.basicType = BasicType::UInt;
  Symbol *Sym = getOrCreateNamedConstantSymbol(Builder, Number, Ty);
  return IsArray ? declareNamedConstantArray(Builder, Sym, IsPair ? 2 : 1,
                                             NamedConstant::NumCounterBases, false, true)
                 : declareWithOperand(Builder, Sym, Builder.mInt32Ty, Builder.mConstI32Zero,
                                      TypeFlag::Integer | TypeFlag::Unsigned);
}

void computeAtomicCounterAddress(CodeGenHelper &Builder, LLVMOperand &Counter, Symbol *Sym) {
  // The binding is the index into the array of bases, so it must be less than the array's length.
  assert(Sym->binding < NamedConstant::NumCounterBases && "invalid atomic counter binding");
  Value *Bases = getCounterConstant(Builder, Builder.mUse64BitAddressing
                                                 ? NamedConstant::AtomicCounterBasesPtr64
                                                 : NamedConstant::AtomicCounterBasesPtr32)
                     ->getAddress();
  Value *BaseWord = Builder.createLoad(Builder.extractElementAt(Bases, Sym->binding));
  // The two words loaded from the array are read together as one 64-bit integer, so that the
  // offset can be added to it.
  if (Builder.mUse64BitAddressing)
    BaseWord = Builder.createCast(Instruction::BitCast, BaseWord, Builder.mInt64Ty);
  Term Base(Builder, BaseWord);
  Term Stride(
      Builder,
      Builder.getOperandValue(getCounterConstant(Builder, NamedConstant::AtomicCounterStride))
          .mValues[0]);
  // The stride scales the offset: with an offset of 8 and a stride of 2 the counter lies 16 bytes
  // behind the base. The product is formed in 32 bits and widened afterwards without a sign, so it
  // has to fit into 32 bits.
  Term Offset = Stride * Sym->layoutOffset;
  if (Builder.mUse64BitAddressing)
    Offset = Offset.cast(Instruction::ZExt, Builder.mInt64Ty);
  Counter.mAddrPointer =
      (Base + Offset)
          .cast(Instruction::IntToPtr, Builder.mInt32Ty->getPointerTo(zgpu::AddressSpace::Global));
}

Operand *computeAtomicCounterElementAddress(CodeGenHelper &Builder, Operand *Counter,
                                            Value *Index) {
  Value *Base = Counter->getAddress();
  assert(Base && Index && "baseVal && idxVal");
  // The index may come as the address of a variable, in which case its present value is loaded
  // first.
  if (Index->getType()->isPointerTy())
    Index = Builder.createLoad(Index);
  Index = Builder.createImplicitCast(Index, Builder.mInt32Ty, true, true);
  Value *Limited = limitIndex(Builder, Index, Counter->getSymbol()->type.getLocationCount());
  // A counter takes 4 bytes before the stride is applied. Element 3 with a stride of 2 is
  // therefore 3 * 4 * 2 = 24 bytes from the first.
  Term Distance = Term(Builder, Limited) * 4;
  Term Stride(
      Builder,
      Builder.getOperandValue(getCounterConstant(Builder, NamedConstant::AtomicCounterStride))
          .mValues[0]);
  Value *Address = createByteOffsetPointer(Builder, Base, Distance * Stride, Base->getType());
  LLVMOperand Element = LLVMOperand::atAddress(Address);
  // The address uses the limited index, and the one asked for is kept beside it.
  // generateAtomicCounterOp needs it to tell a counter that exists from the one that took its
  // place.
  if (Limited != Index)
    Element.mIndexInst = Index;
  return Builder.createOperand(Element, TypeFlag::Integer | TypeFlag::Unsigned, Counter->mSymbol);
}

Operand *generateAtomicCounterOp(CodeGenHelper &Builder, Operand *Counter, unsigned Operator) {
  // Whatever is neither a query nor a decrement is done as an increment. A query adds zero, so
  // that it too is an atomic access.
  bool IsQuery = Operator == EOpAtomicCounter, IsDecrement = Operator == EOpAtomicCounterDecrement;
  zgpu::Sync Sync;
  Sync.Scope = zgpu::MemoryScope::Device;
  Sync.MemoryTypes = zgpu::MemoryType::AtomicCounter;
  Sync.HasRead = true;
  Sync.HasWrite = !IsQuery;
  // A counter that isn't there is 0 and stays so. The one in its place gets nothing.
  Value *IsThere = nullptr, *Step = IsQuery ? Builder.mConstI32Zero : Builder.mConstI32One;
  if (Value *Index = Counter->getLLVMOperand()->mIndexInst) {
    // The comparison is unsigned, so a negative index counts as out of range too. For index 7 in
    // an array of four it is false, Step becomes 0, and the counter that is really addressed keeps
    // its value.
    IsThere = Term(Builder, Index)
                  .compare(CmpInst::ICMP_ULT, Counter->getSymbol()->type.getLocationCount());
    Step = IsQuery ? Step : Builder.createCast(Instruction::ZExt, IsThere, Builder.mInt32Ty);
  }
  // Monotonic makes the change of the counter atomic but puts no order on accesses to other
  // memory.
  Term Old(Builder,
           Builder.insertInstruction(new AtomicRMWInst(
               IsDecrement ? AtomicRMWInst::Sub : AtomicRMWInst::Add, Counter->getAddress(), Step,
               Align(4), AtomicOrdering::Monotonic, zgpu::encodeSync(Builder.getContext(), Sync))));
  // A decrement returns the new value and an increment the old one. From 5, an increment returns 5
  // and leaves 6, while a decrement returns 4 and leaves 4.
  Value *Result = IsDecrement ? Old - 1 : Old;
  // What was read belongs to the counter in the missing one's place, so it must not reach the
  // shader.
  if (IsThere)
    Result = Builder.createSelect(IsThere, Result, Builder.mConstI32Zero);
  return makeAtomicResult(Builder, Result, true);
}

} // namespace zcc
