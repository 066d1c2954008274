//===- UniformReads.h - Uniforms are values, not memory -------------------===//
//
// Nothing that a shader does changes a uniform. LLVM sees a load, though, and looks
// for a store that could have changed it: back to the function's start, for each load,
// which takes longer than all other work on a long shader with loops. So value numbering
// and the passes that move code out of loops see a call without memory instead:
//
//   %a = load float, float addrspace(8388608)* %p, align 4
//   %a = call float @read(float addrspace(8388608)* %p, i32 4)     ; readnone
//
// Loads with marks stay as they are, since calls are merged without regard to these.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_UNIFORMREADS_H
#define ZGPU_OPTIMIZER_GENERIC_UNIFORMREADS_H

namespace llvm {
class Function;
}

namespace zgpu {

bool turnUniformsToValues(llvm::Function &F);
bool turnValuesToUniforms(llvm::Function &F);

} // namespace zgpu

#endif
