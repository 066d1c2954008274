//===- SplitArrayOfStruct.h - An array for each member ----------------------===//

#ifndef ZGPU_OPTIMIZER_SCALAR_SPLITARRAYOFSTRUCT_H
#define ZGPU_OPTIMIZER_SCALAR_SPLITARRAYOFSTRUCT_H

namespace llvm {
class FunctionPass;
} // namespace llvm

namespace zgpu {

/// A local array of structures becomes an array for each member. Run it in front of those that take
/// arrays out of memory.
llvm::FunctionPass *createSplitArrayOfStructPass();

} // namespace zgpu

#endif
