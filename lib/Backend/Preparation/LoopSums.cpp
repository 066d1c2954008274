/*
 * Writes the integers and addresses that a loop computes as sums of products plus an offset, and
 * finds which of them grow evenly. The constructor walks the loop's own blocks and builds each sum
 * from those already kept for its operands; an operand without one leaves its user without one.
 * Then findSteps compares header PHIs with their latch values, and the queries look into both
 * maps.
 */
#include "Backend/Preparation/LoopSums.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/GetElementPtrTypeIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

// Times goes around to 0 when products cancel: 4 * i and then -4 * i leave nothing.
void Sum::add(const Product &P) {
  auto Same = find_if(Products, [&](const Product &Other) { return Other.hasSameValues(P); });
  if (Same == Products.end()) {
    Products.push_back(P);
    return;
  }
  Same->Times += P.Times;
  if (!Same->Times)
    Products.erase(Same);
}

void Sum::add(const Sum &S, uint64_t Times) {
  for (const Product &P : S.Products)
    add({P.Number, P.Factor, P.Times * Times});
  Offset += S.Offset * Times;
}

// Offsets don't count: 4 * i + 8 and 4 * i + 20 match. Since add merges products of the same
// values, equal counts and a partner for each suffice.
bool Sum::differsByConstant(const Sum &S) const {
  return Products.size() == S.Products.size() && all_of(Products, [&](const Product &P) {
           return any_of(S.Products, [&](const Product &Other) {
             return P.hasSameValues(Other) && P.Times == Other.Times;
           });
         });
}

bool isSummable(const Value &V) {
  Type *Ty = V.getType();
  return Ty->isPointerTy() ||
         (Ty->isIntegerTy() && !Ty->isIntegerTy(1) && Ty->getIntegerBitWidth() <= 64);
}

LoopSums::LoopSums(const Loop &L, const LoopInfo &LI)
    : L(L), DL(L.getHeader()->getModule()->getDataLayout()) {
  constexpr unsigned MostProducts = 4;
  for (BasicBlock *BB : L.blocks()) {
    if (LI.getLoopFor(BB) != &L)
      continue;
    for (Instruction &I : *BB) {
      Sum S;
      // Drops what a failed findSum has half filled, so the helpers needn't undo anything.
      if (isSummable(I) && findSum(S, I) && S.Products.size() <= MostProducts)
        Sums.insert({&I, std::move(S)});
    }
  }
  findSteps();
}

bool LoopSums::isCarried(const Value *V) const {
  auto *Phi = dyn_cast<PHINode>(V);
  return Phi && Phi->getParent() == L.getHeader();
}

bool LoopSums::findSum(Sum &S, Instruction &I) const {
  switch (I.getOpcode()) {
  case Instruction::Or:
    // The combiner makes it of a sum whose numbers have no common bits.
    if (none_of(I.operands(), [&](Value *V) { return isCarried(V) || findKnown(V); }) ||
        !haveNoCommonBitsSet(I.getOperand(0), I.getOperand(1), DL))
      return false;
    LLVM_FALLTHROUGH;
  case Instruction::Add:
    return add(S, I.getOperand(0)) && add(S, I.getOperand(1));
  case Instruction::Sub:
    return add(S, I.getOperand(0)) && add(S, I.getOperand(1), -1);
  case Instruction::Mul:
    // The second try finds S unchanged, as a failed addProduct hasn't touched it.
    return addProduct(S, I.getOperand(0), I.getOperand(1)) ||
           addProduct(S, I.getOperand(1), I.getOperand(0));
  case Instruction::Shl: {
    auto *Bits = dyn_cast<ConstantInt>(I.getOperand(1));
    // A shift by 3 is a product with 8.
    return Bits && Bits->getValue().ult(I.getType()->getIntegerBitWidth()) &&
           add(S, I.getOperand(0), uint64_t(1) << Bits->getZExtValue());
  }
  case Instruction::BitCast:
  case Instruction::Trunc:
    // The low bits of a sum depend only on the low bits of its parts.
    return isSummable(*I.getOperand(0)) && add(S, I.getOperand(0));
  case Instruction::GetElementPtr:
    return addAddress(S, cast<GetElementPtrInst>(I));
  default:
    return false;
  }
}

