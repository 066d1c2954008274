//===- ElementsOfChains.cpp - Reads behind long rows of writes ------------===//
//
//   %1 = insertelement %v, %a, 0
//   ...                                        ...
//   %99 = insertelement %98, %b, 0
//   %c = extractelement %99, 1           =>    %c = extractelement %v, 1
//
// For each read LLVM walks back over all writes in front of it, so that a shader which changes a
// vector thousands of times would take minutes. Short rows are left to LLVM. A shuffle writes all
// elements at once: a matrix that is transposed again and again is a row of them.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace zgpu {

/// Writes in a row. Behind so many, somebody notes all elements.
static constexpr unsigned LongestForLLVM = 64, NotedAfter = 32;

namespace {

/// Where an element comes from: a value, or a place in a vector that no row has made.
struct Source {
  static constexpr uint64_t IsValue = ~0ull;
  Value *From = nullptr;
  uint64_t Index = IsValue;
};

/// A vector with a new element. Shuffles only have notes.
struct Write {
  Value *Start = nullptr; ///< the vector before the first write of the row
  Value *Element = nullptr;
  uint64_t Index = 0;
  unsigned Length = 1;  ///< of the row so far
  unsigned Before = 0;  ///< the number of the write before this one
  unsigned Noted = ~0u; ///< where all elements stand
};

class ElementsOfChains : public FunctionPass {
public:
  static char ID;
  ElementsOfChains() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Reads behind long rows of writes"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;

private:
  void write(InsertElementInst &Insert);
  void write(ShuffleVectorInst &Shuffle);
  bool read(ExtractElementInst &Extract) const;
  Source find(unsigned Number, uint64_t Index) const;

  std::vector<Write> Writes;
  std::vector<Source> Notes;
  DenseMap<const Value *, unsigned> Numbers;
};

} // namespace

static Optional<uint64_t> getIndex(const Value *Index, unsigned Count) {
  auto *Number = dyn_cast<ConstantInt>(Index);
  return Number && Number->getValue().ult(Count) ? Optional<uint64_t>(Number->getZExtValue())
                                                 : None;
}

Source ElementsOfChains::find(unsigned Number, uint64_t Index) const {
  for (;; Number = Writes[Number].Before) {
    const Write &W = Writes[Number];
    if (W.Noted != ~0u)
      return Notes[W.Noted + Index];
    if (W.Index == Index)
      return {W.Element};
    if (W.Length == 1)
      return {W.Start, Index};
  }
}

void ElementsOfChains::write(InsertElementInst &Insert) {
  Value *Old = Insert.getOperand(0);
  const unsigned Count = cast<FixedVectorType>(Insert.getType())->getNumElements();
  const auto Index = getIndex(Insert.getOperand(2), Count);
  if (!Index)
    return;
  Write New{Old, Insert.getOperand(1), *Index};
  if (const auto Known = Numbers.find(Old); Known != Numbers.end()) {
    New.Before = Known->second;
    New.Length = Writes[New.Before].Length + 1;
  }
  const unsigned Number = Writes.size();
  Writes.push_back(New);
  Numbers[&Insert] = Number;
  if (New.Length % NotedAfter)
    return;
  const unsigned Noted = Notes.size();
  for (unsigned I = 0; I != Count; ++I)
    Notes.push_back(find(Number, I));
  Writes.back().Noted = Noted;
}

void ElementsOfChains::write(ShuffleVectorInst &Shuffle) {
  auto *Type = dyn_cast<FixedVectorType>(Shuffle.getOperand(0)->getType());
  if (!Type)
    return;
  const int Count = Type->getNumElements();
  Write New;
  New.Noted = Notes.size();
  for (const Value *Old : Shuffle.operands())
    if (const auto Known = Numbers.find(Old); Known != Numbers.end())
      New.Length = std::max(New.Length, Writes[Known->second].Length + 1);
  for (const int Place : Shuffle.getShuffleMask()) {
    if (Place < 0) {
      Notes.push_back({UndefValue::get(Type->getElementType())});
      continue;
    }
    Value *Old = Shuffle.getOperand(Place / Count);
    const uint64_t Index = Place % Count;
    const auto Known = Numbers.find(Old);
    Notes.push_back(Known == Numbers.end() ? Source{Old, Index} : find(Known->second, Index));
  }
  Numbers[&Shuffle] = Writes.size();
  Writes.push_back(New);
}

bool ElementsOfChains::read(ExtractElementInst &Extract) const {
  Value *Vector = Extract.getVectorOperand();
  const auto Known = Numbers.find(Vector);
  if (Known == Numbers.end() || Writes[Known->second].Length <= LongestForLLVM)
    return false;
  const auto Index = getIndex(Extract.getIndexOperand(),
                              cast<FixedVectorType>(Vector->getType())->getNumElements());
  if (!Index)
    return false;
  const Source Found = find(Known->second, *Index);
  if (Found.Index == Source::IsValue) {
    Extract.replaceAllUsesWith(Found.From);
    return true;
  }
  Extract.setOperand(0, Found.From);
  Extract.setOperand(1, ConstantInt::get(Extract.getIndexOperand()->getType(), Found.Index));
  return true;
}

bool ElementsOfChains::runOnFunction(Function &F) {
  const unsigned Count = count_if(instructions(F), [](const Instruction &I) {
    return isa<InsertElementInst, ShuffleVectorInst>(I);
  });
  if (Count <= LongestForLLVM)
    return false;
  SmallVector<Instruction *, 16> Done; // a later write may name them
  for (Instruction &I : instructions(F))
    if (auto *Insert = dyn_cast<InsertElementInst>(&I))
      write(*Insert);
    else if (auto *Shuffle = dyn_cast<ShuffleVectorInst>(&I))
      write(*Shuffle);
    else if (auto *Extract = dyn_cast<ExtractElementInst>(&I); Extract && read(*Extract))
      Done.push_back(Extract);
  Writes.clear();
  Notes.clear();
  Numbers.clear();
  for (Instruction *Extract : reverse(Done))
    if (Extract->use_empty())
      Extract->eraseFromParent();
  return !Done.empty();
}

char ElementsOfChains::ID = 0;

static PassEntry<ElementsOfChains> Entry("elements-of-chains", "Reads behind long rows of writes");

FunctionPass *createElementsOfChainsPass() { return new ElementsOfChains; }

} // namespace zgpu
