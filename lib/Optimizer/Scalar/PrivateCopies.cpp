//===- PrivateCopies.cpp - Copies of variables that are only read ---------===//
//
// A function has its own copy of each variable that it is called with. For an array in private
// memory that may take longer than all that the function does:
//
//   memcpy(parameter, a, 1200)        =>
//   x = parameter[i]                      x = a[i]
//
// The copy goes when
//   1. nothing else writes to it, and it is as large as the variable;
//   2. it is made on each way to a read;
//   3. nothing writes to the variable between the copy and a read;
//   4. nobody else has the address of either.
//
// It may also be made element by element, one behind the other. Where a table is copied, which has
// all its values from the start, the order doesn't matter, and a loop may do it.
//
// What has been copied from a uniform is read there: see `UniformCopies.cpp`.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/GpuAA.h"
#include "Optimizer/Scalar/Passes.h"
#include "Optimizer/Scalar/UniformCopies.h"
#include "Optimizer/Scalar/VariableUses.h"
#include "llvm/ADT/BitVector.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/ValueHandle.h"
#include "llvm/Pass.h"
#include <map>

using namespace llvm;

namespace zgpu {

/// Writes to a variable that changes, and instructions between a copy and what reads it.
static constexpr unsigned MostWrites = 512, MostBetween = 16'384;

namespace {

/// A variable that others may be copies of.
struct Original {
  SmallVector<Instruction *, 16> Writes;
  const Instruction *Last = nullptr; ///< of the writes, when the function begins with all of them
  bool IsKnown;

  explicit Original(AllocaInst &Variable) {
    VariableUses Uses(Variable);
    IsKnown = Uses.IsKnown;
    Writes = std::move(Uses.Writes);
    if (all_of(Writes, [](const Instruction *I) { return I->getParent()->isEntryBlock(); }))
      for (const Instruction *Write : Writes)
        if (!Last || Last->comesBefore(Write))
          Last = Write;
  }
  bool isWrittenBefore(const Instruction &I) const {
    return Last && (!I.getParent()->isEntryBlock() || Last->comesBefore(&I));
  }
};

/// What has been copied to a variable, from one other.
struct Copies {
  AllocaInst *Source = nullptr;
  SmallVector<const Instruction *, 4> Whole; ///< of the variable at once
  SmallVector<StoreInst *, 16> Elements;
  const LoadInst &getOrigin(const StoreInst &Element) const {
    return *cast<LoadInst>(Element.getValueOperand());
  }
};

class PrivateCopies : public FunctionPass {
public:
  static char ID;
  PrivateCopies() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;

private:
  bool replaceByOriginal(AllocaInst &Variable);

