//===- ZGPUISelPrepareScalars.cpp - One instruction instead of several ----===//
//
//   mul %x, %y                    =>   umul24(%x, %y)    when 24 bits hold both factors
//   shl %x, (and %y, 31)          =>   shl %x, %y        the shifter reads no more bits
//   sext (icmp slt %x, %y)        =>   icmpx(%x, %y, slt, 0)
//   select (icmp eq %x, 0), %a, %b  =>   iselx(%x, %b, %a, 0)
//   fdiv 1.0, (sqrt %x)           =>   rsq(%x)           when it may be contracted
//   ubfe(%bits, %offset, %x)      =>   two shifts
//
// All of it is about values that fill one register.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/ZGPUISelPrepare.h"
#include "Foundation/Intrinsics.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

// Vectors, 64-bit values and booleans are refused, so the helpers that visitScalar calls deal with
// single values of 16 or 32 bits.
static bool isWordOrHalf(const Type *Ty) {
  return Ty->isIntegerTy(32) || Ty->isIntegerTy(16) || Ty->isFloatTy() || Ty->isHalfTy();
}

static Value *call(IRBuilder<> &B, unsigned ID, ArrayRef<Type *> Types,
                   ArrayRef<Value *> Arguments) {
  Module *M = B.GetInsertBlock()->getModule();
  return B.CreateCall(Intrinsic::getDeclaration(M, ID, Types), Arguments);
}

static Value *multiply(BinaryOperator &I, IRBuilder<> &B) {
  const DataLayout &DL = I.getModule()->getDataLayout();
  // The mask is 0xFF000000. When these bits are known to be zero in both factors, 24 bits hold
  // each of them. The type is tested before the mask is used, because the mask fits 32-bit values
  // only.
  const APInt Above24 = APInt::getHighBitsSet(32, 8);
  if (!I.getType()->isIntegerTy(32) || !MaskedValueIsZero(I.getOperand(0), Above24, DL) ||
      !MaskedValueIsZero(I.getOperand(1), Above24, DL))
    return nullptr;
  return call(B, Intrinsic::zgpu_umul24, I.getType(), {I.getOperand(0), I.getOperand(1)});
}

static Value *shift(BinaryOperator &I, IRBuilder<> &B) {
  Value *Amount;
  // The mask has to be the width minus one, so 31 for i32 and 15 for i16. Arithmetic shifts are
  // not sent here.
  const unsigned Bits = I.getType()->getScalarSizeInBits();
  if (!I.getType()->isIntegerTy() ||
      !match(I.getOperand(1), m_And(m_Value(Amount), m_SpecificInt(Bits - 1))))
    return nullptr;
  return B.CreateBinOp(I.getOpcode(), I.getOperand(0), Amount);
}

static Value *extendCompare(CastInst &I, IRBuilder<> &B) {
  // The mode is the last operand of icmpx: a sign-extended true is all ones, a zero-extended true
  // is 1.
  enum Mode { AllOnes, One };
  auto *Compare = dyn_cast<ICmpInst>(I.getOperand(0));
  // One type serves for operands and result, so a compare of i16 that is extended to i32 stays.
  if (!Compare || Compare->getOperand(0)->getType() != I.getType())
    return nullptr;
  return call(B, Intrinsic::zgpu_icmpx, {I.getType(), I.getType()},
              {Compare->getOperand(0), Compare->getOperand(1), B.getInt32(Compare->getPredicate()),
               B.getInt32(isa<ZExtInst>(I) ? One : AllOnes)});
}

