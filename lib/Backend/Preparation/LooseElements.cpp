//===- LooseElements.cpp - Elements of arrays go their own ways -----------===//
//
//   %v = phi <8 x float> [ %a, ... ], [ %w, ... ]     %v0 = phi float [ %a0, ... ], [ %s, ... ]
//   %x = extractelement %v, 0                    =>   %s = fadd %v0, %y
//   %s = fadd %x, %y
//   %w = insertelement %v, %s, 0
//
// An array in registers is a vector. As one value it needs neighbouring registers, and what a loop
// or a branch makes of it is copied there. That takes until somebody uses an index that only run
// time knows; all others know their elements, and these are values like any others.
//
// PHIs of up to four elements are taken apart later, with the instructions that read them.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/ValueHandle.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

static constexpr unsigned LongestShortVector = 4;

namespace {

/// All that an array becomes from PHI to PHI.
class ArrayFamily {
public:
  /// Returns whether only known elements are read and written.
  bool collect(PHINode &First);
  void split();
  const SetVector<PHINode *> &getPhis() const { return Phis; }

private:
  using Elements = SmallVector<Value *, 16>;
  Value *getElement(Value *Vector, unsigned Index, Instruction &Before) const;

  SetVector<PHINode *> Phis;
  SetVector<Instruction *> Writes;
  SmallVector<ExtractElementInst *, 32> Reads;
  DenseMap<const Value *, SmallVector<PHINode *, 16>> Parts; ///< of the PHIs
};

class LooseElements : public FunctionPass {
public:
  static char ID;
  LooseElements() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;
};

} // namespace

static unsigned getCount(const Value &Vector) {
  return cast<FixedVectorType>(Vector.getType())->getNumElements();
}

/// The element that an instruction reads or writes, when it's there and known.
static Optional<unsigned> getIndex(const Instruction &I) {
  auto *Index = dyn_cast<ConstantInt>(I.getOperand(I.getNumOperands() - 1));
  if (!Index || Index->getValue().uge(getCount(*I.getOperand(0))))
    return None;
  return unsigned(Index->getZExtValue());
}

bool ArrayFamily::collect(PHINode &First) {
  SmallVector<Instruction *, 32> Vectors = {&First};
  Phis.insert(&First);
  bool IsKnown = true;
  while (!Vectors.empty()) {
    Instruction *Vector = Vectors.pop_back_val();
    for (User *U : Vector->users()) {
      auto *I = cast<Instruction>(U);
      if (auto *Phi = dyn_cast<PHINode>(I)) {
        if (Phis.insert(Phi))
          Vectors.push_back(Phi);
      } else if (auto *Read = dyn_cast<ExtractElementInst>(I); Read && getIndex(*I)) {
        Reads.push_back(Read);
      } else if (isa<InsertElementInst>(I) && getIndex(*I)) {
        if (Writes.insert(I))
          Vectors.push_back(I);
      } else {
        IsKnown = false; // the others of the family are looked for, so that nobody tries again
      }
    }
  }
  return IsKnown;
}

Value *ArrayFamily::getElement(Value *Vector, unsigned Index, Instruction &Before) const {
  while (auto *Write = dyn_cast<InsertElementInst>(Vector)) {
    const Optional<unsigned> Written = getIndex(*Write);
    if (!Written)
      break;
    if (*Written == Index)
      return Write->getOperand(1);
    Vector = Write->getOperand(0);
  }
  if (auto Known = Parts.find(Vector); Known != Parts.end())
    return Known->second[Index];
  if (auto *Known = dyn_cast<Constant>(Vector))
    if (Constant *Element = Known->getAggregateElement(Index))
      return Element;
  if (isCreateMapCall(Vector))
    return cast<CallInst>(Vector)->getArgOperand(Index);
  return IRBuilder<>(&Before).CreateExtractElement(Vector, Index);
}

void ArrayFamily::split() {
  for (PHINode *Phi : Phis)
    for (unsigned I = 0; I != getCount(*Phi); ++I)
      Parts[Phi].push_back(PHINode::Create(Phi->getType()->getScalarType(),
                                           Phi->getNumIncomingValues(), Phi->getName(), Phi));
  for (PHINode *Phi : Phis) {
    DenseMap<const BasicBlock *, Elements> Known; // a switch can come from a block several times
    for (const Use &Incoming : Phi->incoming_values()) {
      BasicBlock *From = Phi->getIncomingBlock(Incoming);
      Elements &Values = Known[From];
      for (unsigned I = Values.size(); I != getCount(*Phi); ++I)
        Values.push_back(getElement(Incoming, I, *From->getTerminator()));
      for (unsigned I = 0; I != Values.size(); ++I)
        Parts[Phi][I]->addIncoming(Values[I], From);
    }
  }
  for (ExtractElementInst *Read : Reads) {
    Read->replaceAllUsesWith(getElement(Read->getVectorOperand(), *getIndex(*Read), *Read));
    Read->eraseFromParent();
  }
  SmallVector<WeakVH, 32> Made; // one that goes may take others along
  for (const PHINode *Phi : Phis)
    Made.append(Parts[Phi].begin(), Parts[Phi].end());
  SmallVector<Instruction *, 32> Vectors(Phis.begin(), Phis.end());
  Vectors.append(Writes.begin(), Writes.end());
  for (Instruction *Vector : Vectors)
    Vector->dropAllReferences();
  for (Instruction *Vector : Vectors)
    Vector->eraseFromParent();
  // Elements that nobody reads still go around.
  for (Value *Part : Made)
    if (Part)
      RecursivelyDeleteDeadPHINode(cast<PHINode>(Part));
}

/// Bytes and parts of long integers share registers.
static bool isArray(const Type *Ty) {
  auto *Vector = dyn_cast<FixedVectorType>(Ty);
  const unsigned Bits = Ty->getScalarSizeInBits();
  return Vector && Vector->getNumElements() > LongestShortVector && (Bits == 16 || Bits == 32);
}

bool LooseElements::runOnFunction(Function &F) {
  SmallVector<WeakVH, 16> Candidates; // what one array no longer needs may hold another one
  for (BasicBlock &Block : F)
    for (PHINode &Phi : Block.phis())
      if (isArray(Phi.getType()))
        Candidates.push_back(&Phi);
  SmallPtrSet<const PHINode *, 16> Whole;
  bool Changed = false;
  for (Value *Candidate : Candidates) {
    auto *Phi = cast_or_null<PHINode>(Candidate);
    if (!Phi || Whole.count(Phi))
      continue;
    ArrayFamily Family;
    if (Family.collect(*Phi)) {
      Family.split();
      Changed = true;
    } else {
      Whole.insert(Family.getPhis().begin(), Family.getPhis().end());
    }
  }
  return Changed;
}

char LooseElements::ID = 0;

static PassEntry<LooseElements> Entry("loose-elements", "Elements of arrays go their own ways");

FunctionPass *createLooseElements() { return new LooseElements; }

} // namespace zgpu
