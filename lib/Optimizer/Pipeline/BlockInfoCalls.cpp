//===- BlockInfoCalls.cpp - Image processing without block information ----===//
//
// Where the hardware finds out about the blocks itself, the calls that ask for it go:
//
//   %info  = calculateBlockInfo(%blocks)
//   %texel = texture.img(..., %info)      =>   texture.img(..., %blocks)
//
// All fibers read their texels from the same registers, so the blocks have to stay in them
// until the last fiber is done: `lastuse` stands where all paths meet again.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Optimizer/Pipeline/OpenGLWorkarounds.h"
#include "Optimizer/Support/CallBuilder.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

static constexpr unsigned BlockOperand = 7; // of texture.img

/// The call whose result Packed is put together from again: `map2(info.x & mask, info.y op n)`.
static CallInst *findRepackedInfo(Value *Packed) {
  if (getIntrinsicID(Packed) != Intrinsic::zgpu_icreate_map2)
    return nullptr;
  auto *Map = cast<CallInst>(Packed);
  Value *Info;
  if (!match(Map->getArgOperand(0), m_And(m_ExtractElt(m_Value(Info), m_Value()), m_Value())) ||
      !match(Map->getArgOperand(1), m_BinOp(m_ExtractElt(m_Specific(Info), m_Value()), m_Value())))
    return nullptr;
  return getIntrinsicID(Info) == Intrinsic::zgpu_calculateBlockInfo ? cast<CallInst>(Info)
                                                                    : nullptr;
}

/// The calls that Info reaches, also in parts or as one of several.
static SmallVector<CallInst *, 4> findReaders(CallInst &Info) {
  SmallVector<CallInst *, 4> Readers;
  SmallSetVector<Instruction *, 16> Reached;
  Reached.insert(&Info);
  for (unsigned I = 0; I != Reached.size(); ++I)
    for (User *U : Reached[I]->users()) {
      auto *Next = cast<Instruction>(U);
      const unsigned ID = getIntrinsicID(Next);
      if (ID == Intrinsic::zgpu_texture_img) {
        if (!is_contained(Readers, Next))
          Readers.push_back(cast<CallInst>(Next));
      } else if (ID == Intrinsic::zgpu_icreate_map2 ||
                 isa<ExtractElementInst, InsertElementInst, BinaryOperator, PHINode, SelectInst>(
                     Next)) {
        Reached.insert(Next);
      }
    }
  return Readers;
}

/// Keeps the blocks of Info alive until all of Readers have run.
static void markLastUse(CallInst &Info, ArrayRef<CallInst *> Readers, const DominatorTree &Tree,
                        const PostDominatorTree &PostTree) {
  BasicBlock *Meeting = Info.getParent();
  for (CallInst *Reader : Readers)
    if (Meeting)
      Meeting = PostTree.findNearestCommonDominator(Meeting, Reader->getParent());
  Value *Blocks = Info.getArgOperand(0);
  // Invocations that ended on different ways never meet.
  if (!Meeting || !Tree.dominates(Blocks, &*Meeting->getFirstInsertionPt()))
    return;
  IRBuilder<> Builder(Meeting, Meeting->getFirstInsertionPt());
  createCall(Builder, Intrinsic::zgpu_lastuse, {Blocks->getType()}, {Blocks});
}

bool removeBlockInfoCalls(Function &F) {
  SmallVector<CallInst *, 4> Infos;
  for (Instruction &I : instructions(F))
    if (getIntrinsicID(&I) == Intrinsic::zgpu_calculateBlockInfo)
      Infos.push_back(cast<CallInst>(&I));
  if (Infos.empty())
    return false;

  const DominatorTree Tree(F);
  const PostDominatorTree PostTree(F);
  SmallVector<WeakTrackingVH, 8> Unused;
  for (CallInst *Info : Infos) {
    const SmallVector<CallInst *, 4> Readers = findReaders(*Info);
    const BasicBlock *Start = Info->getParent();
    if (any_of(Readers,
               [&](CallInst *Reader) { return !PostTree.dominates(Reader->getParent(), Start); }))
      markLastUse(*Info, Readers, Tree, PostTree);
    Value *Blocks = Info->getArgOperand(0);
    for (CallInst *Reader : Readers)
      if (Value *Packed = Reader->getArgOperand(BlockOperand); findRepackedInfo(Packed) == Info) {
        Reader->setArgOperand(BlockOperand, Blocks);
        Unused.push_back(Packed);
      }
    Info->replaceAllUsesWith(Blocks);
    Info->eraseFromParent();
  }
  RecursivelyDeleteTriviallyDeadInstructionsPermissive(Unused);
  return true;
}

} // namespace zgpu