  std::map<AllocaInst *, Original> Originals; ///< hundreds of calls may copy the same one
};

} // namespace

//===----------------------------------------------------------------------===//
// What is copied
//===----------------------------------------------------------------------===//

/// The variable that Write copies, all of it or an element to the same place.
static AllocaInst *findSource(Instruction &Write, const AllocaInst &Variable) {
  const DataLayout &DL = Write.getModule()->getDataLayout();
  if (auto *Copy = dyn_cast<MemCpyInst>(&Write)) {
    const uint64_t Size = DL.getTypeStoreSize(Variable.getAllocatedType()).getFixedSize();
    auto *Length = dyn_cast<ConstantInt>(Copy->getLength());
    const bool IsWhole = Length && Length->getValue().uge(Size) && !Copy->isVolatile() &&
                         Copy->getRawDest()->stripPointerCasts() == &Variable;
    return IsWhole ? dyn_cast<AllocaInst>(Copy->getRawSource()->stripPointerCasts()) : nullptr;
  }
  auto *Store = dyn_cast<StoreInst>(&Write);
  auto *Load = Store ? dyn_cast<LoadInst>(Store->getValueOperand()) : nullptr;
  if (!Load || !Store->isSimple() || !Load->isSimple())
    return nullptr;
  const Place To(Store->getPointerOperand(), DL), From(Load->getPointerOperand(), DL);
  if (To.Variable != &Variable || !From.Variable)
    return nullptr;
  const AddressTerms Target = To.getTerms(DL), Origin = From.getTerms(DL);
  return Target.Offset == Origin.Offset && Target.Terms == Origin.Terms ? From.Variable : nullptr;
}

/// Source is null when something else is written, too.
static Copies findCopies(const AllocaInst &Variable, ArrayRef<Instruction *> Writes) {
  Copies C;
  for (Instruction *Write : Writes) {
    if (Write->isLifetimeStartOrEnd())
      continue;
    AllocaInst *Next = findSource(*Write, Variable);
    if (!Next || (C.Source && C.Source != Next))
      return {};
    C.Source = Next;
    if (auto *Element = dyn_cast<StoreInst>(Write))
      C.Elements.push_back(Element);
    else
      C.Whole.push_back(Write);
  }
  return C;
}

//===----------------------------------------------------------------------===//
// Between the copy and the reads
//===----------------------------------------------------------------------===//

using Instructions = SmallPtrSet<const Instruction *, 16>;

/// Without the gaps between members.
static uint64_t countBytes(const Type &T, const DataLayout &DL) {
  if (T.isArrayTy())
    return T.getArrayNumElements() * countBytes(*T.getArrayElementType(), DL);
  if (!T.isStructTy())
    return DL.getTypeStoreSize(const_cast<Type *>(&T));
  uint64_t Sum = 0;
  for (const Type *Member : cast<StructType>(T).elements())
    Sum += countBytes(*Member, DL);
  return Sum;
}

/// Elements that are copied one behind the other are one copy, which is made with the last. Returns
/// false when some are missing, or when Others lie between them.
static bool joinElements(Copies &C, const Instructions &Others) {
  const DataLayout &DL = C.Source->getModule()->getDataLayout();
  Type *T = C.Source->getAllocatedType();
  const uint64_t All = countBytes(*T, DL);
  sort(C.Elements, [](const StoreInst *A, const StoreInst *B) {
    return A->getParent() != B->getParent() ? A->getParent() < B->getParent() : A->comesBefore(B);
  });
  BitVector Copied(DL.getTypeAllocSize(T));
  uint64_t Count = 0;
  const Instruction *First = nullptr;
  for (const StoreInst *Element : C.Elements) {
    const LoadInst &Origin = C.getOrigin(*Element);
    const Place To(const_cast<Value *>(Element->getPointerOperand()), DL);
    const uint64_t End = To.Start + DL.getTypeStoreSize(Origin.getType());
    if (!To.Indices.empty() || To.Start < 0 || End > Copied.size() ||
        Copied.find_first_in(To.Start, End) != -1 || Origin.getParent() != Element->getParent() ||
        (First && First->getParent() != Element->getParent()))
      return false;
    Copied.set(To.Start, End);
    Count += End - To.Start;
    if (!First || Origin.comesBefore(First))
      First = &Origin;
    if (Count != All)
      continue;
    for (const Instruction *I = Element; I != First; I = I->getPrevNode())
      if (Others.count(I))
        return false;
    C.Whole.push_back(Element);
    Copied.reset();
    Count = 0;
    First = nullptr;
  }
  return !First;
}

/// Does one of the writes lie on a way from a copy to a read, or a read where no copy was made?
/// Most reads are close to one, so this goes up from them.
static bool changesBehind(ArrayRef<const Instruction *> Copies, ArrayRef<Instruction *> Reads,
                          const Instructions &IsWrite) {
  const Instructions IsCopy(Copies.begin(), Copies.end()), IsRead(Reads.begin(), Reads.end());
  SmallPtrSet<const BasicBlock *, 16> Visited;
  SmallVector<const Instruction *, 16> Worklist(Reads.begin(), Reads.end());
  unsigned Seen = 0;
  while (!Worklist.empty()) {
    const Instruction *I = Worklist.pop_back_val();
    const BasicBlock &Block = *I->getParent();
    for (I = I->getPrevNode(); I; I = I->getPrevNode()) {
      if (IsWrite.count(I) || ++Seen > MostBetween)
        return true;
      if (IsCopy.count(I) || IsRead.count(I))
        break; // others go on from there
    }
    if (I)
      continue;
    if (pred_empty(&Block))
      return true;
    for (const BasicBlock *Before : predecessors(&Block))
      if (Visited.insert(Before).second)
        Worklist.push_back(Before->getTerminator());
  }
  return false;
}

/// Has From what it will have for good, before anybody copies it?
static bool isTable(const Original &From, const Copies &C) {
  return all_of(C.Whole, [&](const Instruction *I) { return From.isWrittenBefore(*I); }) &&
         all_of(C.Elements,
                [&](const StoreInst *I) { return From.isWrittenBefore(C.getOrigin(*I)); });
}

/// Does each read find what the original has then?
static bool readsOriginal(Copies &C, ArrayRef<Instruction *> Reads, const Original &From) {
  if (isTable(From, C))
    return true;
  if (From.Writes.size() > MostWrites)
    return false;
  const Instructions Writes(From.Writes.begin(), From.Writes.end());
  Instructions Others = Writes;
  Others.insert(Reads.begin(), Reads.end());
  return (C.Elements.empty() || joinElements(C, Others)) && !changesBehind(C.Whole, Reads, Writes);
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

/// Several calls may share the variable.
bool PrivateCopies::replaceByOriginal(AllocaInst &Variable) {
  const VariableUses Uses(Variable);
  Copies C = Uses.IsKnown ? findCopies(Variable, Uses.Writes) : Copies();
  if (!C.Source || C.Source == &Variable || !C.Source->isStaticAlloca() ||
      C.Source->getType() != Variable.getType() ||
      C.Source->getAllocatedType() != Variable.getAllocatedType())
    return false;
  const Original &From = Originals.try_emplace(C.Source, *C.Source).first->second;
  if (!From.IsKnown || !readsOriginal(C, Uses.Reads, From))
    return false;
  C.Source->setAlignment(std::max(C.Source->getAlign(), Variable.getAlign()));
  if (!C.Source->comesBefore(&Variable))
    C.Source->moveBefore(&Variable);
  Variable.replaceAllUsesWith(C.Source);
  Variable.eraseFromParent();
  eraseWrites(Uses.Writes);
  return true;
}

bool PrivateCopies::runOnFunction(Function &F) {
  SmallVector<WeakVH, 16> Variables;
  for (Instruction &I : F.getEntryBlock())
    if (auto *Variable = dyn_cast<AllocaInst>(&I);
        Variable && Variable->isStaticAlloca() && Variable->getAllocatedType()->isAggregateType())
      Variables.push_back(Variable);
  if (Variables.empty())
    return false;
  const size_t Count = Variables.size();
  erase_if(Variables, [&](WeakVH &Variable) {
    return !Variable || replaceByOriginal(*cast<AllocaInst>(Variable));
  });
  Originals.clear();
  bool Changed = Variables.size() != Count;
  const SmallSet<unsigned, 8> Uniforms = findUniformSpaces(*F.getParent());
  unsigned Seen = 0;
  for (WeakVH &Variable : Variables)
    Changed |= Variable && replaceByUniform(*cast<AllocaInst>(Variable), Uniforms, Seen);
  return Changed;
}

char PrivateCopies::ID = 0;

static PassEntry<PrivateCopies> Entry("private-copies", "Copies of variables that are only read");

FunctionPass *createPrivateCopiesPass() { return new PrivateCopies; }

} // namespace zgpu
