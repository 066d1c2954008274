//===- Finalization.h - The end of a shader -------------------------------===//
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_FINALIZATION_H
#define ZCC_FRONTEND_BUILDER_FINALIZATION_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

/// Connects the symbols with the outside and fills in the built-in variables. The last call that
/// makes instructions. The flags are for GLSL only.
void finalizeShader(CodeGenHelper &Builder, SymbolManager &Symbols,
                    Operand *PositionRotation = nullptr, AdvancedBlendInfo *Blend = nullptr,
                    bool PatchTcsOutputs = false, bool DropSampleRate = false);

} // namespace zcc

#endif
