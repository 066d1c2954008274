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

static uint64_t getNumber(const CallInst &Call, unsigned Argument) {
  return cast<ConstantInt>(Call.getArgOperand(Argument))->getZExtValue();
}

void fillHandedData(ArrayRef<Module *> Shaders) {
  uint64_t PayloadBytes = 0, CallableBytes = 0;
  for (Module *M : Shaders)
    for (const CallInst *Call : getTypedCalls(*M, RayPipelinePointer)) {
      const uint64_t Category = getNumber(*Call, 0);
      Type *Ty = Call->getType()->getPointerElementType();
      uint64_t &Most = Category == LGT_INCOMING_RAY_PAYLOAD ? PayloadBytes : CallableBytes;
      Most = std::max<uint64_t>(Most, M->getDataLayout().getTypeAllocSize(Ty));
    }

  for (Module *M : Shaders)
    for (CallInst *Call : getTypedCalls(*M, "allocInRayStack")) {
      if (Call->use_empty())
        continue;
      const uint64_t Expected =
          getNumber(*Call, 0) == LGT_RAY_PAYLOAD ? PayloadBytes : CallableBytes;
      const uint64_t Bytes = std::max(getNumber(*Call, 1), Expected);
      IRBuilder<> Builder(Call->getNextNode());
      Call->setArgOperand(1, Builder.getInt32(Bytes));
      Builder.CreateMemSet(createRayStackPointer(Builder, Builder.getInt8Ty(), Call),
                           Builder.getInt8(0), Bytes, Align(4));
    }
}

} // namespace zcc
