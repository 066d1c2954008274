//===- Coordinates.h - Where does an access read or write? ----------------===//
//
//   a[4 * y + x]            4 * y + x
//   tile[y][x]              x, y: the innermost dimension comes first
//   sample(t, (u, v))       u, v
//
// Kernels have accesses through their pointers to global memory, and to images. All other shaders
// have their samples.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ANALYSIS_ACCESSPATTERNS_COORDINATES_H
#define ZGPU_ANALYSIS_ACCESSPATTERNS_COORDINATES_H

#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/Pass.h"
#include <array>

namespace llvm {
class ScalarEvolution;
}

namespace zgpu {

struct CoordinateInst {
  /// The access, or what computes its address.
  llvm::Instruction *Inst = nullptr;
  /// X, Y, Z and so on; null for one that wasn't found.
  llvm::SmallVector<llvm::Value *, 4> Components;
  /// What a sample adds to X and Y, in texels.
  std::array<int64_t, 2> TexelOffset = {};

  void print(llvm::raw_ostream &OS) const;
};

class CoordinateAnalysis : public llvm::FunctionPass {
public:
  /// By what they access: a pointer argument, or the texture and sampler of a sample.
  using BaseMap = llvm::MapVector<llvm::Value *, std::vector<CoordinateInst>>;

  static char ID;
  CoordinateAnalysis() : FunctionPass(ID) {}
  void getAnalysisUsage(llvm::AnalysisUsage &AU) const override;
  bool runOnFunction(llvm::Function &F) override;
  void releaseMemory() override { InstsByBase.clear(); }
  void print(llvm::raw_ostream &OS, const llvm::Module *) const override;

  const BaseMap &getInstsByBase() const { return InstsByBase; }
  /// Nothing when V isn't an address, an access to memory or images, or a PHI.
  llvm::Optional<CoordinateInst> createCoordinateInst(llvm::Value *V) const;

private:
  void collectAccesses(llvm::Argument &Buffer);
  void collectSamples(llvm::Function &F);
  bool countsRounds(llvm::PHINode &PHI) const;

  llvm::ScalarEvolution *SE = nullptr;
  BaseMap InstsByBase;
};

} // namespace zgpu

#endif
