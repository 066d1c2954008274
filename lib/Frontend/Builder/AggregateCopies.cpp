//===- AggregateCopies.cpp - Arrays, structures and matrices in memory ------===//
//
// Aggregates are copied member by member. Their types may differ in precision, and a
// matrix in a block may lie by rows or with gaps between its columns.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/AggregateCopies.h"
#include "Frontend/Builder/Addresses.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/Types.h"
#include "Request/CompileData.h"
#include "Request/InfoSink.h"
#include "llvm/IR/IRBuilder.h"

using namespace llvm;

namespace zcc {

// Stores arrays, structures and matrices into memory, converting each number to the type that the
// destination holds. Arrays and structures split by their source: a pointer goes to
// copyWithConversion, which walks both places in step, and a value goes to storeAggregate, which
// takes it apart. copyWithConversion first tries one memcpy, then a loop, then separate loads and
// stores, and decides anew at each level of nesting. Matrices come as separate components in
// column order and are gathered into vectors before they are stored. copyInLoop leaves the builder
// in a new block, so a block noted before a copy may no longer be the current one after it.
static uint64_t countMembers(Type *Ty) {
  return Ty->isArrayTy() ? Ty->getArrayNumElements() : Ty->getStructNumElements();
}

// Vectors count by their components, so an array of three structures of a four-component vector
// and a float has 3 * (4 + 1) = 15 numbers. An empty array or structure has none.
uint64_t countNumbers(Type *Ty) {
  if (auto *Vector = dyn_cast<FixedVectorType>(Ty))
    return Vector->getNumElements();
  if (Ty->isArrayTy())
    return Ty->getArrayNumElements() * countNumbers(Ty->getArrayElementType());
  if (!Ty->isStructTy())
    return 1;
  uint64_t Sum = 0;
  for (Type *Member : cast<StructType>(Ty)->elements())
    Sum += countNumbers(Member);
  return Sum;
}

/// Takes the loads that copy a value off Left; a loop has those of one element. Returns false when
/// there are more.
static bool takeLoads(Type *Ty, uint64_t &Left) {
  // Left is unsigned, so a decrement at zero would wrap round to a huge budget.
  if (!Left)
    return false;
  // A vector is one load here, though countNumbers counts its components. The load that brings
  // Left to zero already fails, so a budget of 1024 admits 1023 loads.
  if (!Ty->isAggregateType())
    return --Left;
  if (Ty->isStructTy())
    return all_of(cast<StructType>(Ty)->elements(),
                  [&](Type *Member) { return takeLoads(Member, Left); });
  // The size decides as it does in isCopiedInLoop: 300 floats cost one load because the loop's
  // body is written once, while 256 floats cost 256.
  const bool IsLoop = countNumbers(Ty) > LongestUnrolledCopy;
  for (uint64_t I = 0; I != (IsLoop ? 1 : Ty->getArrayNumElements()); ++I)
    if (!takeLoads(Ty->getArrayElementType(), Left))
      return false;
  return true;
}

// An array is never large in this sense, however long, because copyWithConversion can put it into
// a loop. A structure's members have no such way out.
bool isLargeStructure(Type *Ty) {
  uint64_t MostLoads = 1024;
  return Ty->isStructTy() && !takeLoads(Ty, MostLoads);
}

/// Copies a large private structure as it lies there. Returns false for all else.
static bool copyBytes(CodeGenHelper &Builder, Value *Source, Value *Destination) {
  Type *Ty = Destination->getType()->getPointerElementType();
  // Bytes can stand for the value only if both pointers have the same type, since a memcpy
  // converts nothing. That comparison covers the address space too, so testing the source's space
  // is enough.
  if (Source->getType() != Destination->getType() ||
      Source->getType()->getPointerAddressSpace() != zgpu::AddressSpace::Private ||
      Builder.mGlobalScopeCode || !isLargeStructure(Ty))
    return false;
  IRBuilder<> Code = Builder.getBlockEnd();
  const DataLayout &DL = Builder.getModule()->getDataLayout();
  const Align Alignment = DL.getABITypeAlign(Ty);
  // The allocation size includes the padding at the end. Both places have the same type, so one
  // alignment serves both.
  Code.CreateMemCpy(Destination, Alignment, Source, Alignment, DL.getTypeAllocSize(Ty));
  Builder.mShaderFlags |= ShaderFlag::HasMemcpy;
  return true;
}

/// Destination and its type can be null.
static void copyWithConversion(CodeGenHelper &Builder, Value *Source, Value *Destination,
                               bool Precise, bool Invariant, bool IsSigned = true) {
  assert(Source->getType()->isPointerTy() && Destination->getType()->isPointerTy() &&
         "only what lies in memory is copied");
  Type *Ty = Destination->getType()->getPointerElementType();
  // Recursion ends at scalars and vectors, which are loaded, converted and stored whole.
  if (!Ty->isAggregateType()) {
    Value *V = Builder.createLoad(Source);
    StoreInst *Store =
        Builder.createStore(castAggregateValue(Builder, Ty, V, IsSigned, IsSigned), Destination);
    Builder.setPreciseInvariant(Store, Precise, Invariant);
    return;
  }
  // This is tried again at each level, so a large structure inside an aggregate can still go as
  // bytes when the types around it differ.
  if (copyBytes(Builder, Source, Destination))
    return;
  // First is the first member that still needs a copy of its own. It stays 0 unless a loop takes
  // some of them.
  uint64_t Count = countMembers(Ty), First = 0;
  assert(countMembers(Source->getType()->getPointerElementType()) == Count &&
         "incompatible casting in passing argument variable");
  // The index may be a constant or the loop's counter, so the same code serves the loop and the
  // members left behind it. A member that is itself a long array opens a loop within the loop.
  auto CopyMember = [&](Value *Index) {
    Value *From = Builder.createExtractElementDynamic(Source, Index);
    Value *To = Builder.createExtractElementDynamic(Destination, Index);
    Builder.setPreciseInvariant(To, Precise, Invariant);
    copyWithConversion(Builder, From, To, Precise, Invariant, IsSigned);
  };
  // For 1001 floats the loop takes 16 at a time and returns 992, and the last nine are copied
  // below.
  if (isCopiedInLoop(Builder, Ty))
    First = copyInLoop(Builder, Count, countNumbers(Ty->getArrayElementType()), CopyMember);
  for (; First < Count; ++First)
    CopyMember(ConstantInt::get(Builder.mInt32Ty, First));
}

// An array of one element isn't worth a loop, but the element is asked again: in an array of one
// array of 300 floats the inner one gets the loop. The block must be open because copyInLoop ends
// it with a branch.
bool isCopiedInLoop(const CodeGenHelper &Builder, Type *Ty) {
  return Ty->isArrayTy() && Ty->getArrayNumElements() > 1 &&
         countNumbers(Ty) > LongestUnrolledCopy && !Builder.mGlobalScopeCode &&
         Builder.isBlockOpen(Builder.getCurrentBlock());
}

// ElementSize must not be zero, since it divides below, and Count must be at least one step, since
// the body runs before the first test. Arrays that pass isCopiedInLoop meet both: they hold over
// 256 numbers, and a step of several elements takes at most 32.
uint64_t copyInLoop(CodeGenHelper &Builder, uint64_t Count, uint64_t ElementSize,
                    function_ref<void(Value *)> CopyElement) {
  // A few letters of text can ask for a copy. Thousands of them would be too many instructions.
  constexpr uint64_t FastCopies = 500;
  const uint64_t NumbersAtOnce = ++Builder.mNumCopyLoops > FastCopies ? 1 : 16;
  // Step counts elements, not numbers: elements of three numbers go five at a time, and those of
  // more than 16 go singly.
  uint64_t Step = std::max<uint64_t>(1, NumbersAtOnce / ElementSize);
  // Passes that look for copies see more in a loop that leaves nothing behind. Memory is read by
  // four numbers at once.
  for (uint64_t Fitting = 2 * Step; Count % Step && Fitting >= Step / 2 && Fitting; --Fitting)
    if (Count % Fitting == 0 && Fitting * ElementSize % 4 == 0)
      Step = Fitting;
  // For 300 floats a step of 16 would leave 12 behind. The search starts at 32, passes over 30
  // because it isn't a multiple of four, and settles on 20, so End is 300.
  const uint64_t End = Count / Step * Step;
  BasicBlock *Start = Builder.getCurrentBlock(), *Loop = Builder.createBasicBlock(),
             *After = Builder.createBasicBlock();
  Builder.createBranchAndSetInsertBlock(Loop);
  // LLVM wants the phi at the head of its block, so it goes in before any element is copied.
  PHINode *Index = PHINode::Create(Builder.mInt32Ty, 2);
  Builder.insertInstruction(Index);
  Index->addIncoming(Builder.mConstI32Zero, Start);
  Value *Next = Index;
  for (uint64_t I = 0; I < Step; ++I) {
    CopyElement(Next);
    Next = Builder.createBinaryOp(Instruction::Add, Next, Builder.mConstI32One);
  }
  // CopyElement may have opened blocks for an inner loop. The edge back therefore starts at the
  // current block, which need not be Loop.
  Index->addIncoming(Next, Builder.getCurrentBlock());
  // End is a multiple of Step, so Next meets it exactly and no round goes past it.
  Builder.createCondBranchFromCurrent(
      Loop, After,
      Builder.createCmp(CmpInst::ICMP_ULT, Next, ConstantInt::get(Builder.mInt32Ty, End)));
  Builder.setInsertBlock(After);
  return End;
}

/// The members of a value go to memory one by one.
static void storeAggregate(CodeGenHelper &Builder, Value *V, Value *Destination, bool Precise,
                           bool Invariant, bool IsSigned = true) {
  Type *Ty = Destination->getType()->getPointerElementType();
  if (!Ty->isAggregateType()) {
    Builder.setPreciseInvariant(
        Builder.createStore(castAggregateValue(Builder, Ty, V, IsSigned, IsSigned), Destination),
        Precise, Invariant);
    return;
  }
  assert(V->getType()->isAggregateType() && countMembers(V->getType()) == countMembers(Ty) &&
         "incompatible casting in assigning variable");
  // An extractvalue takes only constant indices, so a value is always taken apart member by member
  // and never in a loop.
  for (unsigned I = 0; I < countMembers(Ty); ++I)
    storeAggregate(Builder, Builder.createExtractValue(V, I),
                   Builder.extractElementAt(Destination, I), Precise, Invariant, IsSigned);
}

void assignArray(CodeGenHelper &Builder, Value *Destination, Value *Source, bool Precise,
                 bool Invariant, bool IsSigned) {
  if (!Source->getType()->isPointerTy())
    return storeAggregate(Builder, Source, Destination, Precise, Invariant, IsSigned);
  assert(Source->getType()->getPointerElementType()->isArrayTy() && "isRhsPtr2Array");
  copyWithConversion(Builder, Source, Destination, Precise, Invariant, IsSigned);
}

void assignStruct(CodeGenHelper &Builder, Value *Destination, Value *Source, bool Precise,
                  bool Invariant) {
  assert(Destination->getType()->getPointerElementType()->isStructTy() && "isLhsPtr2Struct");
  if (Source->getType()->isPointerTy())
    return copyWithConversion(Builder, Source, Destination, Precise, Invariant);
  assert(Source->getType()->isStructTy() && "RHS is not struct type");
  storeAggregate(Builder, Source, Destination, Precise, Invariant);
}

//===----------------------------------------------------------------------===//
// Matrices
//===----------------------------------------------------------------------===//

/// Do the columns lie otherwise than LLVM puts them?
static bool hasBlockLayout(const Symbol *Sym, unsigned Rows) {
  if (!Sym)
    return false;
  // In std140 the columns are at least 16 bytes apart, so two floats are followed by a gap of 8
  // bytes.
  return Sym->type.matrixLayout == MatrixLayout::RowMajor ||
         Sym->type.blockLayout == BlockLayout::Std140 ||
         (Sym->type.blockLayout == BlockLayout::Std430 && Rows == 3);
}

void assignMatrix(CodeGenHelper &Builder, const LLVMOperand &Destination, Symbol *Sym,
                  const LLVMOperand &Source, bool Precise, bool Invariant) {
  if (Destination.mIndexInst) {
    InfoSink(Builder.getCompileData().infoLog) << "dynamic indexing case unhandled for matrices";
    llvm_unreachable("dynamic indexing case unhandled for matrices");
  }
  Value *Address = Destination.mAddrPointer;
  Type *MatrixTy = Address->getType()->getPointerElementType();
  // Sizes noted in the operand go before those of the type; zero means that none was noted.
  unsigned Columns = Destination.mColSize ? Destination.mColSize : MatrixTy->getArrayNumElements();
  unsigned Rows = Destination.mRowSize
                      ? Destination.mRowSize
                      : cast<FixedVectorType>(getMatrixColumnType(MatrixTy))->getNumElements();
  Type *ElementTy = getInnermostElementType(MatrixTy);
  bool IsStrided = hasBlockLayout(Sym, Rows);
  // IsStrided implies that there is a symbol, so it must be tested first. The stride below relies
  // on the same.
  bool ByRows = IsStrided && Sym->type.matrixLayout == MatrixLayout::RowMajor;
  unsigned Vectors = ByRows ? Rows : Columns, Length = ByRows ? Columns : Rows;

  for (unsigned I = 0; I < Vectors; ++I) {
    LLVMOperand Vector;
    for (unsigned K = 0; K < Length; ++K) {
      // The source always lies by columns. With 2 columns and 3 rows stored by rows, I = 1 and K =
      // 1 pick value 1 * 3 + 1 = 4, which is row 1 of column 1.
      Value *V = Source.mValues[ByRows ? K * Rows + I : I * Rows + K];
      Vector.set(K, Builder.createImplicitCast(V, ElementTy, true, true));
    }
    Value *Place;
    // The type's own elements don't show where these vectors lie, nor their length when they are
    // rows. With a stride of 16 the third one is placed at byte 32.
    if (IsStrided) {
      unsigned Space = Address->getType()->getPointerAddressSpace();
      Type *PtrTy = FixedVectorType::get(ElementTy, Length)->getPointerTo(Space);
      Place = createByteOffsetPointer(
          Builder, Address, ConstantInt::get(Builder.mInt32Ty, I * Sym->type.getMatrixStride()),
          PtrTy, Precise, Invariant);
    } else {
      Place = Builder.extractElementAt(Address, I);
    }
    Builder.setPreciseInvariant(Builder.createStore(Builder.gatherVector(Vector, Length), Place),
                                Precise, Invariant);
  }
}

// Given a place, it fills that; given only a type, it makes a variable and returns its address. No
// symbol is asked, so the columns lie as LLVM puts them.
Value *storeMatrixColumns(CodeGenHelper &Builder, Value *Destination, Type *Ty,
                          const LLVMOperand &Matrix) {
  assert(!Destination != !Ty && "either a place or a type");
  if (Destination)
    Ty = Destination->getType()->getPointerElementType();
  else
    Destination = Builder.createEntryAlloca(Ty);
  auto *Column = cast<FixedVectorType>(getMatrixColumnType(Ty));
  assert(Ty->getArrayNumElements() == Matrix.mColSize && "dstNumCols == srcNumCols");
  assert(Column->getNumElements() == Matrix.mRowSize && "dstNumRows == srcNumRows");
  for (unsigned C = 0; C < Matrix.mColSize; ++C) {
    LLVMOperand Vector;
    for (unsigned R = 0; R < Matrix.mRowSize; ++R)
      Vector.set(R, Builder.createImplicitCast(Matrix.mValues[C * Matrix.mRowSize + R],
                                               Column->getElementType(), true, true));
    Builder.createStore(Builder.gatherVector(Vector, Matrix.mRowSize),
                        Builder.extractElementAt(Destination, C));
  }
  return Destination;
}

} // namespace zcc