bool LoopSums::add(Sum &S, Value *V, uint64_t Times) const {
  if (auto *Number = dyn_cast<ConstantInt>(V)) {
    S.Offset += Number->getSExtValue() * Times;
    return true;
  }
  auto *I = dyn_cast<Instruction>(V);
  // These stand for themselves. A cast of invariant operands does too, so an extended number can
  // still be part of an address.
  if (!I || !L.contains(I) || isCarried(I) || (isa<CastInst>(I) && L.hasLoopInvariantOperands(I))) {
    S.add({V, nullptr, Times});
    return true;
  }
  const Sum *Known = findKnown(I);
  if (!Known)
    return false;
  S.add(*Known, Times);
  return true;
}

bool LoopSums::addProduct(Sum &S, Value *Number, Value *Factor) const {
  if (auto *Times = dyn_cast<ConstantInt>(Factor))
    return add(S, Number, Times->getSExtValue());
  // Multiplies out: (4 * i + 12) * k becomes 4 * i * k + 12 * k. A product has room for one factor
  // only.
  Sum Part;
  if (!L.isLoopInvariant(Factor) || !add(Part, Number) ||
      any_of(Part.Products, [](const Product &P) { return P.Factor; }))
    return false;
  for (const Product &P : Part.Products)
    S.add({P.Number, Factor, P.Times});
  if (Part.Offset)
    S.add({Factor, nullptr, Part.Offset});
  return true;
}

bool LoopSums::addAddress(Sum &S, const GetElementPtrInst &I) const {
  const unsigned Width = DL.getIndexTypeSizeInBits(I.getType());
  if (!add(S, const_cast<Value *>(I.getPointerOperand())))
    return false;
  for (auto Type = gep_type_begin(I), End = gep_type_end(I); Type != End; ++Type) {
    // A narrower index is extended first, and a sum that goes around in 32 bits isn't the same in
    // 64, so only constants may be narrower.
    Value *Index = Type.getOperand();
    if (StructType *Struct = Type.getStructTypeOrNull())
      S.Offset +=
          DL.getStructLayout(Struct)->getElementOffset(cast<ConstantInt>(Index)->getZExtValue());
    else if ((!isa<ConstantInt>(Index) && Index->getType()->getIntegerBitWidth() < Width) ||
             !add(S, Index, DL.getTypeAllocSize(Type.getIndexedType())))
      return false;
  }
  return true;
}

// Needs a single latch and complete sums. A latch value of i + 4 leaves the step 4; 2 * i + 1
// leaves i + 1, which differs between rounds and is no step.
void LoopSums::findSteps() {
  for (PHINode &Phi : L.getHeader()->phis()) {
    Sum Step;
    if (!isSummable(Phi) || !add(Step, Phi.getIncomingValueForBlock(L.getLoopLatch())))
      continue;
    Step.add({&Phi, nullptr, uint64_t(-1)}); // leaves the others, if each round adds to it
    if (none_of(Step.Products, [&](const Product &P) { return isCarried(P.Number); }))
      Steps.insert({&Phi, std::move(Step)});
  }
}

const Sum *LoopSums::findKnown(const Value *V) const {
  auto Known = Sums.find(const_cast<Value *>(V));
  return Known == Sums.end() ? nullptr : &Known->second;
}

const Sum *LoopSums::findStep(const Value *Counter) const {
  auto Known = Steps.find(Counter);
  return Known == Steps.end() ? nullptr : &Known->second;
}

const Sum *LoopSums::findStepped(const Value *V) const {
  const Sum *Known = findKnown(V);
  if (!Known)
    return nullptr;
  bool HasCounter = false;
  for (const Product &P : Known->Products) {
    if (!isCarried(P.Number))
      continue;
    if (!Steps.count(P.Number))
      return nullptr;
    HasCounter = true;
  }
  // Without a counter the sum is the same in all rounds.
  return HasCounter ? Known : nullptr;
}

} // namespace zgpu
