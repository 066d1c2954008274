//===- VaryingLoops.cpp - Which loop moves a value? -----------------------===//

#include "Analysis/AccessPatterns/VaryingLoops.h"
#include "Analysis/AccessPatterns/ExpressionText.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

namespace zgpu {

const VaryingLoops::ValueSet &VaryingLoops::getMovedValues(const Loop &L) {
  const auto [Entry, IsNew] = Moved.try_emplace(&L);
  const Value *Counter = IsNew ? getInductionVariable(L, SE) : nullptr;
  if (!Counter)
    return Entry->second;
  ValueSet &Found = Entry->second;
  Found.insert(Counter);
  SmallVector<const Value *, 16> Pending = {Counter};
  while (!Pending.empty())
    for (const User *U : Pending.pop_back_val()->users())
      if (L.contains(cast<Instruction>(U)) && Found.insert(U).second)
        Pending.push_back(U);
  return Found;
}

const Loop *VaryingLoops::findVaryingLoop(const Value *V) {
  auto *I = dyn_cast_or_null<Instruction>(V);
  SmallVector<const Loop *, 4> Loops; // from the inside out
  for (const Loop *L = I ? LI.getLoopFor(I->getParent()) : nullptr; L; L = L->getParentLoop())
    Loops.push_back(L);
  const Loop *Carrier = nullptr;
  for (const Loop *L : reverse(Loops)) {
    if (getMovedValues(*L).count(V))
      return L;
    auto *PHI = dyn_cast<PHINode>(I);
    if (PHI && any_of(PHI->blocks(), [&](const BasicBlock *From) { return !L->contains(From); }))
      Carrier = L;
  }
  return Carrier;
}

} // namespace zgpu