static Value *selectByZero(SelectInst &I, IRBuilder<> &B) {
  enum Mode { IsNotZero, IsNotNegative };
  ICmpInst::Predicate Predicate;
  Value *X, *Number, *IfTrue = I.getTrueValue(), *IfFalse = I.getFalseValue();
  // The select may be one of floats: only the widths have to agree, and the values pass through
  // iselx as integers of X's type.
  if (!match(I.getCondition(), m_ICmp(Predicate, m_Value(X), m_Value(Number))) ||
      !X->getType()->isIntegerTy() ||
      X->getType()->getScalarSizeInBits() != I.getType()->getScalarSizeInBits())
    return nullptr;
  // For integers %x > -1 is the same test as %x >= 0, so both become IsNotNegative.
  Mode Test;
  if (match(Number, m_Zero()) && ICmpInst::isEquality(Predicate))
    Test = IsNotZero;
  else if ((match(Number, m_Zero()) &&
            (Predicate == ICmpInst::ICMP_SGE || Predicate == ICmpInst::ICMP_SLT)) ||
           (match(Number, m_AllOnes()) && Predicate == ICmpInst::ICMP_SGT))
    Test = IsNotNegative;
  else
    return nullptr;
  // Eq and slt are the opposites of the two tests, so the values change places: select (icmp slt
  // %x, 0), %a, %b becomes iselx(%x, %b, %a, 1).
  if (Predicate == ICmpInst::ICMP_EQ || Predicate == ICmpInst::ICMP_SLT)
    std::swap(IfTrue, IfFalse);
  for (Value **V : {&IfTrue, &IfFalse}) {
    if (getIntrinsicID(*V) == Intrinsic::zgpu_absneg)
      return nullptr; // the select reads a negated float for nothing
    *V = B.CreateBitCast(*V, X->getType());
  }
  Value *New =
      call(B, Intrinsic::zgpu_iselx, X->getType(), {X, IfTrue, IfFalse, B.getInt32(Test)});
  return B.CreateBitCast(New, I.getType());
}

static Value *divide(BinaryOperator &I, IRBuilder<> &B) {
  Value *Root;
  if (!match(I.getOperand(0), m_FPOne()))
    return nullptr;
  // Without the contract flag the root stays, and the division alone becomes an rcp of it.
  if (I.hasAllowContract() && match(I.getOperand(1), m_Intrinsic<Intrinsic::sqrt>(m_Value(Root))))
    return call(B, Intrinsic::zgpu_rsq, I.getType(), Root);
  return call(B, Intrinsic::zgpu_rcp, I.getType(), I.getOperand(1));
}

//===----------------------------------------------------------------------===//
// Intrinsics
//===----------------------------------------------------------------------===//

static Value *choose(IRBuilder<> &B, Value *Condition, Value *IfTrue, Value *IfFalse) {
  // The builder folds constant operands and constant conditions are resolved here, so a field with
  // known bits and offset needs no select.
  if (auto *Known = dyn_cast<ConstantInt>(Condition))
    return Known->isOne() ? IfTrue : IfFalse;
  return B.CreateSelect(Condition, IfTrue, IfFalse);
}

/// A field that ends behind the value's last bit has only the bits that are there.
static Value *extractBits(CallInst &I, IRBuilder<> &B, bool IsSigned) {
  Type *Ty = I.getType();
  assert(Ty->isIntegerTy() && "bitfield_extract only accepts int");
  Value *Bits = B.CreateZExtOrTrunc(I.getArgOperand(0), Ty);
  Value *Offset = B.CreateZExtOrTrunc(I.getArgOperand(1), Ty), *V = I.getArgOperand(2);
  Value *Zero = ConstantInt::get(Ty, 0);
  auto ShiftRight = [&](Value *X, Value *Amount) {
    return IsSigned ? B.CreateAShr(X, Amount) : B.CreateLShr(X, Amount);
  };
  // Left counts the bits outside the field, Above those of them over it. For 8 bits at offset 4
  // they are 24 and 20: 0x12345678 shifted left by 20 is 0x67800000, and shifted right by 24 that
  // is 0x67. The right shift also fills the upper bits with the sign or zeros.
  Value *Left = B.CreateSub(ConstantInt::get(Ty, Ty->getIntegerBitWidth()), Bits);
  Value *Above = B.CreateSub(Left, Offset);
  Value *Inner = ShiftRight(B.CreateShl(V, Above), Left);
  // A field that reaches the last bit needs one shift: for 8 bits at offset 28, Above is -4 and
  // the upper four bits remain.
  Value *Last = ShiftRight(V, Offset);
  // An empty field is tested first, because Left is then the full width and a shift by that much
  // is poison; a select ignores poison in the value it doesn't take. Above is compared as signed
  // since it can be negative.
  Value *IsEmpty = B.CreateICmpEQ(Bits, Zero), *IsInner = B.CreateICmpSGT(Above, Zero);
  return choose(B, IsEmpty, Zero, choose(B, IsInner, Inner, Last));
}

