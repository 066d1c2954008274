//===- UniformityAnalysis.h - Which values do many fibers share? ----------===//
//
// A fiber is one invocation of a shader. Fibers run together in waves, fragments
// also in quads of 2x2. A value that all of them share needs to be computed only
// once, a branch on such a value doesn't divide them, and a memory access with such
// an address is a single one.
//
// UniformityAnalysis looks at a whole function once. LazyUniformityAnalysis answers
// for one value by walking up its operands; it is cheap for a few questions and
// calls every PHI node not uniform.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ANALYSIS_UNIFORMITYANALYSIS_H
#define ZGPU_ANALYSIS_UNIFORMITYANALYSIS_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Pass.h"

namespace llvm {
class Loop;
class LoopInfo;
class PostDominatorTree;
} // namespace llvm

namespace zgpu {

class CtrlDepGraph;

/// Who shares a value. A higher level is less uniform.
enum class UniformityLevel : uint8_t {
  PerShader,  ///< the whole draw or dispatch; can be computed once for all
  PerWave,    ///< the fibers of one wave
  PerQuad,    ///< the four fibers of a quad
  NotUniform, ///< nobody
};

/// What both analyses know about single instructions.
class UniformityAnalysisBase : public llvm::FunctionPass {
protected:
  explicit UniformityAnalysisBase(char &ID) : FunctionPass(ID) {}

  /// Learns from the module which variables hold the same contents for everybody. Adds the empty
  /// lists `zgpu.symbols.const` and `zgpu.preamble.const` when they are missing, and the marker
  /// `zgpu.use.instance.based.perwave.uniform` when a wave holds one instance only.
  void readModuleInputs(llvm::Module &Module);

  /// The level that an instruction has when all of its operands are PerShader.
  UniformityLevel getOwnLevel(const llvm::Instruction &I) const;

  /// Does a less uniform Operand make its user less uniform?
  static bool propagatesNonUniformity(const llvm::Instruction &User, const llvm::Value *Operand);

  llvm::Module *M = nullptr;
  bool EnhancedLocalLoads = false; ///< some loads from local memory count as uniform

private:
  void readInstancePolicy();
  UniformityLevel getLoadLevel(const llvm::LoadInst &Load) const;
  UniformityLevel getIntrinsicLevel(const llvm::CallInst &Call) const;

  /// The input that holds the number of the instance, when all fibers of a wave have the same.
  llvm::GlobalVariable *InstanceSymbol = nullptr;
  llvm::SmallPtrSet<const llvm::Value *, 16> UniformGlobals, PreambleConstants;
};

class UniformityAnalysis : public UniformityAnalysisBase {
public:
  static char ID;
  UniformityAnalysis() : UniformityAnalysisBase(ID) {}

  void getAnalysisUsage(llvm::AnalysisUsage &AU) const override;

  /// Returns whether some value is PerShader. Can be called without a pass manager; then loops and
  /// branches aren't looked at, and only the entry block is in the uniform region.
  bool runOnFunction(llvm::Function &F) override;

  // Questions about the function analysed last. Only instructions have a level. One that was made
  // since is not uniform.
  bool isPerShaderUniform(const llvm::Value *V) const {
    return getLevel(V) == UniformityLevel::PerShader;
  }
  /// Shared by a wave at least.
  bool isUniform(const llvm::Value *V) const { return getLevel(V) <= UniformityLevel::PerWave; }
  /// Shared by a quad at least.
  bool isQuadUniform(const llvm::Value *V) const { return getLevel(V) <= UniformityLevel::PerQuad; }
  /// The opposite of isUniform: a value that only a quad shares is not uniform.
  bool isNotUniform(const llvm::Value *V) const { return !isUniform(V); }
  bool isUniformOrConstant(const llvm::Value *V) const {
    return llvm::isa<llvm::Constant>(V) || isUniform(V);
  }
  UniformityLevel getLevel(const llvm::Value *V) const {
    auto Entry = Levels.find(V);
    return Entry == Levels.end() ? UniformityLevel::NotUniform : Entry->second;
  }

  /// Do all fibers that are alive get to Block together?
  bool isInUniformRegion(const llvm::BasicBlock *Block) const { return UniformRegion.count(Block); }
  /// Neither in the uniform region nor taken out of it because of a branch that divides the fibers.
  bool isOutsideRegionSets(const llvm::BasicBlock *Block) const {
    return !UniformRegion.count(Block) && !DemotedBlocks.count(Block);
  }

  // A pass that changes the IR keeps the answers right with these.
  void setPerShaderUniform(llvm::Value *V) { setLevel(V, UniformityLevel::PerShader); }
  /// Also makes everything computed from V not uniform.
  void setNotUniform(llvm::Value *V) { markNotUniform(V); }
  void copyUniformity(llvm::Value *To, const llvm::Value *From) { setLevel(To, getLevel(From)); }
  /// Call it before V is deleted: a new instruction can get its address.
  void forget(llvm::Value *V) { setLevel(V, UniformityLevel::NotUniform); }

protected:
  explicit UniformityAnalysis(char &ID) : UniformityAnalysisBase(ID) {}
  /// Forgets the last function. False when this one isn't to be analysed.
  bool begin(llvm::Function &F);
  /// What tells how blocks follow one another. All null: loops and branches aren't looked at.
  struct Flow {
    const llvm::LoopInfo *Loops = nullptr;
    const CtrlDepGraph *Dependencies = nullptr;
    const llvm::PostDominatorTree *Joins = nullptr;
  };
  void analyse(const Flow &Known);

