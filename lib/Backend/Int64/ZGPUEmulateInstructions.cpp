//===- ZGPUEmulateInstructions.cpp - Instructions with 64-bit integers ----===//
//
//   sext i32 %x to i64   =>   %s_lo = %x
//                             %s_hi = ashr i32 %x, 31
//
// Loads and stores keep their 64 bits: selection takes them as a pair of registers, and so an
// atomic one stays whole.
//
//===----------------------------------------------------------------------===//

#include "Backend/Int64/ZGPUEmulate.h"
#include "Foundation/Intrinsics.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/Analysis/VectorUtils.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Arithmetic
//===----------------------------------------------------------------------===//

void ZGPUEmulate::emulateBinaryOperator(BinaryOperator &I) {
  // An instruction of another type is left as it stands: no words are fetched and nothing is
  // replaced.
  if (!isWideInteger(I.getType()))
    return;
  IRBuilder<> B(&I);
  const Words X = getWords(I.getOperand(0)), Y = getWords(I.getOperand(1));
  switch (I.getOpcode()) {
  case Instruction::Add:
    return replaceWith(I, addWords(B, X, Y));
  case Instruction::Sub:
    return replaceWith(I, subtractWords(B, X, Y));
  case Instruction::Mul:
    return replaceWith(I, multiplyWords(B, X, Y));
  case Instruction::Shl:
  case Instruction::LShr:
  case Instruction::AShr:
    // Only the low word of the amount is passed on. A shift by the width or more is poison in LLVM
    // IR, so no valid amount reaches the high word.
    return replaceWith(I, shiftWords(B, I.getOpcode(), X, Y.Low));
  default:
    // And, or and xor end up here. Each bit of their result depends on the same bit of X and Y, so
    // nothing has to be carried from the low word to the high one.
    return replaceWith(I, combineBits(B, I.getOpcode(), X, Y));
  }
}

void ZGPUEmulate::emulateICmp(ICmpInst &I) {
  // The operand's type is tested because the result of a comparison is an i1, or a vector of them,
  // whatever is compared.
  if (!isWideInteger(I.getOperand(0)->getType()))
    return;
  IRBuilder<> B(&I);
  replaceWith(
      I, compareWords(B, I.getPredicate(), getWords(I.getOperand(0)), getWords(I.getOperand(1))));
}

void ZGPUEmulate::emulateSelect(SelectInst &I) {
  if (!isWideInteger(I.getType()))
    return emulateAsI64Instruction(I);
  IRBuilder<> B(&I);
  replaceWith(
      I, selectWords(B, I.getCondition(), getWords(I.getTrueValue()), getWords(I.getFalseValue())));
}

void ZGPUEmulate::emulateFreeze(FreezeInst &I) {
  if (!isWideInteger(I.getType()))
    return emulateAsI64Instruction(I);
  IRBuilder<> B(&I);
  SmallVector<Value *, 4> Components;
  // An i64 has two components and a <2 x i64> has four. Each word is frozen by itself, which is
  // enough: freeze fixes undefined bits to some value, and the words need not agree on it.
  for (unsigned C = 0; C != countWords(I.getType()); ++C)
    Components.push_back(B.CreateFreeze(ValueMap.getComponent(I.getOperand(0), C)));
  replaceWith(I, Components);
}

void ZGPUEmulate::emulatePHI(PHINode &I) {
  // The incoming values are not filled in here. In a loop one of them may be defined further down
  // and have no words yet, so the PHI is put on a list for later. Vectors of other types go on the
  // list too, although they keep their PHI below.
  if (I.getType()->isVectorTy() || isWideInteger(I.getType()))
    OpenPHIs.push_back(&I);
  if (!isWideInteger(I.getType()))
    return;
  SmallVector<Value *, 4> Components;
  // An i64 PHI named x becomes x_0 and x_1. They are created in front of I, which keeps them
  // within the group of PHIs that must open a block.
  for (unsigned C = 0; C != countWords(I.getType()); ++C)
    Components.push_back(PHINode::Create(Type::getInt32Ty(I.getContext()), I.getNumIncomingValues(),
                                         I.getName() + "_" + Twine(C), &I));
  replaceWith(I, Components);
}

//===----------------------------------------------------------------------===//
// Conversions
//===----------------------------------------------------------------------===//

