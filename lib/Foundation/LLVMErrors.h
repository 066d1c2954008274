//===- LLVMErrors.h - Errors that LLVM can't report to its caller ---------===//

#ifndef ZGPU_FOUNDATION_LLVMERRORS_H
#define ZGPU_FOUNDATION_LLVMERRORS_H

namespace zgpu {

/// From now on such an error ends the compile of its thread. Threads that don't compile for us keep
/// the handlers that the application has installed. Called often; an application may install its
/// own at any time.
void hearOfLLVMErrors();

} // namespace zgpu

#endif