  llvm::Function *F = nullptr;

private:
  class LoopWalk;
  using Worklist = llvm::SmallVector<const llvm::Value *, 32>;
  /// Where fibers get to that a branch has sent different ways.
  struct Ways {
    /// The first block that two of the ways share, and each that gets fibers from there and from
    /// elsewhere.
    llvm::SmallSetVector<const llvm::BasicBlock *, 4> Joins;
    /// For each block the last of these on the way there, or where the way began.
    llvm::SmallDenseMap<const llvm::BasicBlock *, const llvm::BasicBlock *, 16> LastJoin;
  };

  void setLevel(const llvm::Value *V, UniformityLevel Level);
  void markNotUniform(const llvm::Value *V);

  void collectPreamble(const llvm::BasicBlock &Entry);
  void classifyInstructions();
  void spreadAll(UniformityLevel To);
  void processLoop(const llvm::Loop &L);
  void buildPhiIncomingMap();
  void propagateFromBranches(UniformityLevel To);
  void demoteResultsOfDivergentLoops();
  void computeUniformRegion(const llvm::PostDominatorTree *Joins);

  bool demote(const llvm::Value *V, UniformityLevel To);
  llvm::Optional<Ways> followWays(const llvm::BasicBlock &Branch, const llvm::BasicBlock *Last,
                                  const llvm::Loop *Round = nullptr) const;
  void propagateLevel(const llvm::Value *From, UniformityLevel To, Worklist &Demoted);
  void spread(Worklist &List, UniformityLevel To);
  bool dividesRounds(const llvm::BasicBlock &Branch, const llvm::Loop &L,
                     llvm::ArrayRef<llvm::BasicBlock *> Exiting) const;
  bool hasNotUniformExit(const llvm::Loop &L) const;

  /// Values that aren't here are NotUniform.
  llvm::DenseMap<const llvm::Value *, UniformityLevel> Levels;
  /// What markNotUniform has been through already.
  llvm::SmallPtrSet<const llvm::Value *, 32> Marked;
  llvm::SmallPtrSet<const llvm::BasicBlock *, 16> UniformRegion, DemotedBlocks;

  // Only while a function is analysed.
  const CtrlDepGraph *CDG = nullptr;
  const llvm::LoopInfo *LI = nullptr;
  llvm::DenseMap<const llvm::BasicBlock *, unsigned> BlockPositions; ///< in the function
  llvm::DenseMap<const llvm::BasicBlock *, llvm::SmallVector<const llvm::PHINode *, 4>>
      PhisByIncomingBlock;
  /// Counters at the head of a loop. The branches of the loop don't make them less uniform.
  llvm::SmallPtrSet<const llvm::Value *, 32> UniformLoopPhis;
  /// Values that the rule for loops has made NotUniform, without spreading it.
  llvm::SmallPtrSet<const llvm::Value *, 32> NotUniformByLoop;
  /// No PHI node is more uniform, apart from those counters.
  UniformityLevel LevelOfPhis = UniformityLevel::PerShader;
};

/// The same for a pass that seldom asks, and changes no instruction: the function is analysed when
/// the first question comes.
class UniformityOnDemand : public UniformityAnalysis {
public:
  static char ID;
  UniformityOnDemand() : UniformityAnalysis(ID) {}

  void getAnalysisUsage(llvm::AnalysisUsage &AU) const override { AU.setPreservesAll(); }
  bool runOnFunction(llvm::Function &F) override {
    IsPending = begin(F);
    return false;
  }
  UniformityLevel ask(const llvm::Value &V);
  /// At once, for a pass that changes instructions, but few functions.
  UniformityAnalysis &analyse(llvm::Function &F) {
    if (begin(F))
      analyse();
    return *this;
  }

private:
  void analyse();
  bool dependsOnFiber(const llvm::Value &V) const;

  bool IsPending = false;
};

/// The same for a few values, without a look at the whole function.
class LazyUniformityAnalysis : public UniformityAnalysisBase {
public:
  static char ID;
  LazyUniformityAnalysis() : UniformityAnalysisBase(ID) {}

  void getAnalysisUsage(llvm::AnalysisUsage &AU) const override { AU.setPreservesAll(); }
  bool runOnFunction(llvm::Function &F) override;

  // As in UniformityAnalysis, but constants are uniform here.
  bool isPerShaderUniform(const llvm::Value *V);
  bool isQuadUniform(const llvm::Value *V);
  bool isNotUniform(const llvm::Value *V);

private:
  UniformityLevel getLevel(const llvm::Value *V);
  UniformityLevel computeLevel(const llvm::Value *V, unsigned Depth);
  UniformityLevel computeElementLevel(const llvm::ExtractElementInst &Extract);
  UniformityLevel computeOperandLevel(const llvm::Value *V, unsigned Depth);

  /// What one question has found out about its operands, by their depth below it.
  llvm::DenseMap<std::pair<const llvm::Value *, unsigned>, UniformityLevel> Known;
  bool Initialised = false;
};

} // namespace zgpu

#endif
