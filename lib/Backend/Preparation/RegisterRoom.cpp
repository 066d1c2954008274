#include "Backend/Preparation/RegisterRoom.h"
#include "Backend/Preparation/ZGPUISelPrepare.h"
#include "Backend/Target/RegisterBudget.h"
#include "Foundation/Intrinsics.h"
#include "Optimizer/Support/FastMath.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

namespace zgpu {

/// Readers so near to each other share a conversion.
static constexpr unsigned FarthestNeighbour = 12;

//===----------------------------------------------------------------------===//
// What the function needs
//===----------------------------------------------------------------------===//

/// Is V in the constant file, or an input that is only there when it is interpolated?
static bool needsNoRegister(const Instruction &I) {
  if (I.getType()->isVoidTy() || I.getType()->getScalarType()->isIntegerTy(1) ||
      isInConstantFile(I))
    return true;
  // The components of a vector are counted themselves.
  return all_of(I.users(), [](const User *U) {
    return getIntrinsicID(U) == Intrinsic::zgpu_interpolate || isa<ExtractElementInst>(U);
  });
}

RegisterRoom::RegisterRoom(Function &F) : Tree(F), Loops(Tree), Known(F) {
  for (BasicBlock &Block : F) {
    for (Instruction &I : Block) {
      const unsigned Place = Places.size();
      Places[&I] = Place;
    }
    for (const Loop *L = Loops.getLoopFor(&Block); L; L = L->getParentLoop())
      LoopEnds[L] = Places.size() - 1;
    Work += uint64_t(estimateRuns(Loops.getLoopDepth(&Block))) * Block.size();
  }
  Changes.resize(Places.size());
  for (Instruction &I : instructions(F))
    addValue(I);
  measure();
}

/// A PHI reads at the end of the block that the value comes from.
static BasicBlock *getReadingBlock(const Use &U) {
  auto *Phi = dyn_cast<PHINode>(U.getUser());
  return Phi ? Phi->getIncomingBlock(U) : cast<Instruction>(U.getUser())->getParent();
}

unsigned RegisterRoom::getReadingPlace(const Use &U) const {
  return Places.lookup(isa<PHINode>(U.getUser()) ? getReadingBlock(U)->getTerminator()
                                                 : cast<Instruction>(U.getUser()));
}

unsigned RegisterRoom::findEnd(const Instruction &I) const {
  unsigned End = Places.lookup(&I);
  for (const Use &U : I.uses()) {
    End = std::max(End, getReadingPlace(U));
    const Loop *L = Loops.getLoopFor(getReadingBlock(U));
    for (; L && !L->contains(&I); L = L->getParentLoop())
      End = std::max(End, LoopEnds.lookup(L));
  }
  return End;
}

void RegisterRoom::addValue(Instruction &I) {
  if (needsNoRegister(I))
    return;
  const unsigned Begin = Places.lookup(&I), End = findEnd(I);
  auto *Vector = dyn_cast<FixedVectorType>(I.getType());
  const int Count = Vector ? Vector->getNumElements() : 1;
  const bool IsShort = I.getType()->getScalarSizeInBits() == 16;
  live(Begin, End, IsShort ? 0 : Count, IsShort ? Count : 0);

  const CallInst *Sample = getMediumSample(&I);
  // Components of other vectors are where these are.
  const bool IsLong = End - Begin > FarthestNeighbour && !isa<ExtractElementInst>(I);
  if (!I.getType()->isFloatTy() || !(Sample || (IsLong && Known.get(I) == Precision::Medium)))
    return;
  if (Sample)
    Components[Sample].push_back(Values.size());
  Values.push_back({&I, Begin, End, Begin, {}});
  groupReaders(Values.back());
}

void RegisterRoom::groupReaders(MediumValue &V) const {
  SmallVector<std::pair<unsigned, Use *>, 8> Readers;
  for (Use &U : V.I->uses())
    Readers.push_back({getReadingPlace(U), &U});
  llvm::sort(Readers);
  // PHIs and samples are halves from the start.
  const BasicBlock *Before = isa<PHINode, ExtractElementInst>(V.I) ? nullptr : V.I->getParent();
  unsigned Last = V.Begin;
  for (auto [Place, U] : Readers) {
    const BasicBlock *Block = getReadingBlock(*U);
    if (Block != Before || Place - Last > FarthestNeighbour) {
      V.Far.push_back({Place, Place, {}});
      V.Cost += estimateRuns(Loops.getLoopDepth(Block));
    }
    Before = Block;
    Last = Place;
    if (V.Far.empty()) {
      V.NearEnd = Place;
      continue;
    }
    V.Far.back().Last = Place;
    V.Far.back().Readers.push_back(U);
  }
  if (V.NearEnd != V.Begin) // else the instruction itself gives a half
    V.Cost += estimateRuns(Loops.getLoopDepth(V.I->getParent()));
}

void RegisterRoom::live(unsigned Begin, unsigned End, int Full, int Half) {
  Changes[Begin].Full += Full;
  Changes[Begin].Half += Half;
  Changes[End].Full -= Full;
  Changes[End].Half -= Half;
}

void RegisterRoom::measure() {
  RegisterCount Now;
  Most = {};
  for (unsigned Place = 0; Place != Changes.size(); ++Place) {
    Now.Full += Changes[Place].Full;
    Now.Half += Changes[Place].Half;
    Most.Half = std::max(Most.Half, Now.Half);
    if (Now.Full > Most.Full) {
      Most.Full = Now.Full;
      Fullest = Place;
    }
  }
}

//===----------------------------------------------------------------------===//
// What waits
//===----------------------------------------------------------------------===//

void RegisterRoom::setWaiting(MediumValue &V, bool Waits) {
  if (V.Waits == Waits)
    return;
  V.Waits = Waits;
  const int Sign = Waits ? 1 : -1;
  Cost += Sign * int64_t(V.Cost);
  live(V.Begin, V.End, -Sign, Sign);
  live(V.Begin, V.NearEnd, Sign, 0);
  for (const ReaderGroup &Group : V.Far)
    live(Group.First, Group.Last, Sign, 0);
}

void RegisterRoom::forget() {
  for (MediumValue &V : Values)
    setWaiting(V, false);
  measure();
}

/// Does V live there, but far from its readers?
bool RegisterRoom::waitsAt(const MediumValue &V, unsigned Place) const {
  return V.NearEnd <= Place && Place < V.End && none_of(V.Far, [&](const ReaderGroup &Group) {
           return Group.First <= Place && Place < Group.Last;
         });
}

bool RegisterRoom::choose(unsigned MostQuads) {
  constexpr unsigned MostRounds = 64;
  for (unsigned Round = 0; getQuads() > MostQuads; ++Round) {
    SmallVector<MediumValue *, 32> Waiting;
    for (MediumValue &V : Values)
      if (!V.Waits && waitsAt(V, Fullest))
        Waiting.push_back(&V);
    if (Waiting.empty() || Round == MostRounds)
      return false;
    llvm::stable_sort(Waiting, [](const MediumValue *A, const MediumValue *B) {
      return A->Cost != B->Cost ? A->Cost < B->Cost : A->End - A->Begin > B->End - B->Begin;
    });
    const unsigned Missing = 8 * (getQuads() - MostQuads); // two halves take a full one's place
    Waiting.resize(std::min<size_t>(Waiting.size(), Missing));
    for (MediumValue *V : Waiting) {
      setWaiting(*V, true);
      if (const CallInst *Sample = getMediumSample(V->I))
        for (unsigned Other : Components[Sample])
          setWaiting(Values[Other], true);
    }
    measure();
  }
  return true;
}

} // namespace zgpu
