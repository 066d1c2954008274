//===- PerViewConstants.h - Constants that differ between the views -------===//
//
// Vulkan drivers can put the small arrays of foveated rendering into registers. Reads of
// them then need no constant buffer:
//
//   load <2 x float>, &scales[%view]
//
// becomes elements 2 * %view and 2 * %view + 1 of all those registers.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_NAMEDPOINTERS_PERVIEWCONSTANTS_H
#define ZCC_PROGRAM_NAMEDPOINTERS_PERVIEWCONSTANTS_H

#include "Program/NamedPointers/LoweringState.h"

namespace zcc {

/// Replaces Load when Variable is such an array and lies in registers. Returns whether it does.
bool lowerPerViewConstant(LoweringState &State, llvm::LoadInst *Load,
                          const llvm::GlobalVariable *Variable);

} // namespace zcc

#endif
