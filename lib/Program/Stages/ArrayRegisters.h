//===- ArrayRegisters.h - How many registers may arrays take? -------------===//

#ifndef ZCC_PROGRAM_STAGES_ARRAYREGISTERS_H
#define ZCC_PROGRAM_STAGES_ARRAYREGISTERS_H

namespace llvm {
class Module;
}

namespace zcc {

struct StageOptions;

/// Where the driver leaves few registers, arrays share one half of those that the code generator
/// doesn't need itself. The other half is for their copies and for all other values. Where a large
/// work group waits at barriers, there are enough for arrays that fit into them at all. 0 stands
/// for the usual number, also where the code generator ignores a limit that is too small.
unsigned getArrayRegisters(const StageOptions &Options, const llvm::Module &M);

} // namespace zcc

#endif
