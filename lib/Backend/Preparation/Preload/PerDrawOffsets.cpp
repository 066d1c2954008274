//===- PerDrawOffsets.cpp - Buffers that each draw binds elsewhere --------===//

#include "Backend/Preparation/Preload/PerDrawOffsets.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "llvm/Analysis/InstructionSimplify.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

// Takes the offset that differs from draw to draw out of the rows of loads, so that what remains
// can be a fixed range of a buffer. split follows the offsets through the arithmetic, gives each
// load that can be preloaded a row without its offset, and keeps the old row in OwnRows. The
// choice of registers runs on these rows. finish comes after the loads are marked as promoted: it
// adapts the limits of those that are and gives the others their old rows back.
static bool isLimit(const Value *V) {
  const unsigned ID = isa<Instruction>(V) ? getIntrinsicID(cast<Instruction>(V)) : 0;
  return ID == Intrinsic::zgpu_imin || ID == Intrinsic::zgpu_imax;
}

void PerDrawOffsets::findDependents(ArrayRef<CallInst *> Loads) {
  SmallVector<const Value *, 16> Worklist;
  for (CallInst *Load : Loads) {
    if (!Load->getMetadata(ModuleName::PerDrawOffset))
      continue;
    IsEmpty = false;
    for (const User *U : Load->users()) {
      assert(isa<ExtractElementInst>(U) && "the offset of a draw is a component of its row");
      if (Sources.insert(U).second)
        Worklist.push_back(U);
    }
  }
  // A value enters the worklist once, when it is new to the set, so cycles through PHIs end.
  while (!Worklist.empty())
    for (const User *U : Worklist.pop_back_val()->users())
      if (Dependents.insert(U).second)
        Worklist.push_back(U);
}

/// The offset that a row is computed from. Limits of the row contain it, too, and aren't asked.
Instruction *PerDrawOffsets::findOffset(Value *Row) const {
  SmallVector<Value *, 8> Worklist{Row};
  SmallPtrSet<Value *, 8> Visited;
  while (!Worklist.empty()) {
    Value *V = Worklist.pop_back_val();
    if (Sources.count(V))
      return cast<Instruction>(V);
    // Values outside Dependents can't lead to an offset. Null is returned if only the second
    // operand of a limit contains one.
    if (!Dependents.count(V) || !Visited.insert(V).second)
      continue;
    auto *I = cast<Instruction>(V);
    if (isLimit(V))
      Worklist.push_back(I->getOperand(0));
    else
      append_range(Worklist, I->operand_values());
  }
  return nullptr;
}

/// A copy of V for a draw without offset; null when V isn't plain arithmetic.
Value *PerDrawOffsets::withoutOffset(Value *V) {
  if (Sources.count(V))
    return Constant::getNullValue(V->getType());
  if (!Dependents.count(V))
    return V;
  // Failures are kept as null entries, so they aren't tried again.
  if (auto It = Copies.find(V); It != Copies.end())
    return It->second;
  auto *I = cast<Instruction>(V);
  const bool IsLimit = isLimit(V);
  if (!IsLimit && !isa<BinaryOperator>(V))
    return nullptr;

  Value *First = withoutOffset(I->getOperand(0));
  // The upper or lower limit keeps its offset here; rebaseClamp removes it later.
  Value *Second = IsLimit ? I->getOperand(1) : withoutOffset(I->getOperand(1));
  if (!First || !Second)
    return Copies[V] = nullptr;
  Value *Copy = nullptr;
  // For %i + (%offset >> 4) the shift becomes 0 and the sum folds to %i, without a new
  // instruction.
  if (!IsLimit)
    Copy = SimplifyBinOp(I->getOpcode(), First, Second, SimplifyQuery(State.M.getDataLayout(), I));
  if (!Copy) {
    Instruction *New = I->clone();
    New->setOperand(0, First);
    New->setOperand(1, Second);
    // Copies of the operands stand behind their originals, so they are defined by this point.
    New->insertAfter(I);
    if (State.Uniformity)
      State.Uniformity->copyUniformity(New, I);
    Copy = New;
  }
  return Copies[V] = Copy;
}