static Value *simplifyMad(CallInst &I, IRBuilder<> &B) {
  Value *X = I.getArgOperand(0), *Y = I.getArgOperand(1), *Addend = I.getArgOperand(2);
  if (match(X, m_FPOne()))
    return B.CreateFAdd(Y, Addend);
  if (match(Y, m_FPOne()))
    return B.CreateFAdd(X, Addend);
  // Adding -0.0 changes no product, but adding +0.0 turns a product of -0.0 into +0.0, so that
  // needs leave to ignore the sign of zero.
  if (match(Addend, m_NegZeroFP()) || (match(Addend, m_PosZeroFP()) && I.hasNoSignedZeros()))
    return B.CreateFMul(X, Y);
  return nullptr;
}

/// Ids in a dimension with one work-item.
static Value *getKnownLocalID(CallInst &I) {
  const Module &M = *I.getModule();
  const NamedMDNode *Size = M.getNamedMetadata("zgpu.workgroup.num.threads");
  auto *Dimension = dyn_cast<ConstantInt>(I.getArgOperand(0));
  if (!Size || !Size->getNumOperands() || !Dimension ||
      M.getNamedMetadata("zgpu.enable.wg.packing"))
    return nullptr;
  // The first operand has the counts of x, y and z, so the dimension is an index into it.
  const MDNode *Threads = Size->getOperand(0);
  assert(Threads->getNumOperands() == 3 && "expect x,y,z dims");
  if (!Dimension->equalsInt(1) && !Dimension->equalsInt(2))
    return nullptr;
  auto *Count = mdconst::dyn_extract_or_null<ConstantInt>(
      Threads->getOperand(Dimension->getZExtValue()));
  return Count && Count->isOne() ? Constant::getNullValue(I.getType()) : nullptr;
}

static Value *simplifyCall(CallInst &I, IRBuilder<> &B) {
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_ibfe:
    return extractBits(I, B, /*IsSigned=*/true);
  case Intrinsic::zgpu_ubfe:
    return extractBits(I, B, /*IsSigned=*/false);
  case Intrinsic::zgpu_mad:
    return simplifyMad(I, B);
  case Intrinsic::opencl_get_local_id:
    return getKnownLocalID(I);
  default:
    return nullptr;
  }
}

bool ZGPUISelPrepare::visitScalar(Instruction &I) {
  if (!isWordOrHalf(I.getType()))
    return false;
  IRBuilder<> B(&I);
  // New float operations take over the flags of the old one, such as the FAdd that simplifyMad
  // makes.
  if (isa<FPMathOperator>(I))
    B.setFastMathFlags(I.getFastMathFlags());
  Instruction *Previous = I.getPrevNode();
  Value *New = nullptr;
  switch (I.getOpcode()) {
  case Instruction::Call:
    New = simplifyCall(cast<CallInst>(I), B);
    break;
  case Instruction::Mul:
    New = multiply(cast<BinaryOperator>(I), B);
    break;
  case Instruction::Shl:
  case Instruction::LShr:
    New = shift(cast<BinaryOperator>(I), B);
    break;
  case Instruction::ZExt:
  case Instruction::SExt:
    New = extendCompare(cast<CastInst>(I), B);
    break;
  case Instruction::Select:
    New = selectByZero(cast<SelectInst>(I), B);
    break;
  case Instruction::FDiv:
    New = divide(cast<BinaryOperator>(I), B);
    break;
  default:
    break;
  }
  if (!New)
    return false;
  for (Instruction *Made = Previous ? Previous->getNextNode() : &I.getParent()->front();
       Made != &I; Made = Made->getNextNode())
    WL.push(Made);
  replaceUses(I, New);
  eraseDeadCombineAware(I);
  return true;
}

} // namespace zgpu