/// From 33 to 63 bits the words go along with whatever stands above the value.
void ZGPUEmulate::emulateExtend(CastInst &I) {
  if (!isWideInteger(I.getType()))
    return;
  Value *V = I.getOperand(0);
  if (isWideInteger(V->getType()))
    return replaceWith(I, getWords(V));
  IRBuilder<> B(&I);
  const bool IsSigned = isa<SExtInst>(I);
  Value *Low = B.CreateIntCast(V, B.getInt32Ty(), IsSigned);
  if (!IsSigned)
    return replaceWith(I, Words{Low, B.getInt32(0)});
  // A sign-extended i1 is 0 or -1, so its low word already equals its high word and the shift is
  // saved. Otherwise the sign bit is spread: an i8 of -2 gives the low word 0xFFFFFFFE and the
  // high word 0xFFFFFFFF.
  replaceWith(I, Words{Low, V->getType()->isIntegerTy(1) ? Low : B.CreateAShr(Low, 31)});
}

void ZGPUEmulate::emulateTrunc(TruncInst &I) {
  if (!isWideInteger(I.getOperand(0)->getType()))
    return;
  const Words W = getWords(I.getOperand(0));
  // Going from i64 to i40, say, keeps both words unchanged. The bits above the 40th are not
  // cleared, so users of such a value must not rely on them.
  if (isWideInteger(I.getType()))
    return replaceWith(I, W);
  // The result has at most 32 bits and lies in the low word. For i32 itself the builder returns
  // W.Low without a new instruction.
  replaceWith(I, IRBuilder<>(&I).CreateTrunc(W.Low, I.getType()));
}

void ZGPUEmulate::emulateIntToFP(CastInst &I) {
  if (!isWideInteger(I.getSrcTy()))
    return;
  IRBuilder<> B(&I);
  Value *F = convertWordsToFloat(B, getWords(I.getOperand(0)), isa<SIToFPInst>(I));
  replaceWith(I, B.CreateFPCast(F, I.getType()));
}

void ZGPUEmulate::expandFPToI64(CastInst &I) {
  // The result type is not tested here, so the caller must pass only conversions whose result is
  // to be a pair of words.
  IRBuilder<> B(&I);
  // Bringing the source to float first leaves one source type to convert from. A half loses
  // nothing by this, since each of its values is exact as a float.
  Value *F = B.CreateFPCast(I.getOperand(0), B.getFloatTy());
  replaceWith(I, convertFloatToWords(B, F, isa<FPToSIInst>(I)));
}

void ZGPUEmulate::emulatePtrToInt(PtrToIntInst &I) {
  const DataLayout &DL = I.getModule()->getDataLayout();
  // Only 32-bit pointers are split. The address fills the low word, and the high word is zero
  // because ptrtoint extends with zeros.
  if (!isWideInteger(I.getType()) || DL.getPointerTypeSizeInBits(I.getSrcTy()) != 32)
    return;
  IRBuilder<> B(&I);
  replaceWith(I, Words{B.CreatePtrToInt(I.getPointerOperand(), B.getInt32Ty()), B.getInt32(0)});
}

void ZGPUEmulate::emulateIntToPtr(IntToPtrInst &I) {
  Value *V = I.getOperand(0);
  const DataLayout &DL = I.getModule()->getDataLayout();
  // inttoptr drops the bits that don't fit into the pointer, so the low word is enough. The
  // instruction itself stays and just gets a new operand.
  if (isWideInteger(V->getType()) && DL.getPointerTypeSizeInBits(I.getType()) == 32)
    I.setOperand(0, getWords(V).Low);
  else
    emulateAsI64Instruction(I);
}

/// Element E of a vector that has been put together from scalars, or null.
static Value *findElement(Value *Vector, unsigned E) {
  if (isCreateMapCall(Vector))
    return cast<CallInst>(Vector)->getArgOperand(E);
  return findScalarElement(Vector, E);
}

