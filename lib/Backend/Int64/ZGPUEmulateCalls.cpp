//===- ZGPUEmulateCalls.cpp - Calls of intrinsics with 64-bit integers ----===//
//
// What computes is written in operations on words. What only moves a value exists for a
// vector of two words, or is called for each word:
//
//   sub.group.broadcast.int i64 %x   =>   sub.group.broadcast.int <2 x i32> %x_v
//
// LLVM's own intrinsics on i64 are ordinary operations by now, but for those that look at
// single bits. Dot products and interpolations of whole vectors have no instruction and are
// taken apart here, too.
//
//===----------------------------------------------------------------------===//

#include "Backend/Int64/ZGPUEmulate.h"
#include "Foundation/Intrinsics.h"
#include "Optimizer/Support/CallBuilder.h"

using namespace llvm;

namespace zgpu {

void ZGPUEmulate::emulateIntrinsic(CallInst &I) {
  const unsigned ID = getIntrinsicID(&I);
  switch (ID) {
  case Intrinsic::zgpu_dp2:
  case Intrinsic::zgpu_dp3:
  case Intrinsic::zgpu_dp4:
    return emulateDotProduct(I);
  case Intrinsic::zgpu_interpolate:
    return emulateInterpolate(I);
  default:
    break;
  }
  const bool IsWide = isWideInteger(I.getType()) ||
                      any_of(I.args(), [](const Use &U) { return isWideInteger(U->getType()); });
  if (!ID || !IsWide)
    return emulateAsI64Instruction(I);

  switch (ID) {
  case Intrinsic::ctlz:
  case Intrinsic::clz:
    return emulateCountZeros(I, ID, /*FromTop=*/true, /*HasNone=*/false);
  case Intrinsic::cttz:
  case Intrinsic::ctz:
    return emulateCountZeros(I, ID, /*FromTop=*/false, /*HasNone=*/false);
  case Intrinsic::zgpu_clz:
    return emulateCountZeros(I, ID, /*FromTop=*/true, /*HasNone=*/true);
  case Intrinsic::zgpu_ctz:
    return emulateCountZeros(I, ID, /*FromTop=*/false, /*HasNone=*/true);
  case Intrinsic::ctpop:
    return emulateCtpop(I);
  case Intrinsic::bswap:
  case Intrinsic::bitreverse:
    return emulateReversal(I);
  case Intrinsic::iabs:
    return emulateIAbsNeg(I, 0);
  case Intrinsic::zgpu_iabsneg:
    return emulateIAbsNeg(I, cast<ConstantInt>(I.getArgOperand(1))->getZExtValue());
  case Intrinsic::zgpu_imax:
    return emulateMinMax(I, CmpInst::ICMP_SGT);
  case Intrinsic::zgpu_imin:
    return emulateMinMax(I, CmpInst::ICMP_SLT);
  case Intrinsic::zgpu_umax:
    return emulateMinMax(I, CmpInst::ICMP_UGT);
  case Intrinsic::zgpu_umin:
    return emulateMinMax(I, CmpInst::ICMP_ULT);
  case Intrinsic::zgpu_ishuffle:
    return emulateIShuffle(I);
  case Intrinsic::zgpu_iload_component:
    return emulateLoadComponent(I);
  case Intrinsic::zgpu_Ldx:
    return emulateAsVector(I, Intrinsic::zgpu_vec_Ldx);
  case Intrinsic::zgpu_Stx:
    return emulateAsVector(I, Intrinsic::zgpu_vec_Stx);
  case Intrinsic::zgpu_ldthr:
    return emulateAsVector(I, Intrinsic::zgpu_vec_ldthr);
  case Intrinsic::zgpu_stthr:
    return emulateAsVector(I, Intrinsic::zgpu_vec_stthr);
  case Intrinsic::zgpu_sub_group_broadcast_first_int:
  case Intrinsic::zgpu_sub_group_broadcast_int:
  case Intrinsic::zgpu_subgroup_clustered_int:
  case Intrinsic::zgpu_subgroup_exclusive_int:
  case Intrinsic::zgpu_subgroup_inclusive_int:
  case Intrinsic::zgpu_subgroup_reduce_int:
    return emulateAsVector(I, ID);
  case Intrinsic::zgpu_global_iget_reg:
    I.setArgOperand(2, ConstantInt::get(I.getArgOperand(2)->getType(), 2)); // registers
    return emulateAsVector(I, Intrinsic::zgpu_global_vec_get_reg);
  case Intrinsic::zgpu_iread_temp_regs:
    I.setArgOperand(2, ConstantInt::get(I.getArgOperand(2)->getType(), 2));
    return emulateAsVector(I, ID);
  default:
    if (Intrinsic::isCreateMapIntrinsic(ID) || Intrinsic::isCombineIntrinsic(ID))
      return emulateCombineOrCreateMap(I);
    return emulateAsI64Instruction(I);
  }
}

//===----------------------------------------------------------------------===//
// Arithmetic
//===----------------------------------------------------------------------===//

void ZGPUEmulate::emulateIAbsNeg(CallInst &I, unsigned Mode) {
  enum : unsigned { Absolute, Negative, NegativeAbsolute };
  assert(Mode <= NegativeAbsolute && "Unknown mode in absneg intrinsic");
  IRBuilder<> B(&I);
  const Words X = getWords(I.getArgOperand(0));
  if (Mode == Negative)
    return replaceWith(I, negateWords(B, X));
  // All ones for numbers whose sign changes.
  Value *Mask = B.CreateAShr(X.High, 31);
  if (Mode == NegativeAbsolute)
    Mask = B.CreateNot(Mask);
  const Words Masks{Mask, Mask};
  replaceWith(I, subtractWords(B, combineBits(B, Instruction::Xor, X, Masks), Masks));
}

void ZGPUEmulate::emulateMinMax(CallInst &I, CmpInst::Predicate Pred) {
  IRBuilder<> B(&I);
  const Words X = getWords(I.getArgOperand(0)), Y = getWords(I.getArgOperand(1));
  replaceWith(I, selectWords(B, compareWords(B, Pred, X, Y), X, Y));
}

//===----------------------------------------------------------------------===//
// Bits
//===----------------------------------------------------------------------===//

static Value *callForWord(IRBuilderBase &B, const CallInst &I, unsigned ID, Value *Word) {
  SmallVector<Value *, 2> Operands{Word};
  if (ID == Intrinsic::ctlz || ID == Intrinsic::cttz)
    Operands.push_back(B.getFalse());
  return createCall(B, ID, {B.getInt32Ty()}, Operands);
}

/// Counting begins in one word, and goes on in the other one when that is 0. HasNone: the count of
/// 0 is -1, for a word as for the whole number.
void ZGPUEmulate::emulateCountZeros(CallInst &I, unsigned WordID, bool FromTop, bool HasNone) {
  IRBuilder<> B(&I);
  const Words X = getWords(I.getArgOperand(0));
  Value *First = FromTop ? X.High : X.Low, *Second = FromTop ? X.Low : X.High;
  Value *Rest = callForWord(B, I, WordID, Second);
  Value *Further = B.CreateAdd(Rest, B.getInt32(32));
  if (HasNone)
    Further = createCall(B, Intrinsic::zgpu_umax, {B.getInt32Ty()}, {Rest, Further});
  Value *IsZero = B.CreateICmpEQ(First, B.getInt32(0));
  Value *Count = B.CreateSelect(IsZero, Further, callForWord(B, I, WordID, First));
  replaceWith(I, Words{Count, HasNone ? B.CreateAShr(Count, 31) : B.getInt32(0)});
}

void ZGPUEmulate::emulateCtpop(CallInst &I) {
  IRBuilder<> B(&I);
  const Words X = getWords(I.getArgOperand(0));
  Value *Count = B.CreateAdd(callForWord(B, I, Intrinsic::ctpop, X.Low),
                             callForWord(B, I, Intrinsic::ctpop, X.High));
  replaceWith(I, Words{Count, B.getInt32(0)});
}

/// The words change places, too.
void ZGPUEmulate::emulateReversal(CallInst &I) {
  IRBuilder<> B(&I);
  const unsigned ID = getIntrinsicID(&I);
  const Words X = getWords(I.getArgOperand(0));
  replaceWith(I, Words{callForWord(B, I, ID, X.High), callForWord(B, I, ID, X.Low)});
}

//===----------------------------------------------------------------------===//
// Moves
//===----------------------------------------------------------------------===//

/// Calls VectorID with a vector in the place of each 64-bit integer.
void ZGPUEmulate::emulateAsVector(CallInst &I, unsigned VectorID) {
  IRBuilder<> B(&I);
  SmallVector<Value *, 4> Operands;
  for (Value *V : I.args())
    Operands.push_back(isWideInteger(V->getType()) ? ValueMap.getVector(V) : getWhole(V));
  SmallVector<Type *, 4> Types = getOverloadTypes(I);
  for (Type *&T : Types) {
    T = getEmulatedType(T);
    if (auto *Pointer = dyn_cast<PointerType>(T))
      T = getEmulatedType(Pointer->getNonOpaquePointerElementType())
              ->getPointerTo(Pointer->getAddressSpace());
  }
  Function *Callee = Intrinsic::getDeclaration(I.getModule(), VectorID, Types);
  for (unsigned O = 0; O != Operands.size(); ++O)
    if (Operands[O]->getType()->isPointerTy())
      Operands[O] = B.CreateBitCast(Operands[O], Callee->getFunctionType()->getParamType(O));
  CallInst *New = B.CreateCall(Callee, Operands);
  New->setTailCall();
  New->setDoesNotThrow();
  New->copyMetadata(I);
  if (isWideInteger(I.getType()))
    return replaceWithVector(I, New);
  replaceWith(I, New);
}

/// Operands: value, value of fibers that don't take part, mode, lane, mask. Not all are wide.
void ZGPUEmulate::emulateIShuffle(CallInst &I) {
  IRBuilder<> B(&I);
  Value *Shuffled[2];
  for (unsigned C = 0; C != 2; ++C) {
    SmallVector<Value *, 5> Operands;
    for (Value *V : I.args())
      Operands.push_back(ValueMap.getComponent(V, C));
    SmallVector<Type *, 3> Types = getOverloadTypes(I);
    for (Type *&T : Types)
      T = isWideInteger(T) ? B.getInt32Ty() : T;
    Shuffled[C] = createCall(B, Intrinsic::zgpu_ishuffle, Types, Operands);
  }
  replaceWith(I, Words{Shuffled[0], Shuffled[1]});
}

void ZGPUEmulate::emulateLoadComponent(CallInst &I) {
  IRBuilder<> B(&I);
  Value *Pointer = I.getArgOperand(0);
  auto *Ty = cast<PointerType>(Pointer->getType());
  Type *Words = getEmulatedType(Ty->getNonOpaquePointerElementType());
  Pointer = B.CreateBitCast(Pointer, Words->getPointerTo(Ty->getAddressSpace()));
  const uint64_t First = 2 * cast<ConstantInt>(I.getArgOperand(1))->getZExtValue();
  SmallVector<Value *, 2> Components;
  for (unsigned C = 0; C != 2; ++C) {
    CallInst *Word =
        createCall(B, Intrinsic::zgpu_iload_component, {B.getInt32Ty(), Pointer->getType()},
                   {Pointer, B.getInt32(First + C), I.getArgOperand(2), I.getArgOperand(3)});
    Word->copyMetadata(I);
    Components.push_back(Word);
  }
  combineComponents(B, Components, /*GroupSize=*/2);
  replaceWith(I, Components);
}

void ZGPUEmulate::emulateCombineOrCreateMap(CallInst &I) {
  SmallVector<Value *, 8> Components;
  for (Value *V : I.args()) {
    const Words W = getWords(V);
    Components.append({W.Low, W.High});
  }
  if (!I.getType()->isVoidTy())
    return replaceWith(I, Components);
  IRBuilder<> B(&I);
  combineComponents(B, Components, /*GroupSize=*/4);
  Translated.insert({&I, nullptr});
}

//===----------------------------------------------------------------------===//
// Vectors of floats
//===----------------------------------------------------------------------===//

void ZGPUEmulate::emulateInterpolate(CallInst &I) {
  emulateAsI64Instruction(I);
  auto *Ty = dyn_cast<FixedVectorType>(I.getType());
  if (!Ty)
    return;
  IRBuilder<> B(&I);
  const uint64_t First = cast<ConstantInt>(I.getArgOperand(2))->getZExtValue();
  SmallVector<Value *, 4> Components;
  for (unsigned E = 0; E != Ty->getNumElements(); ++E)
    Components.push_back(
        createCall(B, Intrinsic::zgpu_interpolate, {Ty->getElementType()},
                   {I.getArgOperand(0), B.CreateExtractElement(I.getArgOperand(1), E),
                    B.getInt32(First + E), I.getArgOperand(3), I.getArgOperand(4)}));
  combineComponents(B, Components, Components.size());
  replaceWith(I, Components);
}

void ZGPUEmulate::emulateDotProduct(CallInst &I) {
  emulateAsI64Instruction(I);
  const unsigned ID = getIntrinsicID(&I);
  const unsigned Count = ID == Intrinsic::zgpu_dp4 ? 4 : ID == Intrinsic::zgpu_dp3 ? 3 : 2;
  IRBuilder<> B(&I);
  B.setFastMathFlags(I.getFastMathFlags());
  auto GetFactor = [&](unsigned O, unsigned E) {
    return B.CreateExtractElement(I.getArgOperand(O), E);
  };
  Value *Sum = B.CreateFMul(GetFactor(0, 0), GetFactor(1, 0));
  for (unsigned E = 1; E != Count; ++E)
    Sum = createCall(B, Intrinsic::zgpu_mad, {Sum->getType()},
                     {GetFactor(0, E), GetFactor(1, E), Sum});
  replaceWith(I, Sum);
}

} // namespace zgpu
