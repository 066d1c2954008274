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
// ...Vectors.cpp               vectors
// ...Integers.cpp              integer arithmetic, compares and selects
// ...Floats.cpp                arithmetic of floats
// ...Casts.cpp                 casts, PHIs and addresses that change nothing
// ...Kernels.cpp               ids of work-items, and constants that kernels read
// ...UniformRegs.cpp           globals that live in uniform registers
// ...Barriers.cpp              barriers end their block
// ...Combines.cpp              wishes for neighbouring registers, and dead code in spite of them
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_PREPARATION_ZGPUISELPREPARE_H
#define ZGPU_BACKEND_PREPARATION_ZGPUISELPREPARE_H

#include "Optimizer/Support/ConstantExpressions.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/ValueHandle.h"
#include "llvm/Pass.h"
#include <deque>
#include <optional>

namespace llvm {
class DominatorTree;
class LoopInfo;
} // namespace llvm

namespace zgpu {

class ScalarEvolutionOnDemand;
class ZGPUTargetMachine;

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

/// Is V a constant, or one that is read from its register?
bool isConstantRead(const llvm::Value *V);

class ZGPUISelPrepare : public llvm::FunctionPass {
public:
  static char ID;
  explicit ZGPUISelPrepare(const ZGPUTargetMachine *TM = nullptr, bool SplitsAtBarriers = true)
      : FunctionPass(ID), TM(TM), SplitsAtBarriers(SplitsAtBarriers) {}
  llvm::StringRef getPassName() const override { return "Instruction selection prepare for ZGPU "; }
  void getAnalysisUsage(llvm::AnalysisUsage &AU) const override;
  bool runOnFunction(llvm::Function &F) override;

private:
  using Elements = llvm::SmallVector<llvm::Value *, 16>;

  bool visitBlock(llvm::BasicBlock &BB);
  bool visitInstruction(llvm::Instruction &I);
  bool visitLostQuestion(llvm::CallInst &Vote);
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

  /// Each returns what takes I's place, null when nothing does.
  llvm::Value *visitInteger(llvm::Instruction &I, llvm::IRBuilder<> &B);
  llvm::Value *visitFloat(llvm::Instruction &I, llvm::IRBuilder<> &B);
  llvm::Value *visitWorkItemID(llvm::CallInst &I, llvm::IRBuilder<> &B);
  llvm::Value *visitAddress(llvm::GetElementPtrInst &I, llvm::IRBuilder<> &B);
  llvm::Value *visitUniformRegAccess(llvm::Instruction &I, llvm::IRBuilder<> &B);
  llvm::Value *simplify(llvm::Instruction &I, llvm::IRBuilder<> &B);
  bool visitScalar(llvm::Instruction &I);

  bool combineSum(llvm::Instruction &I);
  void countMadOperands(llvm::Instruction &I);
  bool orderMadOperands();

  bool visitCast(llvm::CastInst &I);
  bool mergeTruncations(llvm::CastInst &I);
  /// Gives each block that reads I a copy of its own.
  bool copyToReaders(llvm::Instruction &I);
  bool sinkNegation(llvm::Instruction &I);
  bool visitScalarPHI(llvm::PHINode &P);

  void findBlockwiseArguments(llvm::Function &F);
  bool foldConstantLoads();
  std::optional<int64_t> getIndexDifference(const llvm::Value *X, const llvm::Value *Y);

  bool storeToUniformRegs(llvm::StoreInst &I);
  llvm::CallInst *getUGPRAllocation(llvm::Instruction &I, llvm::GlobalVariable &G);
  bool placeUGPRAllocations();

  bool splitAtBarriers(llvm::Function &F);
  llvm::BasicBlock &splitBehind(llvm::Instruction &Barrier, llvm::DominatorTree *Tree);
  bool splitAndRecreate(llvm::Instruction &I);
  void noteRematCandidate(llvm::CallInst &K);
  bool recreatesVectorsAt(llvm::CallInst &Barrier);
  void recreateVectors(llvm::Instruction &Barrier, llvm::BasicBlock &Behind);
  void redirectArgument(llvm::CallInst &Copy, unsigned Index, llvm::Instruction &Barrier);

  // Combine calls.
  bool eraseDeadCombineAware(llvm::Instruction &I);
  bool visitDead(llvm::Instruction &I);
  bool splitCombine(llvm::CallInst &K);
  bool splitCombines(llvm::BasicBlock &BB);

  InstWorklist WL;
  llvm::Instruction *Cursor = nullptr;              ///< what the walk through the block visits next
  llvm::Instruction *Visited = nullptr;             ///< where the walk is; null when that is erased
  llvm::SmallVector<llvm::WeakVH, 32> CombineCalls; ///< of the current block
  const ZGPUTargetMachine *TM;
  const bool SplitsAtBarriers;
  llvm::DominatorTree *DT = nullptr;
  llvm::LoopInfo *LI = nullptr;
  ScalarEvolutionOnDemand *Evolution = nullptr; ///< null in shaders
  bool IsKernel = false;                        ///< otherwise a shader
  bool HasChanged = false;                      ///< the function, so far

  const llvm::BasicBlock *PreambleBlock = nullptr;
  KnownAddresses Addresses;

  /// Of the current block: which constants its multiply-adds share, and the calls.
  llvm::DenseMap<llvm::Value *, unsigned> MadOperands;
  llvm::SmallVector<llvm::WeakVH, 8> Mads;
  llvm::SmallVector<llvm::WeakVH, 8> KernelArgGEPs; ///< of the current block
  llvm::SmallPtrSet<const llvm::Value *, 4> BlockwiseArguments;

  llvm::SmallVector<llvm::WeakVH, 32> RematCandidates;

  /// Globals in uniform registers: where their registers are reserved, and who uses them.
  struct UniformGlobal {
    llvm::WeakVH Allocation;
    llvm::SetVector<llvm::BasicBlock *> Users;
  };
  llvm::MapVector<llvm::GlobalVariable *, UniformGlobal> UniformGlobals;
};

} // namespace zgpu

#endif
