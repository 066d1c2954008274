//===- Unsupported.cpp - What can't be selected ---------------------------===//
//
// Each routine here ends the compile with the instruction that needs it. They are
// weak: a routine that is built takes the place of its namesake here, whose line can
// then go.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/ZGPUFastISel.h"

using namespace llvm;

namespace zgpu {

// ---- Intrinsics ----

[[gnu::weak]] bool ZGPUHandleWMM(ZGPUFastISel &S, const CallInst &Call) {
  S.reportUnsupported(Call);
}
[[gnu::weak]] bool ZGPUHandleAcclUtility(ZGPUFastISel &S, const CallInst &Call) {
  S.reportUnsupported(Call);
}
[[gnu::weak]] bool ZGPUHandleConv(ZGPUFastISel &S, const CallInst &Call) {
  S.reportUnsupported(Call);
}
[[gnu::weak]] bool ZGPUHandleRBI(ZGPUFastISel &S, const CallInst &Call) {
  S.reportUnsupported(Call);
}
[[gnu::weak]] bool ZGPUHandleGetPipeInfo(ZGPUFastISel &S, const CallInst &Call) {
  S.reportUnsupported(Call);
}
[[gnu::weak]] bool ZGPUHandlePipeCommit(ZGPUFastISel &S, const CallInst &Call) {
  S.reportUnsupported(Call);
}
[[gnu::weak]] bool ZGPUHandlePipeReserve(ZGPUFastISel &S, const CallInst &Call) {
  S.reportUnsupported(Call);
}

} // namespace zgpu
