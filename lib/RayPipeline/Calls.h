//===- Calls.h - Calls without a body get their code -----------------------===//

#ifndef ZCC_RAYPIPELINE_CALLS_H
#define ZCC_RAYPIPELINE_CALLS_H

#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"

namespace zcc {

/// Builds the value that takes the place of a call. Null when nothing does.
using CallLowering =
    llvm::function_ref<llvm::Value *(llvm::CallInst &Call, llvm::IRBuilder<> &Builder)>;

/// Replaces all calls of the function, also of its forms `Name.1` and so on, and deletes it.
void replaceCalls(llvm::Module &M, llvm::StringRef Name, CallLowering Lower);
/// The same for functions that have a type behind Name, `LoadSRBv4f32`.
void replaceTypedCalls(llvm::Module &M, llvm::StringRef Name, CallLowering Lower);

/// The calls of such functions.
llvm::SmallVector<llvm::CallInst *, 8> getTypedCalls(llvm::Module &M, llvm::StringRef Name);

/// Whether the call is one of Name's forms, with or without a type.
bool isCallOf(const llvm::Instruction &I, llvm::StringRef Name);

/// Element I of a vector, without an instruction where it is known: intrinsics want constants.
llvm::Value *getVectorElement(llvm::IRBuilderBase &Builder, llvm::Value *Vector, unsigned I);

/// The function that the module is about; its only one with a body. Null when there are more.
llvm::Function *getOnlyFunction(llvm::Module &M);

} // namespace zcc

#endif
