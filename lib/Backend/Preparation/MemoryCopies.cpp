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
// A long array of zeros, or of another byte, that is stored at once is a fill as well, and one that
// is loaded and stored is a copy.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "llvm/Analysis/AliasAnalysis.h"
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

/// Loops or whole functions may yet come into the place of these.
static bool mayGrow(const Instruction &I) {
  return (I.isIntDivRem() && I.getType()->getScalarSizeInBits() > 32) ||
         (isa<CallBase>(I) && !isa<IntrinsicInst>(I));
}

bool isStoredWhole(const LoadInst &Load) {
  auto *Store = Load.hasOneUse() ? dyn_cast<StoreInst>(Load.user_back()) : nullptr;
  if (!Store || !Load.isSimple() || !Store->isSimple() || Store->getValueOperand() != &Load ||
      Store->getParent() != Load.getParent())
    return false;
  constexpr unsigned MostBetween = 16; // computing the address takes a few
  const Instruction *Next = Load.getNextNode();
  for (unsigned N = 0; Next && Next != Store && N != MostBetween; ++N)
    Next = Next->mayWriteToMemory() || mayGrow(*Next) ? nullptr : Next->getNextNode();
  return Next == Store;
}

static bool mayOverlap(const Value *P, const Value *Q) {
  const unsigned OneSpace = P->getType()->getPointerAddressSpace(),
                 OtherSpace = Q->getType()->getPointerAddressSpace();
  if (OneSpace != OtherSpace && OneSpace != AddressSpace::Generic &&
      OtherSpace != AddressSpace::Generic)
    return false;
  const Value *One = getUnderlyingObject(P), *Other = getUnderlyingObject(Q);
  return One == Other || !isIdentifiedObject(One) || !isIdentifiedObject(Other);
}

/// Long arrays, structures and vectors that are stored need no registers if all their bytes are the
/// same, or come from one place in memory. Returns whether it has become a fill or a copy.
static bool turnIntoFillOrCopy(StoreInst &Store) {
  const DataLayout &DL = Store.getModule()->getDataLayout();
  Value *V = Store.getValueOperand(), *To = Store.getPointerOperand();
  if (!(V->getType()->isAggregateType() || V->getType()->isVectorTy()) || !Store.isSimple())
    return false;
  const uint64_t Bytes = DL.getTypeStoreSize(V->getType());
  if (Bytes <= MostBytesInRows)
    return false;
  IRBuilder<> B(&Store);
  auto *Load = dyn_cast<LoadInst>(V);
  if (Load && isStoredWhole(*Load)) {
    Value *From = Load->getPointerOperand();
    if (mayOverlap(To, From))
      B.CreateMemMove(To, Store.getAlign(), From, Load->getAlign(), Bytes);
    else
      B.CreateMemCpy(To, Store.getAlign(), From, Load->getAlign(), Bytes);
    Store.eraseFromParent();
    Load->eraseFromParent();
    return true;
  }
  Value *Byte = isa<Constant>(V) ? isBytewiseValue(V, DL) : nullptr;
  if (!Byte)
    return false;
  B.CreateMemSet(To, Byte, Bytes, Store.getAlign());
  Store.eraseFromParent();
  return true;
}

static bool turnStoresIntoFillsAndCopies(Function &F) {
  SmallVector<StoreInst *, 16> Stores;
  for (Instruction &I : instructions(F))
    if (auto *Store = dyn_cast<StoreInst>(&I))
      Stores.push_back(Store);
  bool Changed = false;
  for (StoreInst *Store : Stores)
    Changed |= turnIntoFillOrCopy(*Store);
  return Changed;
}

bool MemoryCopies::runOnFunction(Function &F) {
  const bool HasNew = turnStoresIntoFillsAndCopies(F);
  if (!HasNew &&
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
  return HasNew || !Copies.empty();
}

char MemoryCopies::ID = 0;

static PassEntry<MemoryCopies> Entry("MemoryCopies", "Copies and fills of memory by rows");

FunctionPass *createMemoryCopies() { return new MemoryCopies; }

} // namespace zgpu
