//===- CompileDriver.h - One module from IR to a shader object ------------===//

#ifndef ZGPU_BACKEND_CODEGEN_COMPILEDRIVER_H
#define ZGPU_BACKEND_CODEGEN_COMPILEDRIVER_H

#include "Backend/CodeGen/LlcOptions.h"
#include "Backend/Target/PassDisableFlags.h"
#include "zcc/LoadLLC.h"
#include "llvm/ADT/Triple.h"
#include <functional>

namespace zgpu {

class ZGPUTargetMachine;

/// What a compile is asked to do, and where its results go.
struct CompileJob {
  LlcOptions Options; ///< the compile's own copy
  llvm::Module &M;
  LlcAllocate Allocate = nullptr;
  char **Object = nullptr;
  uint32_t *ObjectSize = nullptr;
  void *EmissionState = nullptr;
  /// The machine code is printed here, and no object is made.
  llvm::raw_ostream *MachineCode = nullptr;
  /// Looks at the finished machine functions; for tests.
  std::function<void(ZGPUTargetMachine &)> Inspect = nullptr;

  /// The register allocator that this shader usually gets has given up.
  bool TakesOtherAllocator = false;

  unsigned Status = 0; ///< a CompileFailureKind
  PassDisableFlags Disable = {};
};

/// Returns an LlcResult. A failed check leaves through the caller's recovery point.
uint32_t compile(CompileJob &Job);

/// The same, but a shader is refused for its registers only when both allocators give up. What the
/// module's lists say about constants is there in either case.
uint32_t compileWithEitherAllocator(CompileJob &Job);

/// The processor that the target machine is made for.
llvm::StringRef getDefaultCPU(llvm::StringRef TripleText);

} // namespace zgpu

#endif
