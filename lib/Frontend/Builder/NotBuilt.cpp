//===- NotBuilt.cpp - Operations that front ends call already ----------------===//
//
// Each of them ends the compile and says its name. It goes from here when it is built.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

Operand *CodeGenHelper::generateSubpassLoad(Operand *Image, Operand *FragCoord, Operand *Offset,
                                            Operand *SampleIndex, uint32_t Flags,
                                            bool ConvertFixedPoint, bool DirectLoad,
                                            uint32_t Format) {
  llvm_unreachable("CodeGenHelper::generateSubpassLoad isn't built yet");
}
Operand *CodeGenHelper::generateSubpassLoadUAV(Operand *Image, Operand *Coordinate,
                                               Operand *SampleIndex, uint32_t Flags) {
  llvm_unreachable("CodeGenHelper::generateSubpassLoadUAV isn't built yet");
}
llvm::Value *CodeGenHelper::createUAVAccess(llvm::Type *Ty, uint32_t Mode, llvm::Value *BindingSet,
                                            llvm::Value *BindlessOffset, llvm::Value *Offset,
                                            llvm::Value *ToStore) {
  llvm_unreachable("CodeGenHelper::createUAVAccess isn't built yet");
}
Operand *CodeGenHelper::foveateSubpassCoordinate(Operand *Coordinate) {
  llvm_unreachable("CodeGenHelper::foveateSubpassCoordinate isn't built yet");
}

} // namespace zcc
