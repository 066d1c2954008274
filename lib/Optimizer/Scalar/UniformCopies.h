//===- UniformCopies.h - Uniforms are read where they are -----------------===//

#ifndef ZGPU_OPTIMIZER_SCALAR_UNIFORMCOPIES_H
#define ZGPU_OPTIMIZER_SCALAR_UNIFORMCOPIES_H

#include "llvm/ADT/SmallSet.h"
#include "llvm/IR/Instructions.h"

namespace zgpu {

/// Reads the uniform that all of Variable is a copy of. Uniforms are their address spaces, Seen how
/// many elements the function's variables have cost so far.
bool replaceByUniform(llvm::AllocaInst &Variable, const llvm::SmallSet<unsigned, 8> &Uniforms,
                      unsigned &Seen);

} // namespace zgpu

#endif
