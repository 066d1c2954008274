//===- SelectableTypesIntegers.cpp - Integers of odd widths, and flags ----===//
//
// A register has more bits than an odd integer. What stands above the value is unknown
// until somebody needs it:
//
//   icmp ult i24 %x, %y   =>   icmp ult (and %x, 0xFFFFFF), (and %y, 0xFFFFFF)
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/SelectableTypes.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/ValueTracking.h"

using namespace llvm;

namespace zgpu {

/// What V was cut out of, as an integer of type To: V with anything above it. Null when V has its
/// bits from elsewhere.
Value *TypeRewriter::getUntruncated(Value *V, Type *To) {
  auto *Trunc = dyn_cast<TruncInst>(V);
  return Trunc && !isOdd(Trunc->getSrcTy()) ? B.CreateZExtOrTrunc(Trunc->getOperand(0), To)
                                            : nullptr;
}

/// V as an integer of type To, which is at least as wide.
Value *TypeRewriter::extend(Value *V, Type *To, bool IsSigned) {
  Type *From = V->getType();
  if (From == To)
    return V;
  if (isa<Constant>(V) || !isOdd(From))
    return IsSigned ? B.CreateSExt(V, To) : B.CreateZExt(V, To);
  const unsigned Bits = From->getIntegerBitWidth();
  if (Value *Whole = IsSigned ? nullptr : getUntruncated(V, To)) {
    const unsigned Width = To->getIntegerBitWidth();
    const APInt Above = APInt::getHighBitsSet(Width, Width - Bits);
    return MaskedValueIsZero(Whole, Above, DL) ? Whole : B.CreateAnd(Whole, ~Above);
  }
  IntegerType *Container = getContainer(From);
  Value *Copy = B.CreateZExt(V, Container);
  PlainCopies.insert(Copy);
  const unsigned Above = Container->getBitWidth() - Bits;
  Value *Clean = IsSigned ? B.CreateAShr(B.CreateShl(Copy, Above), Above)
                          : B.CreateAnd(Copy, APInt::getLowBitsSet(Container->getBitWidth(), Bits));
  return IsSigned ? B.CreateSExt(Clean, To) : B.CreateZExt(Clean, To);
}

/// V for somebody who doesn't look at what stands above it. An extension from an odd type is only a
/// copy, but claims zeros there, and whoever asks for known bits believes it. So these are made.
Value *TypeRewriter::widen(Value *V, Type *To) {
  Value *Whole = isa<Constant>(V) || !isOdd(V->getType()) ? nullptr : getUntruncated(V, To);
  return Whole ? Whole : extend(V, To, /*IsSigned=*/false);
}

/// The type for work on odd integers. What was cut out of words stays there, as conversions cost
/// more than they save.
IntegerType *TypeRewriter::chooseContainer(const User &I) {
  IntegerType *Container = getContainer(I.getOperand(0)->getType());
  const bool IsInWord = any_of(I.operands(), [](const Value *V) {
    auto *Trunc = dyn_cast<TruncInst>(V);
    return Trunc && Trunc->getSrcTy()->isIntegerTy(32);
  });
  return IsInWord && Container->getBitWidth() < 32 ? B.getInt32Ty() : Container;
}

Value *TypeRewriter::rewriteOdd(BinaryOperator &I) {
  IntegerType *Container = chooseContainer(I);
  Value *X = I.getOperand(0), *Y = I.getOperand(1);
  const Instruction::BinaryOps Opcode = I.getOpcode();
  if (I.isIntDivRem() || I.isLogicalShift() || Opcode == Instruction::AShr) {
    const bool IsSigned =
        Opcode == Instruction::SDiv || Opcode == Instruction::SRem || Opcode == Instruction::AShr;
    X = Opcode == Instruction::Shl ? widen(X, Container) : extend(X, Container, IsSigned);
    Y = extend(Y, Container, IsSigned && !I.isShift());
  } else { // upper bits have no influence on lower ones
    X = widen(X, Container);
    Y = widen(Y, Container);
  }
  return B.CreateTrunc(B.CreateBinOp(Opcode, X, Y), I.getType());
}

/// The only amount of a shift is 0, and the only divisor is 1 or -1.
Value *TypeRewriter::rewriteBool(BinaryOperator &I) {
  Value *X = I.getOperand(0), *Y = I.getOperand(1);
  switch (I.getOpcode()) {
  case Instruction::Add:
  case Instruction::Sub:
    return B.CreateXor(X, Y);
  case Instruction::Mul:
    return B.CreateAnd(X, Y);
  case Instruction::URem:
  case Instruction::SRem:
    return B.getFalse();
  case Instruction::And:
  case Instruction::Or:
  case Instruction::Xor:
    return nullptr;
  default:
    return X;
  }
}

Value *TypeRewriter::visitBinaryOperator(BinaryOperator &I) {
  if (Value *New = splitVector(I))
    return New;
  if (I.getType()->isIntegerTy(1))
    return rewriteBool(I);
  return isOdd(I.getType()) ? rewriteOdd(I) : nullptr;
}

/// LLVM leaves out the way through the generic space, which has a place for each of these.
static bool isCastBetweenSpaces(const Value *V) {
  auto *Cast = dyn_cast<AddrSpaceCastOperator>(V);
  auto HasWindow = [](unsigned Space) {
    return Space == AddressSpace::Private || Space == AddressSpace::Global ||
           Space == AddressSpace::Local;
  };
  return Cast && HasWindow(Cast->getSrcAddressSpace()) && HasWindow(Cast->getDestAddressSpace());
}

Value *TypeRewriter::castToGeneric(Value *V) {
  if (isCastBetweenSpaces(V))
    V = cast<Operator>(V)->getOperand(0);
  return B.CreateAddrSpaceCast(V, B.getInt8PtrTy(AddressSpace::Generic));
}

Value *TypeRewriter::visitICmpInst(ICmpInst &I) {
  if (Value *New = splitVector(I))
    return New;
  Value *X = I.getOperand(0), *Y = I.getOperand(1);
  if (isCastBetweenSpaces(X) || isCastBetweenSpaces(Y))
    return B.CreateICmp(I.getPredicate(), castToGeneric(X), castToGeneric(Y));
  if (isOdd(X->getType())) {
    IntegerType *Container = chooseContainer(I);
    return B.CreateICmp(I.getPredicate(), extend(X, Container, I.isSigned()),
                        extend(Y, Container, I.isSigned()));
  }
  if (!X->getType()->isIntegerTy(1))
    return nullptr;
  // As a signed number, true is -1.
  switch (I.isSigned() ? I.getSwappedPredicate() : I.getPredicate()) {
  case CmpInst::ICMP_EQ:
    return B.CreateNot(B.CreateXor(X, Y));
  case CmpInst::ICMP_NE:
    return B.CreateXor(X, Y);
  case CmpInst::ICMP_UGT:
  case CmpInst::ICMP_SGT:
    return B.CreateAnd(X, B.CreateNot(Y));
  case CmpInst::ICMP_UGE:
  case CmpInst::ICMP_SGE:
    return B.CreateOr(X, B.CreateNot(Y));
  case CmpInst::ICMP_ULT:
  case CmpInst::ICMP_SLT:
    return B.CreateAnd(B.CreateNot(X), Y);
  default:
    return B.CreateOr(B.CreateNot(X), Y);
  }
}

Value *TypeRewriter::visitCastInst(CastInst &I) {
  Value *V = I.getOperand(0);
  Type *From = I.getSrcTy(), *To = I.getDestTy();
  const bool ChangesKind = From->isFPOrFPVectorTy() != To->isFPOrFPVectorTy();
  if (I.getType()->isVectorTy() &&
      (ChangesKind || isOdd(From->getScalarType()) || isOdd(To->getScalarType())))
    return splitVector(I);
  switch (I.getOpcode()) {
  case Instruction::ZExt:
  case Instruction::SExt:
    if (!isOdd(From) && !isOdd(To))
      return nullptr;
    if (isOdd(To))
      return B.CreateTrunc(extend(V, getContainer(To), isa<SExtInst>(I)), To);
    return extend(V, To, isa<SExtInst>(I));
  case Instruction::UIToFP:
  case Instruction::SIToFP: {
    const bool IsSigned = isa<SIToFPInst>(I);
    return isOdd(From) ? B.CreateCast(I.getOpcode(), extend(V, getContainer(From), IsSigned), To)
                       : nullptr;
  }
  case Instruction::FPToUI:
  case Instruction::FPToSI:
    if (isOdd(To) || To->isIntegerTy(1))
      return B.CreateTrunc(B.CreateCast(I.getOpcode(), V, getContainer(To)), To);
    return nullptr;
  case Instruction::IntToPtr: {
    Type *Int = DL.getIntPtrType(To);
    // Data in constant registers has offsets in place of addresses.
    const bool IsOffset = isa<Constant>(V) && any_of(I.users(), [](const User *U) {
                            return cast<Instruction>(U)->getMetadata(ModuleName::PromoteToBuffer);
                          });
    // The number behind a distance stays short.
    const bool IsDistance = From->isIntegerTy(32) && all_of(I.uses(), [](const Use &U) {
                              return Intrinsic::isAddressCalculation(getIntrinsicID(U.getUser())) &&
                                     U.getOperandNo() == 1;
                            });
    return From == Int || IsOffset || IsDistance
               ? nullptr
               : B.CreateIntToPtr(B.CreateZExtOrTrunc(V, Int), To);
  }
  case Instruction::PtrToInt: {
    Type *Int = DL.getIntPtrType(From);
    return To == Int ? nullptr : B.CreateZExtOrTrunc(B.CreatePtrToInt(V, Int), To);
  }
  case Instruction::AddrSpaceCast:
    return isCastBetweenSpaces(&I) ? B.CreateAddrSpaceCast(castToGeneric(&I), To) : nullptr;
  default:
    return nullptr;
  }
}

/// Selection compares with one case after the other, and the fibers of each wait until all have
/// been compared. The GPU remembers 64 such places. So long switches are cut in the middle:
///
///   switch %x, 0 to 99   =>   br (%x < 50), (switch %x, 0 to 49), (switch %x, 50 to 99)
void TypeRewriter::cutSwitch(SwitchInst &I) {
  BasicBlock *From = I.getParent(), *Default = I.getDefaultDest();
  Value *Condition = I.getCondition();
  SmallVector<std::pair<ConstantInt *, BasicBlock *>, 64> Cases;
  for (auto Case : I.cases())
    Cases.push_back({Case.getCaseValue(), Case.getCaseSuccessor()});
  sort(Cases, [](auto &A, auto &B) { return A.first->getValue().ult(B.first->getValue()); });
  const auto Middle = Cases.begin() + Cases.size() / 2;

  SmallSetVector<BasicBlock *, 16> Targets(succ_begin(From), succ_end(From));
  BasicBlock *Halves[2], *Next = From->getNextNode();
  for (unsigned H : {0, 1}) {
    Halves[H] = BasicBlock::Create(F.getContext(), H ? "upper" : "lower", &F, Next);
    const auto Begin = H ? Middle : Cases.begin(), End = H ? Cases.end() : Middle;
    auto *Half = SwitchInst::Create(Condition, Default, End - Begin, Halves[H]);
    for (auto [Value, Target] : make_range(Begin, End))
      Half->addCase(Value, Target);
    Worklist.push_back(Half);
  }
  for (BasicBlock *Target : Targets)
    for (PHINode &Phi : Target->phis()) {
      Value *V = Phi.getIncomingValueForBlock(From);
      while (Phi.getBasicBlockIndex(From) >= 0)
        Phi.removeIncomingValue(From, /*DeletePHIIfEmpty=*/false);
      for (BasicBlock *Half : Halves)
        for (BasicBlock *Successor : successors(Half))
          if (Successor == Target)
            Phi.addIncoming(V, Half);
    }
  Value *IsLower = B.CreateICmpULT(Condition, Middle->first);
  B.CreateCondBr(IsLower, Halves[0], Halves[1]);
  erase(I);
  // What a half jumps to runs before the other half, also without optimisation.
  for (BasicBlock *Target : Targets)
    if (BasicBlock *Half = Target->getUniquePredecessor(); is_contained(Halves, Half))
      Target->moveAfter(Half);
}

Value *TypeRewriter::visitSwitchInst(SwitchInst &I) {
  constexpr unsigned MaxCases = 16;
  Value *Condition = I.getCondition();
  const unsigned Bits = Condition->getType()->getIntegerBitWidth();
  if (Bits == 8 || Bits == 16 || Bits == 32) {
    if (I.getNumCases() > MaxCases)
      cutSwitch(I);
    return nullptr;
  }
  Worklist.push_back(&I); // it may be a long one
  if (Bits < 32) {
    I.setCondition(extend(Condition, B.getInt32Ty(), false));
    for (auto Case : I.cases())
      Case.setValue(B.getInt32(Case.getCaseValue()->getZExtValue()));
    return &I;
  }
  // The number of the case that it is; one more than there are for none.
  Value *Number = B.getInt32(I.getNumCases());
  for (auto Case : I.cases()) {
    ConstantInt *CaseNumber = B.getInt32(Case.getCaseIndex());
    Number = B.CreateSelect(B.CreateICmpEQ(Condition, Case.getCaseValue()), CaseNumber, Number);
    Case.setValue(CaseNumber);
  }
  I.setCondition(Number);
  return &I;
}

} // namespace zgpu
