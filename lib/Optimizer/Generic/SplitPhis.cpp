//===- SplitPhis.cpp - Vectors that loops carry, in their components ------===//
//
//   %sum = phi <2 x float> [ zeroinitializer, %start ], [ %next, %loop ]
//   %x = extractelement %sum, 0
//
//   =>   %x = phi float [ 0.0, %start ], [ %next.x, %loop ]
//        %y = phi float [ 0.0, %start ], [ %next.y, %loop ]
//
// The code generator would do it, too. Here, value numbering still sees which components are equal
// or never read.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/Analysis/VectorUtils.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/IRBuilder.h"

using namespace llvm;

namespace zgpu {

/// Longer vectors are arrays in registers.
static constexpr unsigned MostComponents = 4;

namespace {

class SplitPhis : public FunctionPass {
public:
  static char ID;
  SplitPhis() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Loops carry components of vectors"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;

private:
  void findVectors(Function &F);
  Value *getComponent(Value *V, unsigned Index, BasicBlock &From);
  void addIncoming(PHINode &Vector);
  void replaceReaders(PHINode &Vector);

  MapVector<Value *, SmallVector<PHINode *, MostComponents>> Components;
};

} // namespace

void SplitPhis::findVectors(Function &F) {
  SmallVector<std::pair<PHINode *, unsigned>, 8> Vectors;
  for (BasicBlock &Block : F)
    for (PHINode &Phi : Block.phis())
      if (auto *T = dyn_cast<FixedVectorType>(Phi.getType());
          T && T->getNumElements() <= MostComponents && !T->getElementType()->isPointerTy())
        Vectors.push_back({&Phi, T->getNumElements()});
  for (auto [Phi, Count] : Vectors)
    for (unsigned N = 0; N != Count; ++N)
      Components[Phi].push_back(
          PHINode::Create(Phi->getType()->getScalarType(), Phi->getNumIncomingValues(), "", Phi));
}

/// A component of V, which comes from the block From.
Value *SplitPhis::getComponent(Value *V, unsigned Index, BasicBlock &From) {
  if (auto Known = Components.find(V); Known != Components.end())
    return Known->second[Index];
  if (Value *Known = findScalarElement(V, Index))
    return Known;
  return IRBuilder<>(From.getTerminator()).CreateExtractElement(V, Index);
}

void SplitPhis::addIncoming(PHINode &Vector) {
  ArrayRef<PHINode *> Parts = Components.find(&Vector)->second;
  for (unsigned Index = 0; Index != Parts.size(); ++Index)
    for (BasicBlock *From : Vector.blocks()) {
      PHINode &Part = *Parts[Index];
      const int Known = Part.getBasicBlockIndex(From); // a switch can come here by several cases
      Part.addIncoming(Known >= 0
                           ? Part.getIncomingValue(Known)
                           : getComponent(Vector.getIncomingValueForBlock(From), Index, *From),
                       From);
    }
}

/// Who wants the whole vector gets one that is put together again.
void SplitPhis::replaceReaders(PHINode &Vector) {
  ArrayRef<PHINode *> Parts = Components.find(&Vector)->second;
  Value *Whole = nullptr;
  for (Use &U : make_early_inc_range(Vector.uses())) {
    auto *Extract = dyn_cast<ExtractElementInst>(U.getUser());
    auto *Index = Extract ? dyn_cast<ConstantInt>(Extract->getIndexOperand()) : nullptr;
    if (Index && Index->getValue().ult(Parts.size())) {
      Extract->replaceAllUsesWith(Parts[Index->getZExtValue()]);
      Extract->eraseFromParent();
      continue;
    }
    if (!Whole) {
      IRBuilder<> Builder(&*Vector.getParent()->getFirstInsertionPt());
      Whole = UndefValue::get(Vector.getType());
      for (unsigned N = 0; N != Parts.size(); ++N)
        Whole = Builder.CreateInsertElement(Whole, Parts[N], N);
    }
    U.set(Whole);
  }
}

bool SplitPhis::runOnFunction(Function &F) {
  findVectors(F);
  if (Components.empty())
    return false;
  for (auto &[Vector, Parts] : Components)
    addIncoming(cast<PHINode>(*Vector));
  for (auto &[Vector, Parts] : Components)
    cast<PHINode>(Vector)->dropAllReferences();
  for (auto &[Vector, Parts] : Components)
    replaceReaders(cast<PHINode>(*Vector));
  for (auto &[Vector, Parts] : Components)
    cast<PHINode>(Vector)->eraseFromParent();
  Components.clear();
  return true;
}

char SplitPhis::ID = 0;
static PassEntry<SplitPhis> Entry("split-phis", "Loops carry components of vectors");

FunctionPass *createSplitPhisPass() { return new SplitPhis; }

} // namespace zgpu
