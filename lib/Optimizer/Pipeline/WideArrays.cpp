//===- WideArrays.cpp - Arrays as wide as what is computed with them ------===//
//
// WideArithmetic computes medium precision in 32 bits. An array of 16 bits would need a conversion
// for each access, so it holds 32, too:
//
//     %a = alloca [8 x half]                            %a = alloca [8 x float]
//     %p = getelementptr %a, 0, %i                      %p = getelementptr %a, 0, %i
//     store half %h, %p                            =>   store float (fpext %h), %p
//
// Large arrays stay: they would need twice the registers, or leave them.
//
//===----------------------------------------------------------------------===//

#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/Passes.h"
#include "Optimizer/Support/FastMath.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

static Type *getWideScalar(Type *Scalar) {
  LLVMContext &C = Scalar->getContext();
  return Scalar->isHalfTy()        ? Type::getFloatTy(C)
         : Scalar->isIntegerTy(16) ? Type::getInt32Ty(C)
                                   : nullptr;
}

/// The same type with 32 bits for its 16; null when it has other parts, or is no array.
static Type *getWideArray(Type *T) {
  auto *Array = dyn_cast<ArrayType>(T);
  if (!Array)
    return nullptr;
  Type *Element = Array->getElementType(), *Wide = getWideArray(Element);
  if (!Element->isArrayTy())
    if (Type *Scalar = getWideScalar(Element->getScalarType()))
      Wide = Element->getWithNewType(Scalar);
  return Wide ? ArrayType::get(Wide, Array->getNumElements()) : nullptr;
}

/// Is the address only used to read and write numbers?
static bool isOnlyAccessed(const Value &Address) {
  return all_of(Address.users(), [&](const User *U) {
    if (auto *Load = dyn_cast<LoadInst>(U))
      return Load->isSimple() && getWideScalar(Load->getType()->getScalarType());
    if (auto *Store = dyn_cast<StoreInst>(U))
      return Store->isSimple() &&
             getWideScalar(Store->getValueOperand()->getType()->getScalarType());
    return isa<GetElementPtrInst>(U) && isOnlyAccessed(*U);
  });
}

enum Signs : unsigned { Unknown = 0, Signed = 1, Unsigned = 2 };

static Signs getSigns(const User &Reader) {
  if (auto *Compare = dyn_cast<ICmpInst>(&Reader))
    return Compare->isSigned() ? Signed : Compare->isUnsigned() ? Unsigned : Unknown;
  return isa<SExtInst, SIToFPInst>(Reader)   ? Signed
         : isa<ZExtInst, UIToFPInst>(Reader) ? Unsigned
                                             : Unknown;
}

/// What all say who read elements or what is computed from them. The upper bits depend on it.
static unsigned findSigns(const AllocaInst &Array) {
  constexpr unsigned MostValues = 1000;
  SmallSetVector<const Value *, 32> Values;
  Values.insert(&Array);
  unsigned Found = Unknown;
  for (unsigned N = 0; N != Values.size(); ++N) {
    if (N == MostValues)
      return Signed | Unsigned;
    for (const User *U : Values[N]->users()) {
      Found |= getSigns(*U);
      if (U->getType()->isPointerTy() || U->getType()->getScalarType()->isIntegerTy(16))
        Values.insert(U);
    }
  }
  return Found;
}

static Value *convert(IRBuilder<> &Builder, Instruction::CastOps Op, Value *V, Type *Scalar) {
  Value *Converted = Builder.CreateCast(Op, V, V->getType()->getWithNewType(Scalar));
  if (isa<FPExtInst, FPTruncInst>(Converted))
    cast<Instruction>(Converted)->setMetadata(ConversionMark, MDNode::get(V->getContext(), {}));
  return Converted;
}

/// Lets all accesses go to Wide, the place of Narrow in the new array.
static void moveAccesses(Instruction &Narrow, Value *Wide, bool IsUnsigned) {
  for (User *U : make_early_inc_range(Narrow.users())) {
    auto *I = cast<Instruction>(U);
    IRBuilder<> Builder(I);
    if (auto *Load = dyn_cast<LoadInst>(I)) {
      Type *Narrow = Load->getType()->getScalarType();
      Value *V = Builder.CreateLoad(Load->getType()->getWithNewType(getWideScalar(Narrow)), Wide);
      Load->replaceAllUsesWith(convert(
          Builder, Narrow->isHalfTy() ? Instruction::FPTrunc : Instruction::Trunc, V, Narrow));
    } else if (auto *Store = dyn_cast<StoreInst>(I)) {
      Value *V = Store->getValueOperand();
      Type *Narrow = V->getType()->getScalarType();
      Builder.CreateStore(convert(Builder,
                                  Narrow->isHalfTy() ? Instruction::FPExt
                                  : IsUnsigned       ? Instruction::ZExt
                                                     : Instruction::SExt,
                                  V, getWideScalar(Narrow)),
                          Wide);
    } else {
      auto *Address = cast<GetElementPtrInst>(I);
      SmallVector<Value *, 4> Indices(Address->indices());
      Type *T = Wide->getType()->getPointerElementType();
      moveAccesses(*Address,
                   Address->isInBounds() ? Builder.CreateInBoundsGEP(T, Wide, Indices)
                                         : Builder.CreateGEP(T, Wide, Indices),
                   IsUnsigned);
    }
    I->eraseFromParent();
  }
}

namespace {

class WideArrays : public FunctionPass {
public:
  static char ID;
  explicit WideArrays(bool WithIntegers = true) : FunctionPass(ID), WithIntegers(WithIntegers) {}
  StringRef getPassName() const override { return "Hold medium precision in 32 bits"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;

private:
  bool isWidened(const AllocaInst &Array) const;

  const bool WithIntegers;
};

} // namespace

bool WideArrays::isWidened(const AllocaInst &Array) const {
  constexpr uint64_t LargestArray = 64 * sizeof(float);
  Type *Wide = Array.isArrayAllocation() ? nullptr : getWideArray(Array.getAllocatedType());
  if (!Wide || Array.getModule()->getDataLayout().getTypeAllocSize(Wide) > LargestArray)
    return false;
  while (Wide->isArrayTy())
    Wide = Wide->getArrayElementType();
  if (!isOnlyAccessed(Array) || Wide->isFPOrFPVectorTy())
    return isOnlyAccessed(Array);
  const unsigned Found = WithIntegers ? findSigns(Array) : Unknown;
  return Found == Signed || Found == Unsigned;
}

bool WideArrays::runOnFunction(Function &F) {
  if (!F.getParent()->getNamedMetadata(ModuleName::AllowFpConvFolding))
    return false;
  SmallVector<AllocaInst *, 8> Variables;
  for (Instruction &I : F.getEntryBlock())
    if (isa<AllocaInst>(I) && isWidened(cast<AllocaInst>(I)))
      Variables.push_back(cast<AllocaInst>(&I));
  for (AllocaInst *Array : Variables) {
    IRBuilder<> Builder(Array);
    auto *New = Builder.CreateAlloca(getWideArray(Array->getAllocatedType()));
    New->takeName(Array);
    moveAccesses(*Array, New, findSigns(*Array) == Unsigned);
    Array->eraseFromParent();
  }
  return !Variables.empty();
}

char WideArrays::ID = 0;
static PassEntry<WideArrays> Entry("wide-arrays", "Hold medium precision in 32 bits");

FunctionPass *createWideArraysPass(bool WithIntegers) { return new WideArrays(WithIntegers); }

} // namespace zgpu
