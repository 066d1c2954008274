/*
 * Makes address arithmetic cheaper in functions whose global pointers have 64 bits, by running one
 * rewriter after another over all instructions. Graphics sums become add64 first, then loads and
 * stores absorb parts of their address, and lowerPointerArithmetic takes what is left. It comes
 * last because the access rewriters read index and scale from the getelementptr that it replaces.
 */
#include "Backend/Preparation/Addresses/BreakComplexExpr.h"
#include "Backend/Preparation/Passes.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

namespace {

class ZGPUBreakComplexExpr : public FunctionPass {
public:
  static char ID;
  explicit ZGPUBreakComplexExpr(bool UseIntegerAddressIntrinsics = false)
      : FunctionPass(ID), UseIntegerAddressIntrinsics(UseIntegerAddressIntrinsics) {}
  StringRef getPassName() const override { return "Break Complex Expressions for ZGPU"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;

private:
  const bool UseIntegerAddressIntrinsics;
};

} // namespace

// Only the presence of the metadata counts, not its content. Modules that aren't kernels always
// get false.
bool hasLargeBuffers(const Module &M) {
  return isKernelModule(&M) && M.getNamedMetadata("llvm.large_buffer.enable");
}

// The iterator moves on before Lower runs, so Lower may erase its instruction, but not the one
// behind it. What it inserts in front isn't visited in this round.
static bool forEach(Function &F, bool (*Lower)(Instruction &)) {
  bool HasChanged = false;
  for (Instruction &I : make_early_inc_range(instructions(F)))
    HasChanged |= Lower(I);
  return HasChanged;
}

bool ZGPUBreakComplexExpr::runOnFunction(Function &F) {
  const Module &M = *F.getParent();
  if (M.getDataLayout().getPointerSize(AddressSpace::Global) != 8)
    return false;
  bool HasChanged = false;
  if (isGraphicsModule(&M) && !M.getNamedMetadata(ModuleName::ForceRayTracing))
    HasChanged |= forEach(F, formAdd64);
  // The access intrinsics take a distance of 32 bits with a sign, which ends just below 2 GB.
  if (!hasLargeBuffers(M)) {
    if (UseIntegerAddressIntrinsics)
      HasChanged |= forEach(F, formAddressIntrinsicFromInteger);
    else if (isKernelModule(&M) &&
             getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_GEP_ADDRESS_INTRINSICS))
      HasChanged |= forEach(F, formAddressIntrinsicFromGEP);
  }
  HasChanged |= forEach(F, lowerPointerArithmetic);
  return HasChanged;
}

char ZGPUBreakComplexExpr::ID = 0;
static PassEntry<ZGPUBreakComplexExpr> Entry("ZGPUBreakComplexExpr",
                                             "Break Complex Expressions for ZGPU");

FunctionPass *createZGPUBreakComplexExpr(bool UseIntegerAddressIntrinsics) {
  return new ZGPUBreakComplexExpr(UseIntegerAddressIntrinsics);
}

} // namespace zgpu
