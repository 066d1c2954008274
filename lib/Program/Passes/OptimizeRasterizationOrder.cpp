//===- OptimizeRasterizationOrder.cpp - Work items in tiles or in rows ----===//
//
// The GPU can run the invocations of a compute shader in tiles, as it draws pixels.
// That pays when they read or write images of two dimensions, whose memory is laid out
// in tiles. For any other shader this pass forbids it.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Program/Passes/Passes.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

/// Does the call access an image of two or three dimensions? Its first operand says so.
static bool accessesTiledImage(const Instruction &I) {
  unsigned Linear, Tiled;
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_atomic_op_uav:
  case Intrinsic::zgpu_load_uav:
  case Intrinsic::zgpu_store_uav:
    Linear = 6, Tiled = 48;
    break;
  case Intrinsic::zgpu_isample:
    Linear = 12, Tiled = 96;
    break;
  default:
    return false;
  }
  auto *Flags = dyn_cast<ConstantInt>(I.getOperand(0));
  return Flags && !(Flags->getZExtValue() & Linear) && Flags->getZExtValue() & Tiled;
}

namespace {

class OptimizeRasterizationOrder : public ModulePass {
public:
  static char ID;
  OptimizeRasterizationOrder() : ModulePass(ID) {}
  StringRef getPassName() const override { return "Optimize Rasterization Order Pass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }

  bool runOnModule(Module &M) override {
    if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_TILED_RASTERIZATION) ||
        M.getNamedMetadata(ModuleName::DisableTiledWiRasterization))
      return false;
    for (const Function &F : M)
      for (const Instruction &I : instructions(F))
        if (accessesTiledImage(I))
          return false;
    M.getOrInsertNamedMetadata(ModuleName::DisableTiledWiRasterization);
    return true;
  }
};

} // namespace

char OptimizeRasterizationOrder::ID = 0;
static PassEntry<OptimizeRasterizationOrder> Entry("optimize-rasterization-order",
                                                   "Optimize Rasterization Order Pass", true);

ModulePass *createOptimizeRasterizationOrderPass() { return new OptimizeRasterizationOrder(); }

} // namespace zcc