void ZGPUEmulate::emulateBitCast(BitCastInst &I) {
  Value *V = I.getOperand(0);
  Type *From = I.getSrcTy(), *To = I.getDestTy();
  // A constant is folded as a whole and needs no instructions. With a little-endian layout <i32 1,
  // i32 2> becomes the i64 0x200000001.
  if (isWideInteger(To) && isa<Constant>(V))
    return replaceWith(I, ConstantFoldCastOperand(Instruction::BitCast, cast<Constant>(V), To,
                                                  I.getModule()->getDataLayout()));
  const bool IsSplit = Translated.count(dyn_cast<Instruction>(V));
  const bool HasWords = getEmulatedType(From) == getEmulatedType(To);
  // Both types come down to the same components, as i64 and <2 x i32> do, so the words are handed
  // over and no cast is made.
  if (HasWords && (IsSplit || isWideInteger(To))) {
    SmallVector<Value *, 4> Components;
    for (unsigned C = 0; C != countWords(To); ++C) {
      // Where V is still an ordinary vector, the scalars that it was built from are used directly,
      // which saves extracting them again. A null falls back on the component from ValueMap.
      Value *Known = isWideInteger(From) || IsSplit ? nullptr : findElement(V, C);
      Components.push_back(Known ? Known : ValueMap.getComponent(V, C));
    }
    return replaceWith(I, Components);
  }
  IRBuilder<> B(&I);
  // The parts are of another size, as in <4 x i16> to i64. The whole value is cast to a vector of
  // words, from which the components can then be taken.
  if (isWideInteger(To))
    return replaceWithVector(I, B.CreateBitCast(getWhole(V), getEmulatedType(To)));
  // The opposite direction: the words of V are joined to a vector before the cast. If V was not
  // split either, the bitcast stays as it is.
  if (IsSplit)
    return replaceWith(I, B.CreateBitCast(ValueMap.getVector(V), To));
}

//===----------------------------------------------------------------------===//
// Vectors
//===----------------------------------------------------------------------===//

void ZGPUEmulate::emulateExtractElement(ExtractElementInst &I) {
  Value *Vector = I.getVectorOperand(), *Index = I.getIndexOperand();
  auto *Known = dyn_cast<ConstantInt>(Index);
  const unsigned Count = cast<FixedVectorType>(Vector->getType())->getNumElements();
  if (!isWideInteger(I.getType())) {
    // The element is already there as a component, so no extract is needed. An index that is
    // unknown or out of range takes the path below.
    if (Known && Known->getValue().ult(Count) && Translated.count(dyn_cast<Instruction>(Vector)))
      return replaceWith(I, ValueMap.getComponent(Vector, Known->getZExtValue()));
    return emulateAsI64Instruction(I);
  }
  if (Known)
    return replaceWith(I,
                       getWords(Vector, Known->getValue().ult(Count) ? Known->getZExtValue() : 0));
  // Words can be found at run time, pairs of them can't.
  IRBuilder<> B(&I);
  // Element N has its words at 2N and 2N + 1: index 3 gives 6 and 7. The shift leaves bit 0 clear,
  // so the or below acts as an addition of one.
  Value *WordVector = ValueMap.getVector(Vector), *First = B.CreateShl(Index, 1);
  Value *Low = B.CreateExtractElement(WordVector, First);
  replaceWith(I, Words{Low, B.CreateExtractElement(WordVector, B.CreateOr(First, 1))});
}

void ZGPUEmulate::emulateInsertElement(InsertElementInst &I) {
  if (!isWideInteger(I.getType()))
    return emulateAsI64Instruction(I);
  Value *Vector = I.getOperand(0), *Index = I.getOperand(2);
  const Words New = getWords(I.getOperand(1));
  if (auto *Known = dyn_cast<ConstantInt>(Index)) {
    SmallVector<Value *, 4> Components;
    // Component C belongs to element C / 2, and the odd one is the high word. Index 1 in a <2 x
    // i64> replaces components 2 and 3. An index out of range matches nothing and passes the old
    // vector on.
    for (unsigned C = 0; C != countWords(I.getType()); ++C)
      Components.push_back(!Known->equalsInt(C / 2) ? ValueMap.getComponent(Vector, C)
                           : C % 2                  ? New.High
                                                    : New.Low);
    return replaceWith(I, Components);
  }
  IRBuilder<> B(&I);
  Value *First = B.CreateShl(Index, 1);
  Value *WordVector = B.CreateInsertElement(ValueMap.getVector(Vector), New.Low, First);
  replaceWithVector(I, B.CreateInsertElement(WordVector, New.High, B.CreateOr(First, 1)));
}

void ZGPUEmulate::emulateShuffleVector(ShuffleVectorInst &I) {
  if (!isWideInteger(I.getType()))
    return emulateAsI64Instruction(I);
  const int Count = cast<FixedVectorType>(I.getOperand(0)->getType())->getNumElements();
  SmallVector<Value *, 4> Components;
  for (int M : I.getShuffleMask()) {
    // The mask counts through both operands in a row. With two elements each, a 3 means element 1
    // of the second operand. Count is that of the inputs, as the mask, and with it the result, may
    // have another length.
    const Words W = getWords(I.getOperand(M >= Count), std::max(M, 0) % Count); // any for -1
    Components.append({W.Low, W.High});
  }
  replaceWith(I, Components);
}

} // namespace zgpu
