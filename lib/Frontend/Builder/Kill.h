//===- Kill.h - Fragments that end early ----------------------------------===//
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_KILL_H
#define ZCC_FRONTEND_BUILDER_KILL_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

llvm::CallInst *generateKill(CodeGenHelper &Builder, llvm::Value *Condition);
void generateDiscard(CodeGenHelper &Builder);
/// HelperFlag is the global of getHelperInvocationGlobal.
llvm::CallInst *generateDemote(CodeGenHelper &Builder, llvm::Value *HelperFlag);
llvm::CallInst *generateTerminateInvocation(CodeGenHelper &Builder);

//===--- What several of the builder's files need ----------------------------===//

void initKillFlags(CodeGenHelper &Builder);
void emitGlobalKill(CodeGenHelper &Builder);

} // namespace zcc

#endif
