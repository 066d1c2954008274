//===- ConstantComponents.cpp - Arrays without what nobody sets -----------===//
//
// Of each vector in a temporary array only some components ever get a value, always constants. They
// become an array of their own, which is there from the start:
//
//   vec4 t[12];                                 float c[24] = { 1.0, 2.0, 3.0, 4.0, ... };
//   t[0].xy = vec2(1.0, 2.0);             =>
//   t[1].xy = vec2(3.0, 4.0); ...
//   r = t[i].y;                                 r = c[2 * i + 1];
//
// `VROA` does better with nearly all of them: it makes a table for each component, and one index
// serves them all. So this waits for its switch.
//
//===----------------------------------------------------------------------===//

#include "Optimizer/Scalar/ArrayCopies.h"
#include "Optimizer/Support/StoredConstants.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

static cl::opt<bool> Enable("consolidate-vector-array", cl::Hidden, cl::init(false),
                            cl::desc("Shorten partially constant initialized vector arrays and "
                                     "hoist them into entry BB"));
static cl::opt<unsigned>
    MostIgnoredWrites("min-temp-array-stores", cl::Hidden, cl::init(10),
                      cl::desc("Do not handle temp arrays whose number of initialized elements is "
                               "less than or equal to this number."));
static cl::opt<unsigned>
    MostComponents("ace-supported-vector-size", cl::Hidden, cl::init(4),
                   cl::desc("Max value MAX_VECTOR_SIZE=8. Vector size to support for constant "
                            "initialized vector arrays."));

namespace zgpu {

namespace {

struct ConstantParts {
  SmallVector<unsigned, 4> Components; ///< that each element has
  std::vector<Constant *> Values;      ///< those of element 0, then those of element 1...
};

} // namespace

/// None when elements differ in the components that they get, one gets them twice, or something
/// else is written. What no write sets stays undefined for ever, so it doesn't matter when the
/// reads come.
static Optional<ConstantParts> findConstantParts(const TemporaryArray &T, const DataLayout &DL) {
  ConstantParts Parts;
  for (StoreInst *Write : T.Writes) {
    Value *Base;
    const Optional<int64_t> Place = getElement(Write->getPointerOperand(), Base, T.Element, DL);
    const auto Constants = getStoredConstants(*Write, T.Element);
    if (!Place || Base != T.Array || uint64_t(*Place) >= T.Count || !Constants)
      return None;
    SmallVector<unsigned, 4> Components;
    for (unsigned I = 0; I != Constants->size(); ++I)
      if ((*Constants)[I])
        Components.push_back(I);
    if (Parts.Values.empty()) {
      Parts.Components = Components;
      Parts.Values.resize(T.Count * Components.size());
    }
    if (Components.empty() || Components != Parts.Components)
      return None;
    for (unsigned I = 0; I != Components.size(); ++I) {
      Constant *&Value = Parts.Values[*Place * Components.size() + I];
      if (Value)
        return None;
      Value = (*Constants)[Components[I]];
    }
  }
  return Parts;
}

/// Where Read finds its element; null when that isn't clear.
static Value *getIndex(const TemporaryArray &T, LoadInst &Read, const DataLayout &DL) {
  if (Value *Index = getVariableIndex(T, Read))
    return Index;
  Value *Base;
  const Optional<int64_t> Place = getElement(Read.getPointerOperand(), Base, T.Element, DL);
  return Place && Base == T.Array ? ConstantInt::get(Type::getInt32Ty(Read.getContext()), *Place)
                                  : nullptr;
}

static AllocaInst *createShortArray(TemporaryArray &T, const ConstantParts &Parts) {
  IRBuilder<> Builder(&*T.Array->getFunction()->getEntryBlock().getFirstInsertionPt());
  Type *Array = ArrayType::get(T.Element->getScalarType(), Parts.Values.size());
  AllocaInst *Short = Builder.CreateAlloca(Array);
  for (unsigned I = 0; I != Parts.Values.size(); ++I)
    if (Parts.Values[I])
      Builder.CreateStore(Parts.Values[I], Builder.CreateConstInBoundsGEP2_32(Array, Short, 0, I));
  return Short;
}

static void replaceRead(LoadInst &Read, Value *Index, AllocaInst *Short,
                        const ConstantParts &Parts) {
  IRBuilder<> Builder(&Read);
  Type *IndexType = Index->getType();
  Value *First = Builder.CreateMul(Index, ConstantInt::get(IndexType, Parts.Components.size()));
  Value *Whole = UndefValue::get(Read.getType());
  for (unsigned I = 0; I != Parts.Components.size(); ++I) {
    Value *Place = I ? Builder.CreateAdd(First, ConstantInt::get(IndexType, I)) : First;
    Value *Address = Builder.CreateGEP(Short->getAllocatedType(), Short,
                                       {ConstantInt::get(IndexType, 0), Place});
    Whole = Builder.CreateInsertElement(
        Whole, Builder.CreateLoad(Read.getType()->getScalarType(), Address, "repl.array.load"),
        Parts.Components[I]);
  }
  Read.replaceAllUsesWith(Whole);
  RecursivelyDeleteTriviallyDeadInstructions(&Read);
}

static bool shorten(TemporaryArray &T, const DataLayout &DL) {
  auto *Vector = dyn_cast<FixedVectorType>(T.Element);
  if (!Vector || Vector->getNumElements() > MostComponents || T.Writes.size() <= MostIgnoredWrites)
    return false;
  const Optional<ConstantParts> Parts = findConstantParts(T, DL);
  if (!Parts || any_of(T.Reads, [&](LoadInst *Read) { return !getIndex(T, *Read, DL); }))
    return false;
  SmallVector<WeakVH, 16> Reads(T.Reads.begin(), T.Reads.end());
  eraseWrites(T); // with the reads of what they left as it was
  AllocaInst *Short = createShortArray(T, *Parts);
  for (WeakVH &Handle : Reads)
    if (auto *Read = cast_or_null<LoadInst>(Handle))
      replaceRead(*Read, getIndex(T, *Read, DL), Short, *Parts);
  return true;
}

bool shortenConstantArrays(Function &F) {
  if (!Enable)
    return false;
  SmallVector<AllocaInst *, 8> Arrays;
  for (Instruction &I : F.getEntryBlock())
    if (auto *Array = dyn_cast<AllocaInst>(&I))
      Arrays.push_back(Array);
  bool Changed = false;
  for (AllocaInst *Array : Arrays)
    if (Optional<TemporaryArray> T = findTemporaryArray(*Array))
      Changed |= shorten(*T, F.getParent()->getDataLayout());
  return Changed;
}

} // namespace zgpu
