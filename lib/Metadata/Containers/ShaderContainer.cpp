//===- ShaderContainer.cpp - What a driver keeps of a single shader -------===//

#include "Metadata/Containers/ShaderContainer.h"

using namespace llvm;

namespace zcc {

uint32_t writeIrShaderBinary(uint32_t, std::unique_ptr<Module> &, CompileData &,
                             MetadataContext &) {
  llvm_unreachable("writeIrShaderBinary isn't built yet");
}
uint32_t writeSourceBinary(StringRef, StringRef, CompileData &, MetadataContext &) {
  llvm_unreachable("writeSourceBinary isn't built yet");
}
uint32_t validateShaderBinary(CompileData &) {
  llvm_unreachable("validateShaderBinary isn't built yet");
}
uint32_t loadIrShaderBinary(StringRef, CompileData &, std::unique_ptr<Module> &, StageSymbolTable *,
                            uint32_t) {
  llvm_unreachable("loadIrShaderBinary isn't built yet");
}
uint32_t loadIrShaderSymbols(StringRef, CompileData &, StageSymbolTable *) {
  llvm_unreachable("loadIrShaderSymbols isn't built yet");
}
bool binaryKindsAgree(ArrayRef<StringRef>) { llvm_unreachable("binaryKindsAgree isn't built yet"); }

} // namespace zcc
