//===- RuntimeLibrary.h - Functions that shaders are completed with -------===//

#ifndef ZGPU_OPTIMIZER_SUPPORT_RUNTIMELIBRARY_H
#define ZGPU_OPTIMIZER_SUPPORT_RUNTIMELIBRARY_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"

namespace llvm {
class CallInst;
class Function;
class FunctionType;
class Module;
} // namespace llvm

namespace zgpu {

/// The bitcode of runtime/int64.ll.
llvm::ArrayRef<uint8_t> getInt64Library();
/// That of runtime/kernel_math.cl.
llvm::ArrayRef<uint8_t> getKernelMathLibrary();

/// A function of a library, for a call. A function of the shader that has the name gets another
/// one.
llvm::Function *declareLibraryFunction(llvm::Module &M, llvm::StringRef Name,
                                       llvm::FunctionType *Type);
/// Puts the bodies of library functions in the place of Calls. M keeps none of them.
void inlineLibraryCalls(llvm::Module &M, llvm::ArrayRef<uint8_t> Library,
                        llvm::ArrayRef<llvm::CallInst *> Calls);

} // namespace zgpu

#endif
