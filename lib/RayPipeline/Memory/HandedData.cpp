//===- HandedData.cpp - Payloads that hold whatever is taken from them -----===//
//
// Which shader a ray reaches is chosen while it runs. A shader that nobody trusts may read what its
// caller hasn't written, or take the payload for a longer one. So payloads and callable data begin
// with zeros, and have room for the longest that any shader of the pipeline expects.
//
//===----------------------------------------------------------------------===//

#include "Foundation/RayStages.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Rays/StageCalls.h"
#include "RayPipeline/Calls.h"
#include "RayPipeline/Memory/Lowerings.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

static void forEachCall(Module &M, StringRef Name, function_ref<void(CallInst &)> Visit) {
  SmallVector<CallInst *, 8> Calls;
  for (Function &F : M)
    if (F.getName().startswith(Name))
      for (User *U : F.users())
        Calls.push_back(cast<CallInst>(U));
  for (CallInst *Call : Calls)
    Visit(*Call);
}

static uint64_t getNumber(const CallInst &Call, unsigned Argument) {
  return cast<ConstantInt>(Call.getArgOperand(Argument))->getZExtValue();
}

void fillHandedData(ArrayRef<Module *> Shaders) {
  uint64_t PayloadBytes = 0, CallableBytes = 0;
  for (Module *M : Shaders)
    forEachCall(*M, RayPipelinePointer, [&](CallInst &Call) {
      const uint64_t Category = getNumber(Call, 0);
      Type *Ty = Call.getType()->getPointerElementType();
      uint64_t &Most = Category == LGT_INCOMING_RAY_PAYLOAD ? PayloadBytes : CallableBytes;
      Most = std::max<uint64_t>(Most, M->getDataLayout().getTypeAllocSize(Ty));
    });

  for (Module *M : Shaders)
    forEachCall(*M, "allocInRayStack", [&](CallInst &Call) {
      if (Call.use_empty())
        return;
      const uint64_t Expected =
          getNumber(Call, 0) == LGT_RAY_PAYLOAD ? PayloadBytes : CallableBytes;
      const uint64_t Bytes = std::max(getNumber(Call, 1), Expected);
      IRBuilder<> Builder(Call.getNextNode());
      Call.setArgOperand(1, Builder.getInt32(Bytes));
      Builder.CreateMemSet(createRayStackPointer(Builder, Builder.getInt8Ty(), &Call),
                           Builder.getInt8(0), Bytes, Align(4));
    });
}

} // namespace zcc
