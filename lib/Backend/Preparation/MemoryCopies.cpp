//===- MemoryCopies.cpp - Memory is copied sixteen bytes at a time --------===//
//
//   memcpy %to, %from, 64   =>   %a = load <4 x i32>, %from
//                                %b = load <4 x i32>, %from + 16 ...
//                                store %a, %to
//                                store %b, %to + 16 ...
//
// All loads of a row are under way before the first store waits for one. What is long, or of a
// length that only run time knows, becomes a loop. Smaller alignments than 4 copy by halves or
// bytes. Volatile copies and long moves, which may overlap, are left to SelectableTypes.
//
// A long array of zeros, or of another byte, that is stored at once is a fill as well.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

static constexpr unsigned WordBytes = 4;
/// 16 registers at once, as words or as bytes.
static constexpr unsigned LongRow = 64, ShortRow = 16;
/// Longer ones are loops.
static constexpr unsigned MostBytesInRows = 256;

namespace {

class MemoryCopies : public FunctionPass {
public:
  static char ID;
  MemoryCopies() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Copy memory by rows"; }
  bool runOnFunction(Function &F) override;
};

/// One copy, or one fill.
class Copy {
public:
  explicit Copy(MemIntrinsic &I);
  void expand();

private:
  struct Piece {
    uint64_t Offset;
    Type *Ty;
  };
  Piece getPiece(uint64_t Offset, uint64_t Bytes) const;
  Value *getAddress(Value *Base, Value *Start, const Piece &P);
  Value *getPattern(Type *Ty);
  void emitRow(Value *Start, uint64_t Bytes);
  void emitLoop(Value *Start, Value *Rounds, uint64_t Bytes);

  MemIntrinsic &I;
  IRBuilder<> B;
  Value *To, *From = nullptr; ///< From is null for a fill
  uint64_t Alignment;
};

} // namespace

Copy::Copy(MemIntrinsic &I) : I(I), B(&I), To(I.getRawDest()) {
  const DataLayout &DL = I.getModule()->getDataLayout();
  Alignment = std::max(I.getDestAlign().valueOrOne(), getKnownAlignment(To, DL)).value();
  if (auto *Transfer = dyn_cast<MemTransferInst>(&I)) {
    From = Transfer->getRawSource();
    Alignment = std::min(
        Alignment,
        std::max(Transfer->getSourceAlign().valueOrOne(), getKnownAlignment(From, DL)).value());
  }
}

//===----------------------------------------------------------------------===//
// Rows
//===----------------------------------------------------------------------===//

/// The largest access at Offset that alignment and the number of bytes allow.
Copy::Piece Copy::getPiece(uint64_t Offset, uint64_t Bytes) const {
  if (Alignment < WordBytes || Bytes < WordBytes)
    return {Offset, IntegerType::get(I.getContext(), Alignment > 1 && Bytes > 1 ? 16 : 8)};
  const unsigned Words = std::min<uint64_t>(Bytes / WordBytes, 4);
  Type *Word = IntegerType::get(I.getContext(), 32);
  return {Offset, Words == 1 ? Word : FixedVectorType::get(Word, Words)};
}

Value *Copy::getAddress(Value *Base, Value *Start, const Piece &P) {
  Value *Offset = B.CreateAdd(Start, B.getInt32(P.Offset));
  return B.CreateBitCast(B.CreateGEP(B.getInt8Ty(), Base, Offset),
                         P.Ty->getPointerTo(Base->getType()->getPointerAddressSpace()));
}

/// The byte that a fill repeats, as often as Ty has room for it.
Value *Copy::getPattern(Type *Ty) {
  Type *Element = Ty->getScalarType();
  const unsigned Bits = Element->getIntegerBitWidth();
  Value *Byte = cast<MemSetInst>(I).getValue();
  Value *Repeated = B.CreateMul(B.CreateZExt(Byte, Element),
                                ConstantInt::get(Element, APInt::getSplat(Bits, APInt(8, 1))));
  auto *Vector = dyn_cast<FixedVectorType>(Ty);
  return Vector ? B.CreateVectorSplat(Vector->getNumElements(), Repeated) : Repeated;
}

/// Bytes from Start on; everything is read before anything is written.
void Copy::emitRow(Value *Start, uint64_t Bytes) {
  const DataLayout &DL = I.getModule()->getDataLayout();
  SmallVector<std::pair<Piece, Value *>, 8> Pieces;
  for (uint64_t Offset = 0; Offset != Bytes;) {
    const Piece P = getPiece(Offset, Bytes - Offset);
    const Align A(std::min<uint64_t>(Alignment, PowerOf2Floor(DL.getTypeStoreSize(P.Ty))));
    Pieces.push_back(
        {P, From ? B.CreateAlignedLoad(P.Ty, getAddress(From, Start, P), A) : getPattern(P.Ty)});
    Offset += DL.getTypeStoreSize(P.Ty);
  }
  for (auto &[P, V] : Pieces) {
    const Align A(std::min<uint64_t>(Alignment, PowerOf2Floor(DL.getTypeStoreSize(P.Ty))));
    B.CreateAlignedStore(V, getAddress(To, Start, P), A);
  }
}

