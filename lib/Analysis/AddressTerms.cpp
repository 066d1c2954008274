//===- AddressTerms.cpp - An address as a sum -------------------------------===//

#include "Analysis/AddressTerms.h"
#include "Analysis/KnownBits.h"
#include "Foundation/Intrinsics.h"
#include "llvm/IR/Operator.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

bool AddressTerms::moveBy(uint64_t Divisor) const {
  return all_of(Terms, [&](const auto &Term) { return Term.second % Divisor == 0; });
}

namespace {

class Decomposer {
public:
  Decomposer(const DataLayout &DL, Optional<unsigned> Log2Counted)
      : DL(DL), Log2Counted(Log2Counted) {}

  AddressTerms run(Value *Address) {
    add(Address, 1);
    // What is found on the way comes behind. Long sums stay whole from some point on.
    constexpr size_t MostTerms = 16;
    for (size_t I = 0; I != Pending.size(); ++I) {
      auto [V, Scale] = Pending[I];
      if (Scale && (Pending.size() >= MostTerms || !split(V, Scale)))
        addTerm(V, Scale);
    }
    erase_if(Result.Terms, [](const auto &Term) { return Term.second == 0; });
    return std::move(Result);
  }

private:
  void add(Value *V, uint64_t Scale) {
    if (auto *Number = dyn_cast<ConstantInt>(V))
      Result.Offset += Scale * Number->getSExtValue();
    else
      Pending.push_back({V, Scale});
  }

  void addTerm(Value *V, uint64_t Scale) {
    for (auto &Term : Result.Terms)
      if (Term.first == V) {
        Term.second += Scale;
        return;
      }
    Result.Terms.push_back({V, Scale});
  }

  bool isKnownSum(const Value *V, uint64_t Scale, const Value *A, const Value *B) const {
    return Log2Counted && countTrailingZeros(Scale) >= *Log2Counted && V->hasNUsesOrMore(2) &&
           !isa<Constant>(A) && !isa<Constant>(B);
  }

  /// Replaces Scale * V by its parts. Returns false when V has none. Wider and narrower numbers
  /// wrap elsewhere, so they stay whole.
  bool split(Value *V, uint64_t Scale) {
    if (V->getType()->isPointerTy())
      return splitPointer(V, Scale);
    if (isa<PtrToIntOperator>(V))
      return splitPointer(cast<PtrToIntOperator>(V)->getPointerOperand(), Scale);
    if (!V->getType()->isIntegerTy(32))
      return false;
    Value *A, *B;
    const APInt *C;
    if (getIntrinsicID(V) == Intrinsic::zgpu_imin &&
        match(cast<CallInst>(V)->getArgOperand(1), m_SpecificInt(INT32_MAX))) {
      // Front ends keep an index whole with it.
      Result.Log2Unit = std::min<unsigned>(Result.Log2Unit, countTrailingZeros(Scale));
      add(cast<CallInst>(V)->getArgOperand(0), Scale);
      return true;
    }
    if (match(V, m_Add(m_Value(A), m_Value(B)))) {
      if (isKnownSum(V, Scale, A, B))
        return false;
      add(A, Scale);
      add(B, Scale);
      return true;
    }
    if (match(V, m_Sub(m_Value(A), m_Value(B)))) {
      add(A, Scale);
      add(B, -Scale);
      return true;
    }
    if (match(V, m_Mul(m_Value(A), m_APInt(C)))) {
      add(A, Scale * C->getSExtValue());
      return true;
    }
    if (match(V, m_Shl(m_Value(A), m_APInt(C))) && C->ult(32)) {
      add(A, Scale << C->getZExtValue());
      return true;
    }
    // (group * 8 + local) * 4 comes as `group << 5 | local << 2`.
    if (match(V, m_Or(m_Value(A), m_Value(B))) && !isKnownSum(V, Scale, A, B) &&
        KnownBits::haveNoCommonBitsSet(gpuKnownBits(A, DL), gpuKnownBits(B, DL))) {
      add(A, Scale);
      add(B, Scale);
      return true;
    }
    return false;
  }

  bool splitPointer(Value *Pointer, uint64_t Scale) {
    Pointer = Pointer->stripPointerCasts();
    if (isa<ConstantPointerNull>(Pointer))
      return true;
    if (Operator::getOpcode(Pointer) == Instruction::IntToPtr) {
      Value *Address = cast<Operator>(Pointer)->getOperand(0);
      if (!Address->getType()->isIntegerTy(32) && !isa<ConstantInt>(Address))
        return false;
      add(Address, Scale);
      return true;
    }
    auto *Element = dyn_cast<GEPOperator>(Pointer);
    unsigned Width = DL.getIndexTypeSizeInBits(Pointer->getType());
    MapVector<Value *, APInt> Indices;
    APInt Offset(Width, 0);
    if (!Element || !Element->collectOffset(DL, Width, Indices, Offset) ||
        !splitPointer(Element->getPointerOperand(), Scale))
      return false;
    Result.Offset += Scale * Offset.getSExtValue();
    for (auto &[Index, Bytes] : Indices)
      add(Index, Scale * Bytes.getSExtValue());
    return true;
  }

  const DataLayout &DL;
  const Optional<unsigned> Log2Counted;
  AddressTerms Result;
  SmallVector<std::pair<Value *, uint64_t>, 16> Pending;
};

} // namespace

AddressTerms decomposeAddressTerms(Value *Address, const DataLayout &DL,
                                   Optional<unsigned> Log2Counted) {
  return Decomposer(DL, Log2Counted).run(Address);
}

} // namespace zgpu
