//===- SelectableTypesVectors.cpp - Vectors, element by element -----------===//
//
//   mul <2 x i32> %a, %b   =>   %p = mul i32 %a_0, %b_0
//                               %q = mul i32 %a_1, %b_1
//                               the vector of %p and %q
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/SelectableTypes.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/Analysis/VectorUtils.h"
#include "llvm/CodeGen/ValueTypes.h"

using namespace llvm;

namespace zgpu {

/// Looks through the insertions that splitVector makes.
Value *TypeRewriter::getElement(Value *V, unsigned Index) {
  for (auto *Insert = dyn_cast<InsertElementInst>(V); Insert;
       Insert = dyn_cast<InsertElementInst>(V)) {
    auto *Place = dyn_cast<ConstantInt>(Insert->getOperand(2));
    if (!Place)
      break;
    if (Place->getZExtValue() == Index)
      return Insert->getOperand(1);
    V = Insert->getOperand(0);
  }
  if (auto *Cast = dyn_cast<ConstantExpr>(V)) // of elements of another width
    V = ConstantFoldConstant(Cast, F.getParent()->getDataLayout());
  return B.CreateExtractElement(V, B.getInt32(Index));
}

/// Does the instruction for each element. Null when it isn't about vectors.
Value *TypeRewriter::splitVector(Instruction &I) {
  auto *Ty = dyn_cast<FixedVectorType>(I.getType());
  if (!Ty)
    return nullptr;
  auto *Call = dyn_cast<IntrinsicInst>(&I);
  Value *Result = UndefValue::get(Ty);
  for (unsigned E = 0; E != Ty->getNumElements(); ++E) {
    SmallVector<Value *, 4> Operands;
    for (Value *V : Call ? Call->args() : I.operands())
      Operands.push_back(V->getType()->isVectorTy() ? getElement(V, E) : V);
    Value *Element;
    if (Call) {
      SmallVector<Type *, 2> Types{Ty->getElementType()};
      if (hasVectorInstrinsicOverloadedScalarOpd(Call->getIntrinsicID(), 1))
        Types.push_back(Call->getArgOperand(1)->getType());
      Element = B.CreateIntrinsic(Call->getIntrinsicID(), Types, Operands);
    } else {
      Instruction *Scalar = I.clone();
      Scalar->mutateType(Ty->getElementType());
      for (unsigned O = 0; O != Operands.size(); ++O)
        Scalar->setOperand(O, Operands[O]);
      Element = B.Insert(Scalar);
    }
    Result = B.CreateInsertElement(Result, Element, B.getInt32(E));
  }
  return Result;
}

/// Gives each element a PHI of its own.
void TypeRewriter::splitPhi(PHINode &Phi) {
  auto *Vector = cast<FixedVectorType>(Phi.getType());
  const unsigned NumIncoming = Phi.getNumIncomingValues();
  SmallVector<PHINode *, 4> Parts;
  for (unsigned P = 0; P != Vector->getNumElements(); ++P)
    Parts.push_back(PHINode::Create(Vector->getElementType(), NumIncoming, "", &Phi));
  B.SetInsertPoint(&*Phi.getParent()->getFirstInsertionPt());
  Value *Whole = UndefValue::get(Vector);
  for (unsigned P = 0; P != Parts.size(); ++P)
    Whole = B.CreateInsertElement(Whole, Parts[P], B.getInt32(P));
  Phi.replaceAllUsesWith(Whole);

  for (unsigned N = 0; N != NumIncoming; ++N) {
    BasicBlock *From = Phi.getIncomingBlock(N);
    Value *V = Phi.getIncomingValue(N);
    B.SetInsertPoint(From->getTerminator());
    // A switch can come from one block in several ways, always with the same value.
    const int Known = Parts[0]->getBasicBlockIndex(From);
    for (unsigned P = 0; P != Parts.size(); ++P)
      Parts[P]->addIncoming(Known >= 0 ? Parts[P]->getIncomingValue(Known) : getElement(V, P),
                            From);
  }
  Phi.eraseFromParent();
  Changed = true;
}

/// Elements of a width that no register has are put together and taken apart as one integer.
Value *TypeRewriter::castThroughInteger(Value *V, Type *To) {
  const unsigned Bits = V->getType()->getPrimitiveSizeInBits();
  IntegerType *Whole = getContainer(B.getIntNTy(Bits));
  if (auto *From = dyn_cast<FixedVectorType>(V->getType())) {
    const unsigned ElementBits = From->getScalarSizeInBits();
    Value *Sum = ConstantInt::get(Whole, 0);
    for (unsigned E = 0; E != From->getNumElements(); ++E) {
      Value *Element = B.CreateBitCast(getElement(V, E), B.getIntNTy(ElementBits));
      Sum = B.CreateOr(Sum, B.CreateShl(extend(Element, Whole, false), E * ElementBits));
    }
    V = Sum;
  } else {
    V = extend(B.CreateBitCast(V, B.getIntNTy(Bits)), Whole, false);
  }
  auto *Vector = dyn_cast<FixedVectorType>(To);
  if (!Vector)
    return B.CreateBitCast(B.CreateTrunc(V, B.getIntNTy(Bits)), To);
  const unsigned ElementBits = Vector->getScalarSizeInBits();
  Value *Result = UndefValue::get(Vector);
  for (unsigned E = 0; E != Vector->getNumElements(); ++E) {
    Value *Element = B.CreateTrunc(B.CreateLShr(V, E * ElementBits), B.getIntNTy(ElementBits));
    Result = B.CreateInsertElement(Result, B.CreateBitCast(Element, Vector->getElementType()),
                                   B.getInt32(E));
  }
  return Result;
}

Value *TypeRewriter::visitBitCastInst(BitCastInst &I) {
  Type *From = I.getSrcTy(), *To = I.getDestTy();
  auto HasRegisterWidth = [](Type *Ty) {
    const unsigned Bits = Ty->getScalarSizeInBits();
    return Bits == 8 || Bits == 16 || Bits == 32 || Bits == 64;
  };
  auto IsVectorOf = [](Type *Ty, Type *Element) {
    return Ty->isVectorTy() && cast<VectorType>(Ty)->getElementType() == Element;
  };
  if (IsVectorOf(From, To))
    return getElement(I.getOperand(0), 0);
  if (IsVectorOf(To, From))
    return B.CreateInsertElement(UndefValue::get(To), I.getOperand(0), B.getInt32(0));
  if (From == To || From->isPtrOrPtrVectorTy() || From->getScalarType() == To->getScalarType() ||
      (HasRegisterWidth(From) && HasRegisterWidth(To)))
    return nullptr;
  return castThroughInteger(I.getOperand(0), To);
}

/// An index that selection reads as a word. An unsigned one of 16 bits is right for registers.
Value *TypeRewriter::makeWordIndex(Value *Index, bool IsSigned) {
  if (isa<Constant>(Index) || Index->getType()->isIntegerTy(32) || Index->getType()->isVectorTy() ||
      (!IsSigned && Index->getType()->isIntegerTy(16)))
    return nullptr;
  return IsSigned ? B.CreateSExtOrTrunc(Index, B.getInt32Ty())
                  : B.CreateZExtOrTrunc(Index, B.getInt32Ty());
}

/// The vector with elements of a width that registers have.
Value *TypeRewriter::extendElements(Value *Vector) {
  auto *Ty = cast<FixedVectorType>(Vector->getType());
  return B.CreateZExt(
      Vector, FixedVectorType::get(getContainer(Ty->getElementType()), Ty->getNumElements()));
}

/// LLVM cuts an element of a long vector into pieces by giving the whole vector another type, of
/// which there may be none, or none that fits into registers. Returns null when Vector isn't such a
/// one.
Value *TypeRewriter::getPieceOfElement(Value *Vector, const ConstantInt &Index) {
  constexpr unsigned MostElements = 64; // in registers
  auto *Cast = dyn_cast<BitCastInst>(Vector);
  auto *From = Cast ? dyn_cast<FixedVectorType>(Cast->getSrcTy()) : nullptr;
  Type *To = Vector->getType()->getScalarType();
  if (!From || Index.getValue().ugt(UINT16_MAX) ||
      From->getScalarSizeInBits() <= To->getScalarSizeInBits())
    return nullptr;
  if (EVT::getEVT(Vector->getType()).isSimple() &&
      cast<FixedVectorType>(Vector->getType())->getNumElements() <= MostElements)
    return nullptr;
  const uint64_t Bits = To->getScalarSizeInBits(), FirstBit = Index.getZExtValue() * Bits;
  const unsigned Width = From->getScalarSizeInBits();
  Value *Element = B.CreateExtractElement(Cast->getOperand(0), B.getInt32(FirstBit / Width));
  Element = B.CreateLShr(B.CreateBitCast(Element, B.getIntNTy(Width)), FirstBit % Width);
  return B.CreateBitCast(B.CreateTrunc(Element, B.getIntNTy(Bits)), To);
}

Value *TypeRewriter::visitExtractElementInst(ExtractElementInst &I) {
  Value *Vector = I.getVectorOperand(), *Index = I.getIndexOperand();
  if (auto *Known = dyn_cast<ConstantInt>(Index))
    if (Value *Piece = getPieceOfElement(Vector, *Known))
      return Piece;
  if (Value *Word = makeWordIndex(Index, false)) {
    I.setOperand(1, Word);
    return &I;
  }
  if (auto *Insert = dyn_cast<InsertElementInst>(Vector);
      Insert && hasOddElements(Vector->getType()) && isa<ConstantInt>(Insert->getOperand(2)))
    if (auto *Known = dyn_cast<ConstantInt>(Index))
      return getElement(Vector, Known->getZExtValue());
  if (isa<Constant>(Index) || Vector->getType()->getScalarSizeInBits() <= 32 ||
      !hasOddElements(Vector->getType()))
    return nullptr;
  return B.CreateTrunc(B.CreateExtractElement(extendElements(Vector), Index), I.getType());
}

Value *TypeRewriter::visitInsertElementInst(InsertElementInst &I) {
  Value *Index = I.getOperand(2);
  if (Value *Word = makeWordIndex(Index, false)) {
    I.setOperand(2, Word);
    return &I;
  }
  if (isa<Constant>(Index) || I.getType()->getScalarSizeInBits() <= 32 ||
      !hasOddElements(I.getType()))
    return nullptr;
  Value *Element = B.CreateZExt(I.getOperand(1), getContainer(I.getType()->getScalarType()));
  return B.CreateTrunc(B.CreateInsertElement(extendElements(I.getOperand(0)), Element, Index),
                       I.getType());
}

} // namespace zgpu
