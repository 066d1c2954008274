//===- ZGPUISelPrepare.h - The IR in the forms that selection likes best --===//
//
// Vectors become one create.map call each, made of scalars, and whoever read an element of
// such a vector reads the scalar:
//
//   %a = insertelement <2 x float> undef, float %x, i32 0     %b = fcreate.map2(%x, %y)
//   %b = insertelement <2 x float> %a, float %y, i32 1   =>   use %b
//   use %b                                                    use %x
//   use (extractelement %b, 0)
//
// ZGPUISelPrepare.cpp          the walk through a function, and what happens to each instruction
// ZGPUISelPrepareVectors.cpp   vectors
// ZGPUISelPrepareScalars.cpp   arithmetic, compares and selects of scalars
// ZGPUISelPrepareCombines.cpp  wishes for neighbouring registers, and dead code in spite of them
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_PREPARATION_ZGPUISELPREPARE_H
#define ZGPU_BACKEND_PREPARATION_ZGPUISELPREPARE_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/ValueHandle.h"
#include "llvm/Pass.h"
#include <deque>

namespace zgpu {

/// Instructions to be visited, each of them once.
class InstWorklist {
public:
  void push(llvm::Instruction *I) {
    if (Tickets.try_emplace(I, NextTicket).second)
      Queue.push_back({I, NextTicket++});
  }
  void remove(llvm::Instruction *I) { Tickets.erase(I); }
  /// The next instruction; null at the end.
  llvm::Instruction *pop();

private:
  /// Removed instructions stay in the queue. Their tickets tell them from new ones at the same
  /// address.
  std::deque<std::pair<llvm::Instruction *, uint64_t>> Queue;
  llvm::DenseMap<llvm::Instruction *, uint64_t> Tickets;
  uint64_t NextTicket = 0;
};

class ZGPUISelPrepare : public llvm::FunctionPass {
public:
  static char ID;
  ZGPUISelPrepare() : FunctionPass(ID) {}
  llvm::StringRef getPassName() const override {
    return "Instruction selection prepare for ZGPU ";
  }
  void getAnalysisUsage(llvm::AnalysisUsage &AU) const override { AU.setPreservesCFG(); }
  bool runOnFunction(llvm::Function &F) override;

private:
  using Elements = llvm::SmallVector<llvm::Value *, 16>;

  bool visitBlock(llvm::BasicBlock &BB);
  bool visitInstruction(llvm::Instruction &I);
  void eraseInstruction(llvm::Instruction &I);
  void replaceUses(llvm::Instruction &I, llvm::Value *New);

  // Vectors. Each returns whether it has changed something.
  void getVectorElements(Elements &L, llvm::Value *V, llvm::Instruction *InsertBefore);
  llvm::Value *extract(llvm::Value *V, unsigned Index, llvm::Instruction *InsertBefore);
  bool InputVecToChain(llvm::InsertElementInst &I);
  bool visitShuffle(llvm::ShuffleVectorInst &S);
  bool visitVectorSelect(llvm::SelectInst &S);
  bool visitExtract(llvm::ExtractElementInst &X);
  bool visitVectorPHI(llvm::PHINode &P);
  void scalarizeVectorPHI(llvm::PHINode &P);
  bool visitCreateMap(llvm::CallInst &K);

  bool visitScalar(llvm::Instruction &I);

  // Combine calls.
  bool eraseDeadCombineAware(llvm::Instruction &I);
  bool visitDead(llvm::Instruction &I);
  bool splitCombine(llvm::CallInst &K);
  bool splitCombines(llvm::BasicBlock &BB);

  InstWorklist WL;
  llvm::Instruction *Cursor = nullptr; ///< what the walk through the block visits next
  llvm::SmallVector<llvm::WeakVH, 32> CombineCalls; ///< of the current block
};

} // namespace zgpu

#endif
