//===- KernelArguments.cpp - Which argument a value comes from ------------===//
//
// Images, pipes and preloaded buffers are known by the kernel argument that they are.
// Unoptimised code stores arguments on the stack and loads them from there.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Foundation/Intrinsics.h"
#include "llvm/IR/Function.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

namespace zgpu {

const Argument *findArgumentStoredToAlloca(const Instruction &I) {
  auto *Slot = dyn_cast<AllocaInst>(I.getOperand(0));
  if (!Slot)
    return nullptr;
  for (const Argument &A : Slot->getFunction()->args())
    for (const User *U : A.users()) {
      auto *Store = dyn_cast<StoreInst>(U);
      if (Store && Store->getPointerOperand() == Slot)
        return &A;
    }
  return nullptr;
}

const Argument *findImageIdArgument(const Value *V) {
  while (auto *I = dyn_cast_or_null<Instruction>(V)) {
    switch (I->getOpcode()) {
    case Instruction::Load:
      V = findArgumentStoredToAlloca(*I);
      continue;
    case Instruction::Call: {
      const Function *CalledFn = cast<CallInst>(I)->getCalledFunction();
      assert(CalledFn && "Unexpected failure in getting called function");
      if (getIntrinsicID(I) != Intrinsic::zgpu_compose_i64)
        assert(false && "Unsupported intrinsic in pattern\n");
      break;
    }
    case Instruction::PtrToInt:
    case Instruction::IntToPtr:
    case Instruction::BitCast:
    case Instruction::PHI:
    case Instruction::ExtractElement:
      break;
    default:
      assert(false && "Unsupported opcode in pattern\n");
    }
    V = I->getOperand(0);
  }
  auto *ImageIDValue = dyn_cast_or_null<Argument>(V);
  assert(ImageIDValue != NULL && "Cannot find imageId kernel argument\n");
  return ImageIDValue;
}

} // namespace zgpu
