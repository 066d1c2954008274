//===- IdRanges.cpp - Ranges of ids, for LLVM to read ---------------------===//
//
// What we know of an id is written to its call, where LLVM's own passes look:
//
//   call i32 @llvm.opencl.get.local.id(i32 0), !range !{i32 0, i32 64}
//
//===----------------------------------------------------------------------===//

#include "Analysis/KnownBits.h"
#include "Foundation/PassEntry.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/MDBuilder.h"

using namespace llvm;

namespace zgpu {
namespace {

class GpuIdRanges : public FunctionPass {
public:
  static char ID;
  GpuIdRanges() : FunctionPass(ID) {}

  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }

  bool runOnFunction(Function &F) override {
    bool Changed = false;
    MDBuilder Builder(F.getContext());
    for (Instruction &I : instructions(F)) {
      const uint64_t Limit = I.getType()->isIntegerTy() ? getValueLimit(I) : 0;
      const unsigned Width = I.getType()->getScalarSizeInBits();
      if (!Limit || !isUIntN(Width, Limit) || I.getMetadata(LLVMContext::MD_range))
        continue;
      I.setMetadata(LLVMContext::MD_range,
                    Builder.createRange(APInt(Width, 0), APInt(Width, Limit)));
      Changed = true;
    }
    return Changed;
  }
};

} // namespace

char GpuIdRanges::ID = 0;
static PassEntry<GpuIdRanges> Entry("gpu-id-ranges", "Write the ranges of ids to their calls");

} // namespace zgpu
