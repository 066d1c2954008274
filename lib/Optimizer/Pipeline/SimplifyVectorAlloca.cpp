//===- SimplifyVectorAlloca.cpp - Vectors of equal elements ---------------===//
//
// A vector variable whose elements are always equal becomes a scalar one:
//
//     vec4 v = vec4(0.0);                 float v = 0.0;
//     for (...) v += f(i);           =>   for (...) v += f(i);
//     use(v.x, v.y);                      use(v, v);
//
// Once variables are values nobody finds out any more: each element goes around the loop by itself.
//
// Acts when all of these hold:
//   1. the variable is only loaded and stored as a whole;
//   2. each store writes one value to all elements, or what one operation makes of each element
//      that was loaded before and of a value that they share.
//
//===----------------------------------------------------------------------===//

#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/Passes.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

static constexpr unsigned MostElements = 4;

/// The elements of a vector that a row of insertelements makes, the last one at the highest place.
static bool collectElements(Value *Vector, MutableArrayRef<Value *> Elements) {
  for (unsigned I = Elements.size(); I-- > 0;) {
    Value *Rest;
    if (!match(Vector, m_InsertElt(m_Value(Rest), m_Value(Elements[I]), m_SpecificInt(I))))
      return false;
    Vector = Rest;
  }
  return true;
}

/// The variable's load that Element is taken from; else null.
static LoadInst *findLoad(Value *Element, const AllocaInst &Variable) {
  auto *Extract = dyn_cast<ExtractElementInst>(Element);
  auto *Load = Extract ? dyn_cast<LoadInst>(Extract->getVectorOperand()) : nullptr;
  return Load && Load->getPointerOperand() == &Variable ? Load : nullptr;
}

static bool haveSameMarks(const Instruction &A, const Instruction &B) {
  SmallVector<std::pair<unsigned, MDNode *>, 4> OfA, OfB;
  A.getAllMetadataOtherThanDebugLoc(OfA);
  B.getAllMetadataOtherThanDebugLoc(OfB);
  return A.hasSameSubclassOptionalData(&B) && OfA == OfB;
}

/// Do A and B compute the same, when the elements of Variable are equal?
static bool computeSame(Value *A, Value *B, const AllocaInst &Variable) {
  if (A == B)
    return true;
  auto *First = dyn_cast<BinaryOperator>(A), *Second = dyn_cast<BinaryOperator>(B);
  if (!First || !Second || First->getOpcode() != Second->getOpcode() ||
      !haveSameMarks(*First, *Second))
    return false;
  for (unsigned I = 0; I < 2; ++I) {
    Value *Left = First->getOperand(I), *Right = Second->getOperand(I);
    LoadInst *Load = findLoad(Left, Variable);
    if (Left != Right && (!Load || Load != findLoad(Right, Variable)))
      return false;
  }
  return true;
}

/// What Store writes to each element; null when they can differ.
static Value *findStoredElement(StoreInst &Store, const AllocaInst &Variable) {
  if (auto *Fixed = dyn_cast<Constant>(Store.getValueOperand()))
    return Fixed->getSplatValue();
  Value *Storage[MostElements];
  MutableArrayRef<Value *> Elements(
      Storage, cast<FixedVectorType>(Variable.getAllocatedType())->getNumElements());
  if (!collectElements(Store.getValueOperand(), Elements) ||
      !all_of(Elements, [&](Value *V) { return computeSame(Elements[0], V, Variable); }))
    return nullptr;
  return Elements[0];
}

namespace {

class SimplifyVectorAlloca : public FunctionPass {
public:
  static char ID;
  SimplifyVectorAlloca() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Simplify Vector Alloca Pass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;

private:
  using Accesses = SmallVector<std::pair<Instruction *, Value *>, 8>;
  static bool collectAccesses(AllocaInst &Variable, Accesses &Found);
  static void makeScalar(AllocaInst &Variable, const Accesses &Found);
};

} // namespace

/// Finds all loads, and all stores with what they write to each element.
bool SimplifyVectorAlloca::collectAccesses(AllocaInst &Variable, Accesses &Found) {
  auto *Type = dyn_cast<FixedVectorType>(Variable.getAllocatedType());
  if (!Type || Variable.isArrayAllocation() || Type->getNumElements() < 2 ||
      Type->getNumElements() > MostElements ||
      !(Type->getElementType()->isFloatTy() || Type->getElementType()->isIntegerTy()))
    return false;
  bool IsStored = false;
  for (User *U : Variable.users()) {
    if (auto *Load = dyn_cast<LoadInst>(U); Load && Load->isSimple() && Load->getType() == Type) {
      Found.push_back({Load, nullptr});
      continue;
    }
    auto *Store = dyn_cast<StoreInst>(U);
    if (!Store || !Store->isSimple() || Store->getValueOperand()->getType() != Type)
      return false;
    Value *Element = findStoredElement(*Store, Variable);
    if (!Element)
      return false;
    Found.push_back({Store, Element});
    IsStored = true;
  }
  return IsStored;
}

void SimplifyVectorAlloca::makeScalar(AllocaInst &Variable, const Accesses &Found) {
  auto *Type = cast<FixedVectorType>(Variable.getAllocatedType());
  IRBuilder<> Builder(&Variable);
  AllocaInst *Scalar =
      Builder.CreateAlloca(Type->getElementType(), Variable.getType()->getAddressSpace(), nullptr,
                           Variable.getName() + "_scalar");
  Scalar->copyMetadata(Variable);

  // Stores first: their elements can be extracts, which go with the loads.
  SmallVector<WeakTrackingVH, 8> Idle;
  for (auto [Access, Element] : Found)
    if (Element) {
      Builder.SetInsertPoint(Access);
      Builder.CreateStore(Element, Scalar);
      Idle.push_back(cast<StoreInst>(Access)->getValueOperand());
      Access->eraseFromParent();
    }
  for (auto [Access, Element] : Found) {
    if (Element)
      continue;
    Builder.SetInsertPoint(Access);
    Value *Load = Builder.CreateLoad(Type->getElementType(), Scalar);
    for (User *U : make_early_inc_range(Access->users()))
      if (auto *Extract = dyn_cast<ExtractElementInst>(U)) {
        Extract->replaceAllUsesWith(Load);
        Idle.push_back(Extract);
      }
    if (any_of(Access->users(), [](User *U) { return !isa<ExtractElementInst>(U); }))
      Access->replaceAllUsesWith(Builder.CreateVectorSplat(Type->getNumElements(), Load));
    Idle.push_back(Access);
  }
  RecursivelyDeleteTriviallyDeadInstructionsPermissive(Idle); // and Variable with its last load
}

bool SimplifyVectorAlloca::runOnFunction(Function &F) {
  if (F.getName() != ModuleName::Main) // all others have been inlined
    return false;
  SmallVector<WeakVH, 16> Variables; // one can go with the last load of another one
  for (Instruction &I : F.getEntryBlock())
    if (isa<AllocaInst>(I))
      Variables.push_back(&I);
  bool Changed = false;
  for (WeakVH &Handle : Variables) {
    auto *Variable = cast_or_null<AllocaInst>(Handle);
    Accesses Found;
    if (!Variable || !collectAccesses(*Variable, Found))
      continue;
    makeScalar(*Variable, Found);
    Changed = true;
  }
  return Changed;
}

char SimplifyVectorAlloca::ID = 0;
static PassEntry<SimplifyVectorAlloca> Entry("SimplifyVectorAlloca", "Simplify Vector Alloca Pass");

FunctionPass *createSimplifyVectorAllocaPass() { return new SimplifyVectorAlloca(); }

} // namespace zgpu