/// Only the preamble can add the offset; the driver's own copies can't.
bool PerDrawOffsets::canPreload(const ConstantLoad &Load) const {
  // loadInPreamble can't combine an offset with a descriptor that the shader computes, hence the
  // constant.
  return isa<ConstantInt>(Load.getBuffer()) && State.loadsInPreamble(Load.getHeap() != -1);
}

void PerDrawOffsets::split(ArrayRef<CallInst *> Loads) {
  findDependents(Loads);
  for (CallInst *Load : Loads) {
    const MDNode *Use = Load->getMetadata(ModuleName::UsePerDrawOffset);
    if (!Use)
      continue;
    Value *Row = Load->getArgOperand(3);
    const std::optional<uint32_t> Id = getIntOperand(Use, 1);
    Instruction *V = Id ? findOffset(Row) : nullptr;
    Value *Copy = V && canPreload(ConstantLoad(*Load)) ? withoutOffset(Row) : nullptr;
    if (!Copy) {
      State.NonPromotableLoads.insert(Load);
      continue;
    }
    // 0 means no offset in the key of a buffer, so the numbers are moved up by one.
    Offsets[Load] = {*Id + 1, V};
    OwnRows[Load] = Row;
    Load->setArgOperand(3, ConstantLoad(*Load).fromBufferStart(Copy));
  }
}

/// The limits of a preloaded row contain the offset, which the registers don't:
///
///   imax(imin(%row, %hi), %lo)  =>  imax(imin(%row, %hi - %lo), 0)
void PerDrawOffsets::rebaseClamp(CallInst &Load) {
  auto *Max = dyn_cast<CallInst>(Load.getArgOperand(3));
  auto *Min = Max && getIntrinsicID(Max) == Intrinsic::zgpu_imax
                  ? dyn_cast<CallInst>(Max->getArgOperand(0))
                  : nullptr;
  if (!Min || getIntrinsicID(Min) != Intrinsic::zgpu_imin)
    return;
  IRBuilder<> Builder(Max); // both limits are there
  // With limits of %o + 4 and %o + 11 the offset cancels out and 7 is left, so the row is held
  // within 0 to 7.
  Value *Length = Builder.CreateSub(Min->getArgOperand(1), Max->getArgOperand(1));
  Value *Limited = Builder.CreateCall(Min->getCalledFunction(), {Min->getArgOperand(0), Length});
  Value *Row = Builder.CreateCall(Max->getCalledFunction(), {Limited, State.getInt(0)});
  if (State.Uniformity)
    for (Value *New : {Length, Limited, Row})
      State.Uniformity->copyUniformity(New, &Load);
  Load.setArgOperand(3, Row);
}

void PerDrawOffsets::finish() {
  for (auto &[Load, Row] : OwnRows)
    if (Load->getMetadata(ModuleName::PromoteLdc))
      rebaseClamp(*Load);
    else
      Load->setArgOperand(3, Row);
  // The copies that nobody needs go.
  SmallVector<WeakTrackingVH, 16> Unused;
  // Deleting one copy can take others in the list with it. Their handles turn null then and are
  // skipped.
  for (auto &[V, Copy] : Copies)
    if (auto *I = dyn_cast_or_null<Instruction>(Copy))
      Unused.push_back(I);
  for (WeakTrackingVH &Handle : Unused)
    if (auto *I = dyn_cast_or_null<Instruction>(Handle); I && I->use_empty())
      RecursivelyDeleteTriviallyDeadInstructions(I, nullptr, nullptr, [this](Value *V) {
        if (State.Uniformity)
          State.Uniformity->forget(V);
      });
  // Entries may point to deleted instructions now.
  Copies.clear();
}

} // namespace zgpu
