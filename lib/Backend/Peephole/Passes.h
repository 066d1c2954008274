//===- Passes.h - The peephole passes -------------------------------------===//
//
// All run on code in SSA form. Rules.def says what each of them does.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_PEEPHOLE_PASSES_H
#define ZGPU_BACKEND_PEEPHOLE_PASSES_H

namespace llvm {
class FunctionPass;
} // namespace llvm

namespace zgpu {

/// Behind selection.
llvm::FunctionPass *createZGPUPeephole();
/// Right before the scheduler, and right behind it. Nobody can leave these two out.
llvm::FunctionPass *createZGPUPreSchedPeephole();
llvm::FunctionPass *createZGPUPostSchedPeephole();

} // namespace zgpu

#endif
