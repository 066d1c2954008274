//===- LowerInt64Intrinsics.cpp - Moves of 64-bit integers, by words ------===//
//
// Resources, local memory and other fibers give and take 32-bit words:
//
//   load.uav <3 x i64>, at %n   =>   load.uav <4 x i32>, at %n
//                                    load.uav <2 x i32>, at %n + 4
//
//   subgroup.iquadswap i64 %x   =>   subgroup.iquadswap i32, for the lower word and the upper one
//
// A texel of 64 bits comes and goes as the first two words of four.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "Foundation/VectorLength.h"
#include "Optimizer/Lowering/Passes.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Support/WideIntegers.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/IntrinsicInst.h"

using namespace llvm;

namespace zgpu {

namespace {

/// A read or write of memory.
struct Access {
  unsigned ID;
  unsigned Position; ///< the operand that says where
  int Data;          ///< the operand that is written; -1 for reads
  /// The position behind a number of words.
  Value *(*advance)(IRBuilderBase &B, const CallInst &Call, Value *Position, unsigned Words);
};

class LowerInt64Intrinsics : public FunctionPass {
public:
  static char ID;
  LowerInt64Intrinsics() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Lower Int64 Intrinsics Pass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;
};

} // namespace

static constexpr unsigned ChunkSize = 4; ///< words that an access moves at most

static SmallVector<Value *, 8> splitWords(IRBuilderBase &B, Value *V) {
  SmallVector<Value *, 8> Words;
  Value *Vector = B.CreateBitCast(V, getEmulatedType(V->getType()));
  for (unsigned W = 0; W != countWords(V->getType()); ++W)
    Words.push_back(B.CreateExtractElement(Vector, W));
  return Words;
}

static Value *joinWords(IRBuilderBase &B, ArrayRef<Value *> Words, Type *Ty) {
  Value *Vector = UndefValue::get(FixedVectorType::get(B.getInt32Ty(), Words.size()));
  for (unsigned W = 0; W != Words.size(); ++W)
    Vector = B.CreateInsertElement(Vector, Words[W], W);
  return Ty ? B.CreateBitCast(Vector, Ty) : Vector;
}

//===----------------------------------------------------------------------===//
// Where the next words are
//===----------------------------------------------------------------------===//

static Value *addToElement(IRBuilderBase &B, Value *V, unsigned Element, unsigned By) {
  if (By == 0)
    return V;
  if (!V->getType()->isVectorTy())
    return B.CreateAdd(V, ConstantInt::get(V->getType(), By));
  Value *Sum = B.CreateAdd(B.CreateExtractElement(V, Element), B.getInt32(By));
  return B.CreateInsertElement(V, Sum, Element);
}

/// The last part of a coordinate counts words.
static Value *advanceCoordinate(IRBuilderBase &B, const CallInst &, Value *Position,
                                unsigned Words) {
  return addToElement(B, Position, getVectorLength(Position->getType()) - 1, Words);
}

/// Rows of the constant store have four words.
static Value *advanceRow(IRBuilderBase &B, const CallInst &, Value *Position, unsigned Words) {
  return addToElement(B, Position, 0, Words / ChunkSize);
}

static Value *advanceBytes(IRBuilderBase &B, const CallInst &, Value *Position, unsigned Words) {
  return addToElement(B, Position, 0, 4 * Words);
}

static Value *advancePointer(IRBuilderBase &B, const CallInst &, Value *Position, unsigned Words) {
  Value *Start = B.CreateBitCast(
      Position, B.getInt32Ty()->getPointerTo(Position->getType()->getPointerAddressSpace()));
  return Words ? B.CreateGEP(B.getInt32Ty(), Start, B.getInt32(Words)) : Start;
}

/// What a fetched texel is a part of says which coordinate goes on.
static Value *advanceTexel(IRBuilderBase &B, const CallInst &Call, Value *Position,
                           unsigned Words) {
  enum : unsigned { Image, TexelBuffer, Structures, Unsupported };
  auto *Flags = dyn_cast<ConstantInt>(Call.getArgOperand(0));
  const unsigned Kind = Flags ? Flags->getZExtValue() >> 2 & 3 : TexelBuffer;
  assert(Kind != Unsupported && "unsupported i64 isam resource type.");
  if (Kind == TexelBuffer)
    return addToElement(B, Position, 0, Words);
  return advanceCoordinate(B, Call, Position, Words);
}

static const Access Accesses[] = {
    {Intrinsic::zgpu_load_uav, 3, -1, advanceCoordinate},
    {Intrinsic::zgpu_store_uav, 3, 4, advanceCoordinate},
    {Intrinsic::zgpu_ldc, 3, -1, advanceRow},
    {Intrinsic::zgpu_scalar_ldc, 3, -1, advanceCoordinate},
    {Intrinsic::zgpu_isample, 5, -1, advanceTexel},
    {Intrinsic::zgpu_ldlw, 0, -1, advancePointer},
    {Intrinsic::zgpu_stlw, 0, 1, advancePointer},
    {Intrinsic::zgpu_load_readonly_memory, 1, -1, advanceBytes},
};

//===----------------------------------------------------------------------===//
// Memory
//===----------------------------------------------------------------------===//

/// The access for Count words from Start on. Data is what a write takes.
static CallInst *createChunk(IRBuilderBase &B, const CallInst &Call, const Access &A,
                             unsigned Start, unsigned Count, Value *Data) {
  Type *Chunk = FixedVectorType::get(B.getInt32Ty(), Count);
  SmallVector<Value *, 8> Operands(Call.args());
  Operands[A.Position] = A.advance(B, Call, Operands[A.Position], Start);
  if (Data)
    Operands[A.Data] = Data;
  SmallVector<Type *, 4> Types = getOverloadTypes(Call);
  for (Type *&T : Types)
    if (isWideInteger(T))
      T = Chunk;
    else if (T->isPointerTy() && A.ID == Intrinsic::zgpu_stlw)
      T = Operands[A.Position]->getType();
  CallInst *New = createCall(B, A.ID, Types, Operands);
  New->copyMetadata(Call);
  return New;
}

/// Four words, of which the first two are the texel.
static bool isTexelAccess(const CallInst &Call) {
  constexpr unsigned FromImage = 1 << 26;
  const unsigned ID = getIntrinsicID(&Call);
  auto *Flags = dyn_cast<ConstantInt>(Call.getArgOperand(0));
  return (ID == Intrinsic::zgpu_load_uav || ID == Intrinsic::zgpu_store_uav) && Flags &&
         Flags->getZExtValue() & FromImage;
}

static void lowerStore(CallInst &Call, const Access &A) {
  IRBuilder<> B(&Call);
  SmallVector<Value *, 8> Words = splitWords(B, Call.getArgOperand(A.Data));
  if (isTexelAccess(Call))
    Words = {Words[0], Words[1], B.getInt32(0), B.getInt32(0)};
  for (unsigned Start = 0; Start < Words.size(); Start += ChunkSize) {
    ArrayRef<Value *> Chunk = makeArrayRef(Words).slice(Start).take_front(ChunkSize);
    createChunk(B, Call, A, Start, Chunk.size(), joinWords(B, Chunk, nullptr));
  }
}

static void lowerLoad(CallInst &Call, const Access &A) {
  IRBuilder<> B(&Call);
  Type *Ty = Call.getType();
  const bool IsTexel = isTexelAccess(Call);
  const unsigned Count = IsTexel ? ChunkSize : countWords(Ty);
  SmallVector<Value *, 8> Words;
  for (unsigned Start = 0; Start < Count; Start += ChunkSize) {
    const unsigned Size = std::min(ChunkSize, Count - Start);
    Value *Chunk = createChunk(B, Call, A, Start, Size, nullptr);
    for (unsigned W = 0; W != Size; ++W)
      Words.push_back(B.CreateExtractElement(Chunk, W));
  }
  if (IsTexel) { // (texel, 0, 0, 1), as far as it is asked for
    Words.truncate(2);
    for (uint32_t W : {0, 0, 0, 0, 1, 0})
      Words.push_back(B.getInt32(W));
    Words.truncate(countWords(Ty));
  }
  Call.replaceAllUsesWith(joinWords(B, Words, Ty));
}

//===----------------------------------------------------------------------===//
// Other fibers, and shifts
//===----------------------------------------------------------------------===//

/// Calls the intrinsic for each word. Wide operands are taken apart, the others go along.
static void lowerByWords(CallInst &Call) {
  IRBuilder<> B(&Call);
  SmallVector<SmallVector<Value *, 8>, 6> Operands;
  for (Value *V : Call.args())
    Operands.push_back(isWideInteger(V->getType()) ? splitWords(B, V) : SmallVector<Value *, 8>{V});
  SmallVector<Type *, 4> Types = getOverloadTypes(Call);
  for (Type *&T : Types)
    T = isWideInteger(T) ? B.getInt32Ty() : T;
  SmallVector<Value *, 8> Words;
  for (unsigned W = 0; W != countWords(Call.getType()); ++W) {
    SmallVector<Value *, 6> WordOperands;
    for (ArrayRef<Value *> V : Operands)
      WordOperands.push_back(V.size() == 1 ? V[0] : V[W]);
    Words.push_back(createCall(B, getIntrinsicID(&Call), Types, WordOperands));
  }
  Call.replaceAllUsesWith(joinWords(B, Words, Call.getType()));
}

/// By 64 and more, nothing is left.
static void lowerShift(CallInst &Call) {
  IRBuilder<> B(&Call);
  Value *X = Call.getArgOperand(0), *Amount = Call.getArgOperand(1);
  Value *Shifted = B.CreateShl(X, B.CreateAnd(Amount, 63));
  Call.replaceAllUsesWith(
      B.CreateSelect(B.CreateICmpULT(Amount, B.getInt64(64)), Shifted, B.getInt64(0)));
}

/// Returns false when the call stays as it is.
static bool lower(CallInst &Call) {
  const unsigned ID = getIntrinsicID(&Call);
  switch (ID) {
  case Intrinsic::zgpu_shfl64:
    lowerShift(Call);
    return true;
  case Intrinsic::zgpu_subgroup_iquadbroadcast:
  case Intrinsic::zgpu_subgroup_iquadshuffle:
  case Intrinsic::zgpu_subgroup_iquadswap:
  case Intrinsic::zgpu_subgroup_ishuffle:
    lowerByWords(Call);
    return true;
  default:
    break;
  }
  auto *A = find_if(Accesses, [&](const Access &Row) { return Row.ID == ID; });
  if (A == std::end(Accesses))
    return false;
  A->Data < 0 ? lowerLoad(Call, *A) : lowerStore(Call, *A);
  return true;
}

bool LowerInt64Intrinsics::runOnFunction(Function &F) {
  SmallVector<CallInst *, 16> Calls;
  for (Instruction &I : instructions(F))
    if (auto *Call = dyn_cast<CallInst>(&I);
        Call && (isWideInteger(I.getType()) ||
                 any_of(Call->args(), [](const Use &U) { return isWideInteger(U->getType()); })))
      Calls.push_back(Call);
  bool Changed = false;
  for (CallInst *Call : Calls)
    if (lower(*Call)) {
      Call->eraseFromParent();
      Changed = true;
    }
  return Changed;
}

char LowerInt64Intrinsics::ID = 0;

static PassEntry<LowerInt64Intrinsics> Entry("LowerInt64Intrinsics", "Lower Int64 Intrinsics");

FunctionPass *createLowerInt64IntrinsicsPass() { return new LowerInt64Intrinsics; }

} // namespace zgpu
