//===- NotBuilt.cpp - Operations that front ends call already ----------------===//
//
// Each of them ends the compile and says its name. It goes from here when it is built.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

llvm::Value *CodeGenHelper::getSemanticValue(uint32_t Semantic) {
  llvm_unreachable("CodeGenHelper::getSemanticValue isn't built yet");
}
void CodeGenHelper::storeNumWorkGroupsFromSemantics(llvm::Value *Destination, bool IsTask) {
  llvm_unreachable("CodeGenHelper::storeNumWorkGroupsFromSemantics isn't built yet");
}

} // namespace zcc