/// Rounds times a row of Bytes.
void Copy::emitLoop(Value *Start, Value *Rounds, uint64_t Bytes) {
  BasicBlock *Before = I.getParent();
  BasicBlock *Behind = SplitBlock(Before, &I);
  BasicBlock *Body =
      BasicBlock::Create(I.getContext(), "loop.body.mem", Before->getParent(), Behind);
  B.SetInsertPoint(Before->getTerminator());
  B.CreateCondBr(B.CreateICmpNE(Rounds, B.getInt32(0)), Body, Behind);
  Before->getTerminator()->eraseFromParent();

  B.SetInsertPoint(Body);
  PHINode *Round = B.CreatePHI(B.getInt32Ty(), 2);
  emitRow(B.CreateAdd(Start, B.CreateMul(Round, B.getInt32(Bytes))), Bytes);
  Value *Next = B.CreateAdd(Round, B.getInt32(1));
  B.CreateCondBr(B.CreateICmpULT(Next, Rounds), Body, Behind);
  Round->addIncoming(B.getInt32(0), Before);
  Round->addIncoming(Next, Body);
  B.SetInsertPoint(&I);
}

void Copy::expand() {
  if (auto *Known = dyn_cast<ConstantInt>(I.getLength())) {
    const uint64_t Length = Known->getZExtValue();
    // What is moved may overlap, and is a single row.
    const uint64_t Row = Alignment < WordBytes && !isa<MemMoveInst>(I) ? ShortRow : LongRow;
    uint64_t Done = 0;
    if (Length > MostBytesInRows) {
      Done = alignDown(Length, Row);
      emitLoop(B.getInt32(0), B.getInt32(Done / Row), Row);
    }
    for (; Done < Length; Done += Row)
      emitRow(B.getInt32(Done), std::min(Length - Done, Row));
    return;
  }
  // No invocation copies 4 GB, so that the loop can count in words.
  Value *Length = B.CreateZExtOrTrunc(I.getLength(), B.getInt32Ty());
  const uint64_t Bytes = Alignment < WordBytes ? WordBytes : 4 * WordBytes;
  emitLoop(B.getInt32(0), B.CreateLShr(Length, Log2_64(Bytes)), Bytes);
  Value *Rest = B.CreateAnd(Length, Bytes - 1);
  emitLoop(B.CreateSub(Length, Rest), Rest, 1);
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

static bool isExpanded(const MemIntrinsic &I) {
  if (I.isVolatile())
    return false;
  auto *Length = dyn_cast<ConstantInt>(I.getLength());
  return !isa<MemMoveInst>(I) || (Length && Length->getValue().ule(LongRow));
}

/// The byte of which a long constant consists that I stores; null for all else.
static Value *getStoredByte(const Instruction &I, const DataLayout &DL) {
  auto *Store = dyn_cast<StoreInst>(&I);
  auto *V = Store && Store->isSimple() ? dyn_cast<Constant>(Store->getValueOperand()) : nullptr;
  if (!V || !(V->getType()->isAggregateType() || V->getType()->isVectorTy()) ||
      DL.getTypeStoreSize(V->getType()) <= MostBytesInRows)
    return nullptr;
  return isBytewiseValue(const_cast<Constant *>(V), DL);
}

static bool turnStoresIntoFills(Function &F) {
  const DataLayout &DL = F.getParent()->getDataLayout();
  bool Changed = false;
  for (Instruction &I : make_early_inc_range(instructions(F)))
    if (Value *Byte = getStoredByte(I, DL)) {
      auto &Store = cast<StoreInst>(I);
      IRBuilder<>(&I).CreateMemSet(Store.getPointerOperand(), Byte,
                                   DL.getTypeStoreSize(Store.getValueOperand()->getType()),
                                   Store.getAlign());
      I.eraseFromParent();
      Changed = true;
    }
  return Changed;
}

bool MemoryCopies::runOnFunction(Function &F) {
  if (!turnStoresIntoFills(F) &&
      !isCalled(*F.getParent(), {Intrinsic::memcpy, Intrinsic::memmove, Intrinsic::memset}))
    return false;
  SmallVector<MemIntrinsic *, 8> Copies;
  for (Instruction &I : instructions(F))
    if (auto *Call = dyn_cast<MemIntrinsic>(&I); Call && isExpanded(*Call))
      Copies.push_back(Call);
  for (MemIntrinsic *Call : Copies) {
    Copy(*Call).expand();
    Call->eraseFromParent();
  }
  return !Copies.empty();
}

char MemoryCopies::ID = 0;

static PassEntry<MemoryCopies> Entry("MemoryCopies", "Copies and fills of memory by rows");

FunctionPass *createMemoryCopies() { return new MemoryCopies; }

} // namespace zgpu
