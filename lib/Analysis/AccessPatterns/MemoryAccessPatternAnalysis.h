//===- MemoryAccessPatternAnalysis.h - Do accesses make use of the cache? -===//
//
// For each image and buffer, and each block: what shape do its accesses have, and would another
// order be better? The counts of the shapes go into the module, and from there into the driver's
// statistics. Engineers get a text:
//
//   zcc --locality blur.frag
//   zgpu-run -enable-gmem -analyse=mapa kernel.ll
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ANALYSIS_ACCESSPATTERNS_MEMORYACCESSPATTERNANALYSIS_H
#define ZGPU_ANALYSIS_ACCESSPATTERNS_MEMORYACCESSPATTERNANALYSIS_H

#include "Analysis/AccessPatterns/Shapes.h"
#include "llvm/Pass.h"
#include <optional>

namespace zgpu {

/// The accesses to an image or array in one block.
struct AccessGroup {
  llvm::Value *Base;
  llvm::BasicBlock *Block;
  bool IsLocal; ///< in the memory of the work group
  std::vector<MemAccess> Accesses;
  AccessShapeResult Result;
};

class MemoryAccessPatternAnalysis : public llvm::FunctionPass {
public:
  static char ID;
  MemoryAccessPatternAnalysis(); ///< does what the switches say
  explicit MemoryAccessPatternAnalysis(bool Describes) : FunctionPass(ID), Describes(Describes) {}

  void getAnalysisUsage(llvm::AnalysisUsage &AU) const override;
  bool runOnFunction(llvm::Function &F) override;
  void releaseMemory() override;
  /// All that is known, in tables with commas.
  void print(llvm::raw_ostream &OS, const llvm::Module *) const override;

private:
  void collectGlobalAccesses();
  void collectLocalAccesses(llvm::Function &F);
  void collectStorageAccesses(llvm::Function &F);
  void classifyGroups(llvm::Function &F);

  const bool Describes;            ///< tells people, too, what it finds
  std::vector<AccessGroup> Groups; ///< by their blocks, in the function's order
  std::optional<AccessDistances> Distances;
};

} // namespace zgpu

#endif
