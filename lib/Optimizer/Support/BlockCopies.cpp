#include "Optimizer/Support/BlockCopies.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Transforms/Utils/Cloning.h"

using namespace llvm;

namespace zgpu {

SmallVector<BasicBlock *, 16> copyBlocks(ArrayRef<BasicBlock *> Blocks, const Twine &Suffix,
                                         ValueToValueMapTy &Copies) {
  SmallVector<BasicBlock *, 16> New;
  SmallSetVector<BasicBlock *, 8> Behind;
  for (BasicBlock *Block : Blocks) {
    New.push_back(CloneBasicBlock(Block, Copies, Suffix, Block->getParent()));
    Copies[Block] = New.back();
    Behind.insert(succ_begin(Block), succ_end(Block));
  }
  remapInstructionsInBlocks(New, Copies);
  for (BasicBlock *Next : Behind)
    if (!Copies.count(Next))
      for (PHINode &Phi : Next->phis())
        for (unsigned N = 0, End = Phi.getNumIncomingValues(); N != End; ++N)
          if (Value *Way = Copies.lookup(Phi.getIncomingBlock(N))) {
            Value *Own = Copies.lookup(Phi.getIncomingValue(N));
            Phi.addIncoming(Own ? Own : Phi.getIncomingValue(N), cast<BasicBlock>(Way));
          }
  return New;
}

} // namespace zgpu
