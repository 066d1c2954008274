//===- WideArrays.cpp - Variables as wide as what is computed with them ---===//
//
// WideArithmetic computes medium precision in 32 bits. A variable that lies in memory, such as an
// array, a structure or a vector that is written at an index, would need a conversion for each
// access. So it holds 32 bits, too:
//
//     %a = alloca [8 x half]                            %a = alloca [8 x float]
//     %p = getelementptr %a, 0, %i                      %p = getelementptr %a, 0, %i
//     store half %h, %p                            =>   store float (fpext %h), %p
//
// Real halves are kept in large arrays: they would need twice the registers, or leave them.
//
//===----------------------------------------------------------------------===//

#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/Passes.h"
#include "Optimizer/Support/FastMath.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/ValueTracking.h"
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

/// The same type with 32 bits wherever it has 16.
static Type *getWideType(Type *T) {
  if (auto *Array = dyn_cast<ArrayType>(T))
    return ArrayType::get(getWideType(Array->getElementType()), Array->getNumElements());
  if (auto *Structure = dyn_cast<StructType>(T)) {
    SmallVector<Type *, 8> Members;
    transform(Structure->elements(), std::back_inserter(Members), getWideType);
    return StructType::get(T->getContext(), Members, Structure->isPacked());
  }
  Type *Scalar = getWideScalar(T->getScalarType());
  return Scalar ? T->getWithNewType(Scalar) : T;
}

static bool hasShortIntegers(Type *T) {
  return T->getScalarType()->isIntegerTy(16) ||
         (T->isAggregateType() && any_of(T->subtypes(), hasShortIntegers));
}

/// Is the address only used to read and write numbers? Variables of functions that were taken in
/// have marks of their lifetime, too.
static bool isOnlyAccessed(const Value &Address) {
  return all_of(Address.users(), [&](const User *U) {
    if (auto *Load = dyn_cast<LoadInst>(U))
      return Load->isSimple() && Load->getType()->isSingleValueType();
    if (auto *Store = dyn_cast<StoreInst>(U))
      return Store->isSimple() && Store->getPointerOperand() == &Address &&
             Store->getValueOperand()->getType()->isSingleValueType();
    return (isa<GetElementPtrInst>(U) && isOnlyAccessed(*U)) ||
           (isa<BitCastInst>(U) && onlyUsedByLifetimeMarkers(U));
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

/// Lets all accesses go to Wide, the place of Narrow in the new variable.
static void moveAccesses(Instruction &Narrow, Value *Wide, bool IsUnsigned) {
  for (User *U : make_early_inc_range(Narrow.users())) {
    auto *I = cast<Instruction>(U);
    IRBuilder<> Builder(I);
    if (auto *Address = dyn_cast<GetElementPtrInst>(I)) {
      SmallVector<Value *, 4> Indices(Address->indices());
      Type *T = Wide->getType()->getPointerElementType();
      moveAccesses(*Address,
                   Address->isInBounds() ? Builder.CreateInBoundsGEP(T, Wide, Indices)
                                         : Builder.CreateGEP(T, Wide, Indices),
                   IsUnsigned);
      I->eraseFromParent();
      continue;
    }
    if (isa<BitCastInst>(I)) {
      I->setOperand(0, Wide);
      const uint64_t Bytes = I->getModule()->getDataLayout().getTypeAllocSize(
          Wide->getType()->getPointerElementType());
      for (User *Mark : I->users())
        cast<CallInst>(Mark)->setArgOperand(0, Builder.getInt64(Bytes));
      continue;
    }
    auto *Store = dyn_cast<StoreInst>(I);
    Value *V = Store ? Store->getValueOperand() : I;
    Type *Scalar = V->getType()->getScalarType(), *WideScalar = getWideScalar(Scalar);
    if (!WideScalar) {
      I->replaceUsesOfWith(&Narrow, Wide);
    } else if (Store) {
      const auto Op = Scalar->isHalfTy() ? Instruction::FPExt
                      : IsUnsigned       ? Instruction::ZExt
                                         : Instruction::SExt;
      Builder.CreateStore(convert(Builder, Op, V, WideScalar), Wide);
      I->eraseFromParent();
    } else {
      Value *New = Builder.CreateLoad(V->getType()->getWithNewType(WideScalar), Wide);
      I->replaceAllUsesWith(convert(
          Builder, Scalar->isHalfTy() ? Instruction::FPTrunc : Instruction::Trunc, New, Scalar));
      I->eraseFromParent();
    }
  }
}

namespace {

class WideArrays : public FunctionPass {
public:
  static char ID;
  explicit WideArrays(MediumTypes Medium = {/*Integers=*/true})
      : FunctionPass(ID), Medium(Medium) {}
  StringRef getPassName() const override { return "Hold medium precision in 32 bits"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;

private:
  bool isWidened(const AllocaInst &Array) const;

  const MediumTypes Medium;
};

} // namespace

bool WideArrays::isWidened(const AllocaInst &Variable) const {
  // Larger ones of a shader that has asked for 16 bits itself need the memory.
  const uint64_t Largest = (Medium.Halves ? 0x2000 : 64) * sizeof(float);
  const DataLayout &DL = Variable.getModule()->getDataLayout();
  Type *T = Variable.getAllocatedType();
  const uint64_t Bytes = DL.getTypeAllocSize(T);
  if (!Bytes || Bytes > Largest || Variable.isArrayAllocation())
    return false; // a few nested types can have billions of members
  Type *Wide = getWideType(T);
  if (Wide == T || DL.getTypeAllocSize(Wide) > Largest || !isOnlyAccessed(Variable))
    return false;
  if (!hasShortIntegers(T))
    return true;
  const unsigned Found = Medium.Integers ? findSigns(Variable) : Unknown;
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
    auto *New = Builder.CreateAlloca(getWideType(Array->getAllocatedType()));
    New->takeName(Array);
    moveAccesses(*Array, New, findSigns(*Array) == Unsigned);
    Array->eraseFromParent();
  }
  return !Variables.empty();
}

char WideArrays::ID = 0;
static PassEntry<WideArrays> Entry("wide-arrays", "Hold medium precision in 32 bits");

FunctionPass *createWideArraysPass(MediumTypes Medium) { return new WideArrays(Medium); }

} // namespace zgpu
