//===- Offsets.cpp - Addresses, coordinates and vectors of one element ----===//
//
//   getelementptr %shared, (%i * 4 + 1)   =>   %shared + smul24(%i, 16) + 4
//   load.uav(.., (%x + 8) >> 2)           =>   load.uav(.., (%x >> 2) + 2)
//   extractelement <1 x float> %v, %i     =>   extractelement <1 x float> %v, 0
//
// Constants at the end of an address or a coordinate have room in the instruction. Selection
// finds most of them itself, and merging of neighbours wants to see the getelementptr: so
// addresses are taken apart only when an option asks for it.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Arithmetic/ZGPUOptimize.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/GetElementPtrTypeIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

static cl::opt<bool> SplitOffsets("enable-address-offset-split", cl::init(false), cl::Hidden,
                                  cl::desc("Add constant and scaled offsets to addresses behind "
                                           "the getelementptr"));

//===----------------------------------------------------------------------===//
// Addresses
//===----------------------------------------------------------------------===//

namespace {

/// Base * Scale + Offset
struct LinearIndex {
  Value *Base;
  APInt Scale, Offset;
};

} // namespace

// Peels constants off from the outside in and applies them on the way back, without making an
// instruction. For (%i + 1) * 4 the sum yields {%i, 1, 1}, and the product turns that into {%i, 4,
// 4}. An operator that is no sum, shift or product stays whole as the Base.
static LinearIndex decompose(Value *V, const DataLayout &DL, unsigned Depth = 0) {
  constexpr unsigned MaxDepth = 6;
  const unsigned Bits = V->getType()->getIntegerBitWidth();
  Value *X;
  const APInt *K;
  auto *I = dyn_cast<BinaryOperator>(V);
  if (I && Depth != MaxDepth && match(I, m_c_BinOp(m_Value(X), m_APInt(K)))) {
    // An or counts as a sum only when its operands share no ones, as no carry can arise then. The
    // index picks the operand that is not X: 1 when X stands first.
    const bool IsSum = I->getOpcode() == Instruction::Add ||
                       (I->getOpcode() == Instruction::Or &&
                        haveNoCommonBitsSet(X, I->getOperand(I->getOperand(0) == X), DL));
    // The match above takes the constant on either side, but 4 << %x is no multiple of %x, so X
    // has to be on the left. An amount of Bits or more would leave no bit for Factor.
    const bool IsShift = match(I, m_Shl(m_Specific(X), m_APInt(K))) && K->ult(Bits);
    if (IsSum || IsShift || I->getOpcode() == Instruction::Mul) {
      LinearIndex Inner = decompose(X, DL, Depth + 1);
      if (IsSum)
        return {Inner.Base, Inner.Scale, Inner.Offset + *K};
      // The offset inside is scaled as well: (%x + 2) << 3 has Factor 8 and gives Scale 8 and
      // Offset 16.
      const APInt Factor = IsShift ? APInt::getOneBitSet(Bits, K->getZExtValue()) : *K;
      return {Inner.Base, Inner.Scale * Factor, Inner.Offset * Factor};
    }
  }
  return {V, APInt(Bits, 1), APInt(Bits, 0)};
}

/// The same instruction among the few that stand before New; otherwise New.
static Value *reuse(Value *V) {
  constexpr unsigned Reach = 10;
  auto *New = dyn_cast<Instruction>(V);
  if (!New || New->mayWriteToMemory() || New->mayThrow())
    return V;
  Instruction *Earlier = New->getPrevNode();
  for (unsigned N = 0; Earlier && N != Reach; ++N, Earlier = Earlier->getPrevNode())
    if (Earlier->isIdenticalTo(New))
      return Earlier;
  return New;
}

