//===- AddressTerms.cpp - An address as a sum -------------------------------===//

#include "Optimizer/Support/AddressTerms.h"
#include "Foundation/Intrinsics.h"
#include "Optimizer/Generic/KnownBits.h"
#include "llvm/IR/Operator.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

bool AddressTerms::moveBy(uint32_t Divisor) const {
  return all_of(Terms, [&](const auto &Term) { return Term.second % Divisor == 0; });
}

namespace {

class Decomposer {
public:
  explicit Decomposer(const DataLayout &DL) : DL(DL) {}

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
  void add(Value *V, uint32_t Scale) {
    if (auto *Number = dyn_cast<ConstantInt>(V))
      Result.Offset += Scale * uint32_t(Number->getSExtValue());
    else
      Pending.push_back({V, Scale});
  }

  void addTerm(Value *V, uint32_t Scale) {
    for (auto &Term : Result.Terms)
      if (Term.first == V) {
        Term.second += Scale;
        return;
      }
    Result.Terms.push_back({V, Scale});
  }

  /// Replaces Scale * V by its parts. Returns false when V has none. Wider and narrower numbers
  /// wrap elsewhere, so they stay whole.
  bool split(Value *V, uint32_t Scale) {
    if (V->getType()->isPointerTy())
      return splitPointer(V, Scale);
    if (isa<PtrToIntOperator>(V))
      return splitPointer(cast<PtrToIntOperator>(V)->getPointerOperand(), Scale);
    if (!V->getType()->isIntegerTy(32))
      return false;
    Value *A, *B;
    const APInt *C;
    if (match(V, m_Add(m_Value(A), m_Value(B)))) {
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
      add(A, Scale * uint32_t(C->getZExtValue()));
      return true;
    }
    if (match(V, m_Shl(m_Value(A), m_APInt(C))) && C->ult(32)) {
      add(A, Scale << C->getZExtValue());
      return true;
    }
    // (group * 8 + local) * 4 comes as `group << 5 | local << 2`.
    if (match(V, m_Or(m_Value(A), m_Value(B))) &&
        KnownBits::haveNoCommonBitsSet(gpuKnownBits(A, DL), gpuKnownBits(B, DL))) {
      add(A, Scale);
      add(B, Scale);
      return true;
    }
    return false;
  }

  bool splitPointer(Value *Pointer, uint32_t Scale) {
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
    Result.Offset += Scale * uint32_t(Offset.getSExtValue());
    for (auto &[Index, Bytes] : Indices)
      add(Index, Scale * uint32_t(Bytes.getSExtValue()));
    return true;
  }

  const DataLayout &DL;
  AddressTerms Result;
  SmallVector<std::pair<Value *, uint32_t>, 16> Pending;
};

} // namespace

AddressTerms decomposeAddressTerms(Value *Address, const DataLayout &DL) {
  return Decomposer(DL).run(Address);
}

/// V * Scale. The GPU multiplies numbers of 24 bits in one step and larger ones in several.
static Value *emitScaled(IRBuilderBase &Builder, Value *V, uint32_t Scale) {
  if (isPowerOf2_32(Scale))
    return Scale == 1 ? V : Builder.CreateShl(V, Log2_32(Scale));
  constexpr unsigned Narrow = 24;
  Module *M = Builder.GetInsertBlock()->getModule();
  Value *Factor = Builder.getInt32(Scale);
  if (!isUInt<Narrow>(Scale) || gpuKnownBits(V, M->getDataLayout()).countMaxActiveBits() > Narrow)
    return Builder.CreateMul(V, Factor);
  Function *Mul = Intrinsic::getDeclaration(M, Intrinsic::zgpu_umul24, {Builder.getInt32Ty()});
  return Builder.CreateCall(Mul, {V, Factor});
}

Value *emitAddressOffset(IRBuilderBase &Builder, const AddressTerms &Address) {
  Value *Sum = nullptr;
  auto Add = [&](Value *Part) { Sum = Sum ? Builder.CreateAdd(Sum, Part) : Part; };
  for (auto [V, Scale] : Address.Terms) {
    Value *Number = V->getType()->isPointerTy()
                        ? Builder.CreatePtrToInt(V, Builder.getInt32Ty())
                        : Builder.CreateSExtOrTrunc(V, Builder.getInt32Ty());
    if (int32_t(Scale) < 0 && isPowerOf2_32(-Scale) && Sum)
      Sum = Builder.CreateSub(Sum, emitScaled(Builder, Number, -Scale));
    else
      Add(emitScaled(Builder, Number, Scale));
  }
  if (Address.Offset || !Sum)
    Add(Builder.getInt32(Address.Offset));
  return Sum;
}

Value *emitAddressInUnits(IRBuilderBase &Builder, AddressTerms Address, unsigned Log2Unit) {
  if (!Address.moveBy(1u << Log2Unit))
    return Builder.CreateLShr(emitAddressOffset(Builder, Address), Log2Unit);
  // Parts may be negative, though the sum never is.
  auto Divide = [&](uint32_t Number) { return uint32_t(int32_t(Number) >> Log2Unit); };
  for (auto &Term : Address.Terms)
    Term.second = Divide(Term.second);
  // A constant address uses all 32 bits.
  Address.Offset = Address.isConstant() ? Address.Offset >> Log2Unit : Divide(Address.Offset);
  return emitAddressOffset(Builder, Address);
}

} // namespace zgpu
