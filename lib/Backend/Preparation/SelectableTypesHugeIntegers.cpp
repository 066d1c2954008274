//===- SelectableTypesHugeIntegers.cpp - Integers without registers -------===//
//
// LLVM moves vectors and structures through integers of more than 64 bits. None is ever
// made: whoever reads some of its bits gets them from where they were put in.
//
//   trunc (lshr (bitcast <4 x i32> %v to i128), 32) to i32   =>   %v_1
//
// It also computes with them, such as the sum of a loop's 64-bit counter. That is done word by
// word, and the words are such a vector again:
//
//   add i65 %x, %y   =>   trunc (bitcast <3 x i32> %words to i96) to i65
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/SelectableTypes.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/IR/IntrinsicInst.h"

using namespace llvm;

namespace zgpu {

/// The bits of V from Offset on. Those outside V are 0. V may be a vector.
Value *TypeRewriter::getBits(Value *V, int Offset, IntegerType *To) {
  const int Bits = V->getType()->getPrimitiveSizeInBits(), Count = To->getBitWidth();
  if (Offset >= Bits || Offset + Count <= 0)
    return ConstantInt::get(To, 0);
  if (auto *Int = dyn_cast<ConstantInt>(V)) {
    const APInt Wide = Int->getValue().zext(Bits + 2 * Count);
    return ConstantInt::get(To, (Offset < 0 ? Wide << -Offset : Wide.lshr(Offset)).trunc(Count));
  }
  if (isa<UndefValue>(V))
    return ConstantInt::get(To, 0);
  if (V->getType()->isIntegerTy() && Bits <= int(MaxBits)) {
    Type *Wide = B.getInt64Ty();
    V = extend(V, Wide, false);
    return B.CreateTrunc(Offset < 0 ? B.CreateShl(V, -Offset) : B.CreateLShr(V, Offset), To);
  }
  if (auto *Vector = dyn_cast<FixedVectorType>(V->getType()); Vector && !isHuge(Vector)) {
    const int ElementBits = Vector->getScalarSizeInBits();
    Value *Sum = ConstantInt::get(To, 0);
    for (int E = 0, Begin = -Offset; E != int(Vector->getNumElements()); ++E, Begin += ElementBits)
      if (Begin + ElementBits > 0 && Begin < Count)
        Sum = B.CreateOr(
            getBits(B.CreateBitCast(getElement(V, E), B.getIntNTy(ElementBits)), -Begin, To),
            Sum); // which is often 0
    return Sum;
  }
  auto *I = dyn_cast<Instruction>(V);
  if (!I || (V->getType()->isVectorTy() && !isa<BitCastInst>(I)))
    reportHuge(*V);

  Value *X = I->getOperand(0);
  auto GetOperandBits = [&](unsigned O) { return getBits(I->getOperand(O), Offset, To); };
  auto ClearAbove = [&](Value *Part) {
    return Offset + Count <= Bits ? Part
                                  : B.CreateAnd(Part, APInt::getLowBitsSet(Count, Bits - Offset));
  };
  switch (I->getOpcode()) {
  case Instruction::And:
  case Instruction::Or:
  case Instruction::Xor:
    return B.CreateBinOp(cast<BinaryOperator>(I)->getOpcode(), GetOperandBits(0),
                         GetOperandBits(1));
  case Instruction::Select:
    return B.CreateSelect(X, GetOperandBits(1), GetOperandBits(2));
  case Instruction::Freeze:
  case Instruction::ZExt:
    return GetOperandBits(0);
  case Instruction::Trunc:
    return ClearAbove(GetOperandBits(0));
  case Instruction::Shl:
  case Instruction::LShr:
    if (auto *Amount = dyn_cast<ConstantInt>(I->getOperand(1))) {
      const int By = Amount->getLimitedValue(Bits);
      if (I->getOpcode() == Instruction::LShr && Offset < 0) // below are bits that are gone
        return B.CreateShl(getBits(V, 0, To), -Offset);
      return I->getOpcode() == Instruction::LShr ? getBits(X, Offset + By, To)
                                                 : ClearAbove(getBits(X, Offset - By, To));
    }
    break;
  case Instruction::BitCast:
    return GetOperandBits(0);
  case Instruction::ExtractElement: // a piece of a vector with another type
    if (auto *Index = dyn_cast<ConstantInt>(I->getOperand(1)); Index && isa<BitCastInst>(X))
      return Offset < 0 ? B.CreateShl(getBits(V, 0, To), -Offset)
                        : ClearAbove(getBits(X, Offset + Bits * Index->getZExtValue(), To));
    break;
  default:
    break;
  }
  reportHuge(*I);
}

//===----------------------------------------------------------------------===//
// Arithmetic
//===----------------------------------------------------------------------===//

/// V from its lowest word on. What the last one has above V is 0, or V's sign.
TypeRewriter::WordList TypeRewriter::getWords(Value *V, bool IsSigned) {
  const unsigned Bits = V->getType()->getIntegerBitWidth(), Rest = Bits % 32;
  IntegerType *Word = B.getInt32Ty();
  if (Bits <= 32)
    return {extend(V, Word, IsSigned)};
  if (Bits <= MaxBits) {
    Value *Whole = extend(V, B.getInt64Ty(), IsSigned);
    return {B.CreateTrunc(Whole, Word), B.CreateTrunc(B.CreateLShr(Whole, 32), Word)};
  }
  WordList Words;
  for (unsigned Offset = 0; Offset < Bits; Offset += 32)
    Words.push_back(getBits(V, Offset, Word));
  if (IsSigned && Rest)
    Words.back() = B.CreateAShr(B.CreateShl(Words.back(), 32 - Rest), 32 - Rest);
  return Words;
}

/// The form in which getBits finds the words of a huge integer.
Value *TypeRewriter::joinWords(ArrayRef<Value *> Words, Type *To) {
  Value *Vector = UndefValue::get(FixedVectorType::get(B.getInt32Ty(), Words.size()));
  for (unsigned W = 0; W != Words.size(); ++W)
    Vector = B.CreateInsertElement(Vector, Words[W], B.getInt32(W));
  return B.CreateTrunc(B.CreateBitCast(Vector, B.getIntNTy(32 * Words.size())), To);
}

/// X + Y, or X - Y.
TypeRewriter::WordList TypeRewriter::addWords(ArrayRef<Value *> X, ArrayRef<Value *> Y,
                                              bool IsDifference) {
  WordList Result;
  Value *Overflows = nullptr; // does the word below?
  auto Add = [&](Value *A, Value *C) {
    Value *Sum = IsDifference ? B.CreateSub(A, C) : B.CreateAdd(A, C);
    return std::make_pair(Sum, IsDifference ? B.CreateICmpULT(A, C) : B.CreateICmpULT(Sum, C));
  };
  for (unsigned W = 0; W != X.size(); ++W) {
    auto [Sum, IsOver] = Add(X[W], Y[W]);
    if (Overflows) {
      auto [WithCarry, IsOverNow] = Add(Sum, B.CreateZExt(Overflows, B.getInt32Ty()));
      Sum = WithCarry;
      IsOver = B.CreateOr(IsOver, IsOverNow);
    }
    Result.push_back(Sum);
    Overflows = IsOver;
  }
  return Result;
}

TypeRewriter::WordList TypeRewriter::multiplyWords(ArrayRef<Value *> X, ArrayRef<Value *> Y) {
  Type *Word = B.getInt32Ty(), *Pair = B.getInt64Ty();
  auto IsZero = [](const Value *V) { return isa<Constant>(V) && cast<Constant>(V)->isNullValue(); };
  WordList Result(X.size(), B.getInt32(0));
  for (unsigned I = 0; I != X.size(); ++I) {
    Value *Carry = ConstantInt::get(Pair, 0);
    for (unsigned J = 0; I + J != X.size(); ++J) {
      Value *&Place = Result[I + J], *Sum = B.CreateAdd(B.CreateZExt(Place, Pair), Carry);
      if (!IsZero(X[I]) && !IsZero(Y[J]))
        Sum = B.CreateAdd(Sum, B.CreateMul(B.CreateZExt(X[I], Pair), B.CreateZExt(Y[J], Pair)));
      Place = B.CreateTrunc(Sum, Word);
      Carry = B.CreateLShr(Sum, 32);
    }
  }
  return Result;
}

/// Moves Words by a number that only run time knows: by 1, 2, 4 and so on, each if its bit is set.
TypeRewriter::WordList TypeRewriter::shiftWords(WordList Words, Value *By,
                                                Instruction::BinaryOps Opcode) {
  const int Count = Words.size(), Way = Opcode == Instruction::Shl ? -1 : 1;
  Value *Outside = Opcode == Instruction::AShr ? B.CreateAShr(Words.back(), 31) : B.getInt32(0);
  auto Get = [&](int W) { return W >= 0 && W < Count ? Words[W] : Outside; };
  for (int Step = 1; Step < 32 * Count; Step *= 2) {
    Value *IsMoved = B.CreateICmpNE(B.CreateAnd(By, Step), B.getInt32(0));
    WordList Next;
    for (int W = 0; W != Count; ++W) {
      Value *Moved = Get(W + Way * (Step / 32));
      if (Step < 32) {
        Value *Neighbour = Get(W + Way);
        Moved = Way < 0 ? B.CreateOr(B.CreateShl(Moved, Step), B.CreateLShr(Neighbour, 32 - Step))
                        : B.CreateOr(B.CreateLShr(Moved, Step), B.CreateShl(Neighbour, 32 - Step));
      }
      Next.push_back(B.CreateSelect(IsMoved, Moved, Words[W]));
    }
    Words = Next;
  }
  return Words;
}

/// Is a whole integer needed to know a part of it?
static bool isArithmetic(const Instruction &I) {
  switch (I.getOpcode()) {
  case Instruction::Add:
  case Instruction::Sub:
  case Instruction::Mul:
  case Instruction::AShr:
  case Instruction::SExt:
    return true;
  case Instruction::Shl:
  case Instruction::LShr:
    return !isa<ConstantInt>(I.getOperand(1));
  default:
    return false;
  }
}

/// Do several ask for the bits that I moves or joins? Each would follow them to where they come
/// from, and so twice as often with every such value on the way.
static bool isAskedOften(const Instruction &I) {
  switch (I.getOpcode()) {
  case Instruction::And:
  case Instruction::Or:
  case Instruction::Xor:
  case Instruction::Shl:
  case Instruction::LShr:
  case Instruction::Select:
  case Instruction::Freeze:
  case Instruction::Trunc:
  case Instruction::ZExt:
    return I.hasNUsesOrMore(2);
  default:
    return false;
  }
}

TypeRewriter::WordList TypeRewriter::computeWords(Instruction &I) {
  if (!isArithmetic(I))
    return getWords(&I, /*IsSigned=*/false);
  const unsigned Opcode = I.getOpcode();
  WordList X =
      getWords(I.getOperand(0), Opcode == Instruction::AShr || Opcode == Instruction::SExt);
  switch (Opcode) {
  case Instruction::SExt: {
    Value *Sign = B.CreateAShr(X.back(), 31);
    X.resize(divideCeil(I.getType()->getIntegerBitWidth(), 32), Sign);
    return X;
  }
  case Instruction::Add:
  case Instruction::Sub:
    return addWords(X, getWords(I.getOperand(1), false), Opcode == Instruction::Sub);
  case Instruction::Mul:
    return multiplyWords(X, getWords(I.getOperand(1), false));
  default:
    return shiftWords(X, getWords(I.getOperand(1), false)[0], cast<BinaryOperator>(I).getOpcode());
  }
}

/// Whose bits can be asked for.
void TypeRewriter::loadAsVector(LoadInst &Load) {
  const unsigned Bytes = DL.getTypeStoreSize(Load.getType());
  Type *Words = Bytes % 4 ? FixedVectorType::get(B.getInt8Ty(), Bytes)
                          : FixedVectorType::get(B.getInt32Ty(), Bytes / 4);
  Value *Pointer =
      B.CreateBitCast(Load.getPointerOperand(), Words->getPointerTo(Load.getPointerAddressSpace()));
  Value *V = B.CreateAlignedLoad(Words, Pointer, Load.getAlign(), Load.isVolatile());
  replace(Load, B.CreateTrunc(B.CreateBitCast(V, B.getIntNTy(8 * Bytes)), Load.getType()));
}

/// Takes huge integers apart that are computed, or go round a loop.
void TypeRewriter::splitHugeArithmetic() {
  SmallVector<Instruction *, 8> Computed;
  SmallVector<PHINode *, 4> Phis;
  const ReversePostOrderTraversal<Function *> Order(&F); // operands before those that read them
  for (BasicBlock *Block : Order)
    for (Instruction &I : make_early_inc_range(*Block)) {
      if (!I.getType()->isIntegerTy() || !isHuge(I.getType()))
        continue;
      B.SetInsertPoint(&I);
      if (auto *Load = dyn_cast<LoadInst>(&I))
        loadAsVector(*Load);
      else if (auto *Call = dyn_cast<IntrinsicInst>(&I))
        if (Value *New = expandIntrinsic(*Call))
          replace(I, New);
    }
  for (BasicBlock *Block : Order)
    for (Instruction &I : *Block)
      if (I.getType()->isIntegerTy() && isHuge(I.getType())) {
        if (auto *Phi = dyn_cast<PHINode>(&I))
          Phis.push_back(Phi);
        else if (isArithmetic(I) || isAskedOften(I))
          Computed.push_back(&I);
      }

  SmallVector<WordList, 4> PhiWords;
  for (PHINode *Phi : Phis) {
    WordList &Words = PhiWords.emplace_back();
    for (unsigned Bits = 0; Bits < Phi->getType()->getIntegerBitWidth(); Bits += 32)
      Words.push_back(PHINode::Create(B.getInt32Ty(), Phi->getNumIncomingValues(), "", Phi));
    B.SetInsertPoint(&*Phi->getParent()->getFirstInsertionPt());
    Phi->replaceAllUsesWith(joinWords(Words, Phi->getType()));
  }
  for (Instruction *I : Computed) {
    B.SetInsertPoint(I);
    replace(*I, joinWords(computeWords(*I), I->getType()));
  }
  for (unsigned P = 0; P != Phis.size(); ++P) {
    std::map<BasicBlock *, WordList> Incoming; // a switch can come from one block several times
    for (unsigned In = 0; In != Phis[P]->getNumIncomingValues(); ++In) {
      BasicBlock *From = Phis[P]->getIncomingBlock(In);
      WordList &Words = Incoming[From];
      B.SetInsertPoint(From->getTerminator());
      if (Words.empty())
        Words = getWords(Phis[P]->getIncomingValue(In), false);
      for (unsigned W = 0; W != Words.size(); ++W)
        cast<PHINode>(PhiWords[P][W])->addIncoming(Words[W], From);
    }
  }
  for (PHINode *Phi : Phis)
    Phi->eraseFromParent();
  HasStrangeTypes |= !Phis.empty() || !Computed.empty();
  Changed |= HasStrangeTypes;
}

/// The highest words in which X and Y differ decide.
Value *TypeRewriter::compareWords(ICmpInst &I) {
  const WordList X = getWords(I.getOperand(0), I.isSigned()),
                 Y = getWords(I.getOperand(1), I.isSigned());
  Value *Result = B.CreateICmp(I.getUnsignedPredicate(), X[0], Y[0]);
  for (unsigned W = 1; W != X.size(); ++W) {
    const CmpInst::Predicate Strict = CmpInst::getStrictPredicate(
        W + 1 == X.size() ? I.getPredicate() : I.getUnsignedPredicate());
    Result = B.CreateOr(B.CreateICmp(Strict, X[W], Y[W]),
                        B.CreateAnd(B.CreateICmpEQ(X[W], Y[W]), Result));
  }
  return Result;
}

//===----------------------------------------------------------------------===//
// Those that read them
//===----------------------------------------------------------------------===//

/// Instructions that make a huge integer wait for those that read it. Returns false when I has
/// nothing to do with one.
bool TypeRewriter::rewriteHuge(Instruction &I) {
  if (isHuge(I.getType())) {
    if (I.use_empty())
      MayBeDead.push_back(&I);
    if (auto *Load = dyn_cast<LoadInst>(&I); Load && I.getType()->isIntegerTy())
      loadAsVector(*Load);
    return true;
  }
  if (none_of(I.operands(), [](const Use &U) { return isHuge(U->getType()); }))
    return false;
  Value *V = I.getOperand(0), *New = nullptr;
  const unsigned Bits = V->getType()->getPrimitiveSizeInBits();
  if (auto *Store = dyn_cast<StoreInst>(&I)) {
    const unsigned Bytes = DL.getTypeStoreSize(V->getType()), Size = Bytes % 4 ? 1 : 4;
    auto *Words = FixedVectorType::get(B.getIntNTy(8 * Size), Bytes / Size);
    New = UndefValue::get(Words);
    for (unsigned E = 0; E != Words->getNumElements(); ++E)
      New = B.CreateInsertElement(
          New, getBits(V, 8 * Size * E, cast<IntegerType>(Words->getElementType())), B.getInt32(E));
    Value *Pointer = B.CreateBitCast(Store->getPointerOperand(),
                                     Words->getPointerTo(Store->getPointerAddressSpace()));
    B.CreateAlignedStore(New, Pointer, Store->getAlign(), Store->isVolatile());
    MayBeDead.push_back(V);
    erase(I);
    return true;
  }
  if (isa<TruncInst>(I) && I.getType()->isIntegerTy()) {
    New = getBits(V, 0, cast<IntegerType>(I.getType()));
  } else if (auto *To = dyn_cast<FixedVectorType>(I.getType()); To && isa<BitCastInst>(I)) {
    IntegerType *Element = B.getIntNTy(To->getScalarSizeInBits());
    New = UndefValue::get(To);
    for (unsigned E = 0; E != To->getNumElements(); ++E)
      New = B.CreateInsertElement(
          New,
          B.CreateBitCast(getBits(V, E * Element->getBitWidth(), Element), To->getElementType()),
          B.getInt32(E));
  } else if (auto *Compare = dyn_cast<ICmpInst>(&I); Compare && Compare->isEquality()) {
    Value *Differences = B.getInt32(0);
    for (unsigned Offset = 0; Offset < Bits; Offset += 32)
      Differences = B.CreateOr(B.CreateXor(getBits(V, Offset, B.getInt32Ty()),
                                           getBits(I.getOperand(1), Offset, B.getInt32Ty())),
                               Differences);
    New = B.CreateICmp(Compare->getPredicate(), Differences, B.getInt32(0));
  } else if (Compare) {
    New = compareWords(*Compare);
  } else {
    reportHuge(I);
  }
  replace(I, New);
  return true;
}

} // namespace zgpu