// Reduces each index to its Base, gathers the constants as bytes in Offset and the products in
// Addends, then adds these to the new getelementptr one by one. With elements of 4 bytes, a global
// index %i + 3 becomes the address of %i plus 12.
Value *ZGPUOptimize::optimizeGEP(Instruction &I, Builder &B) {
  auto &Address = cast<GetElementPtrInst>(I);
  const unsigned Space = Address.getAddressSpace();
  const bool IsLocal = Space == AddressSpace::Local;
  if (!SplitOffsets || IsKernel || I.getType()->isVectorTy() ||
      (!IsLocal && Space != AddressSpace::Global))
    return nullptr;
  const DataLayout &DL = I.getModule()->getDataLayout();
  SmallVector<Value *, 4> Indices, Addends;
  int64_t Offset = 0;
  for (auto T = gep_type_begin(Address); T != gep_type_end(Address); ++T) {
    Value *Index = T.getOperand();
    if (T.isStruct())
      return nullptr;
    const int64_t Stride = DL.getTypeAllocSize(T.getIndexedType());
    LinearIndex Terms = decompose(Index, DL);
    // A constant index came back as its own Base. Moved to Offset it leaves 0 behind: 5 with a
    // stride of 4 adds 20 bytes.
    if (auto *Known = dyn_cast<ConstantInt>(Index))
      Terms = {ConstantInt::get(Index->getType(), 0), Terms.Scale, Known->getValue()};
    const bool IsScaled = IsLocal && !Terms.Scale.isOne() && Terms.Scale.isStrictlyPositive();
    // A scale that cannot become a product stays in the index, and the offset with it: a global %i
    // * 4 + 1 goes back whole, as its Base alone would be another element.
    if (!Terms.Scale.isOne() && !IsScaled)
      Terms = {Index, APInt(Terms.Scale.getBitWidth(), 1), APInt(Terms.Scale.getBitWidth(), 0)};
    Offset += Terms.Offset.getSExtValue() * Stride;
    if (IsScaled) {
      Value *Base = B.CreateSExtOrTrunc(Terms.Base, B.getInt32Ty());
      Function *Mul =
          Intrinsic::getDeclaration(I.getModule(), Intrinsic::zgpu_smul24, B.getInt32Ty());
      Addends.push_back(
          reuse(B.CreateCall(Mul, {Base, B.getInt32(Terms.Scale.getSExtValue() * Stride)})));
      // Zero holds the place of what was moved out, so the remaining indices still walk through
      // the same types.
      Terms.Base = ConstantInt::get(Index->getType(), 0);
    }
    Indices.push_back(Terms.Base);
  }
  // A global address has 64 bits, of which the instruction adds a low word without its sign.
  if ((Offset == 0 && Addends.empty()) || (!IsLocal && !isUInt<31>(Offset)))
    return nullptr;
  if (Offset)
    Addends.push_back(B.getInt32(Offset));

  MDNode *Uniformity = I.getMetadata(ModuleName::Uniform);
  auto Mark = [&](Value *V) {
    if (auto *New = dyn_cast<Instruction>(V))
      New->setMetadata(ModuleName::Uniform, Uniformity);
    return reuse(V);
  };
  // Neighbours such as p[%i + 1] and p[%i + 2] now ask for the same getelementptr, and reuse gives
  // them one if they stand close. It is made without inbounds, since the address before the
  // additions may lie outside the object.
  Value *Sum =
      Mark(B.CreateGEP(Address.getSourceElementType(), Address.getPointerOperand(), Indices));
  Type *Ty = Sum->getType();
  Function *Add = Intrinsic::getDeclaration(
      I.getModule(), IsLocal ? Intrinsic::zgpu_local_addr_calc : Intrinsic::zgpu_calc_addr,
      {Ty, Ty, Ty});
  // The constant was pushed last, so it is added last and stands at the end of the address.
  for (Value *Addend : Addends)
    Sum = Mark(B.CreateCall(Add, {Sum, B.CreateIntToPtr(Addend, Ty)}));
  return Sum;
}

//===----------------------------------------------------------------------===//
// Coordinates
//===----------------------------------------------------------------------===//

/// Brings the constant to the end of a coordinate; null when there is none.
Value *ZGPUOptimize::simplifyCoordinateOperand(Instruction &Current, Builder &B) {
  assert(Current.getType()->isIntegerTy() && "current->getType()->isIntegerTy()");
  const DataLayout &DL = Current.getModule()->getDataLayout();
  Value *X;
  // Addend 8 and Shift 2 pass, as 8 ends in three zeros: (x + 8) >> 2 is (x >> 2) + 2. Addend 6
  // ends in one zero and fails: for x = 2 the sum gives 8 >> 2 = 2, the parts only 0 + 1.
  const APInt *Addend, *Shift;
  if (!Current.hasOneUse())
    return nullptr;
  // Right only when the shift drops no ones of the addend, and the sum keeps its sign.
  if (match(&Current, m_AShr(m_c_Add(m_Value(X), m_APInt(Addend)), m_APInt(Shift))) &&
      Shift->ult(Addend->getBitWidth()) && Addend->countTrailingZeros() >= Shift->getZExtValue() &&
      computeOverflowForSignedAdd(cast<AddOperator>(Current.getOperand(0)), DL) ==
          OverflowResult::NeverOverflows)
    return B.CreateAdd(B.CreateAShr(X, Shift->getZExtValue()),
                       ConstantInt::get(Current.getType(), Addend->ashr(*Shift)));
  if (match(&Current, m_c_Or(m_Value(X), m_APInt(Addend))) && MaskedValueIsZero(X, *Addend, DL))
    return B.CreateAdd(X, ConstantInt::get(Current.getType(), *Addend));
  return nullptr;
}

/// Where a texture or buffer instruction has its coordinate.
static Use *getCoordinate(CallInst &Call) {
  switch (getIntrinsicID(&Call)) {
  case Intrinsic::zgpu_isam_t:
  case Intrinsic::zgpu_isample:
    return &Call.getArgOperandUse(5);
  case Intrinsic::zgpu_ldib_t:
  case Intrinsic::zgpu_load_uav:
  case Intrinsic::zgpu_stib_t:
  case Intrinsic::zgpu_store_uav:
    return &Call.getArgOperandUse(3);
  default:
    return nullptr;
  }
}

Value *ZGPUOptimize::optimizeIntrinsicCall(Instruction &I, Builder &B) {
  Use *Coordinate = getCoordinate(cast<CallInst>(I));
  auto *Current = Coordinate ? dyn_cast<Instruction>(*Coordinate) : nullptr;
  Value *New = Current && Current->getType()->isIntegerTy() ? simplifyCoordinateOperand(*Current, B)
                                                            : nullptr;
  if (!New)
    return nullptr;
  Coordinate->set(New);
  // Its only use has just been replaced; simplifyCoordinateOperand refuses values with more.
  Dead.push_back(Current);
  // Returning the call itself makes visit queue it again. That ends, because the coordinate is now
  // a sum or a constant, which neither pattern takes.
  return &I;
}

//===----------------------------------------------------------------------===//
// Vectors of one element
//===----------------------------------------------------------------------===//

static bool hasOneElement(const Value *V) {
  auto *Ty = dyn_cast<FixedVectorType>(V->getType());
  return Ty && Ty->getNumElements() == 1;
}

Value *ZGPUOptimize::optimizeExtractElement(Instruction &I, Builder &B) {
  Value *Vector = I.getOperand(0);
  // The only position in range is 0, so 0 can stand for other indices. Skipping what has 0 already
  // keeps the rule from matching its own result without end.
  if (!hasOneElement(Vector) || match(I.getOperand(1), m_Zero()))
    return nullptr;
  return B.CreateExtractElement(Vector, uint64_t(0));
}

Value *ZGPUOptimize::optimizeInsertElement(Instruction &I, Builder &B) {
  // The new element fills the whole vector, so the old one can give way to undef. That form is the
  // rule's own result and is refused here.
  if (!hasOneElement(&I) || (isa<UndefValue>(I.getOperand(0)) && match(I.getOperand(2), m_Zero())))
    return nullptr;
  return B.CreateInsertElement(UndefValue::get(I.getType()), I.getOperand(1), uint64_t(0));
}

} // namespace zgpu
