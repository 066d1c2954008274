//===- PlainGVN.h - Value numbering without partial redundancies ----------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_PLAINGVN_H
#define ZGPU_OPTIMIZER_GENERIC_PLAINGVN_H

namespace llvm {
class FunctionPass;
}

namespace zgpu {

/// LLVM's `gvn`, but it only removes what is redundant on every path. Nothing is computed earlier
/// than before, so no value lives longer in registers.
llvm::FunctionPass *createPlainGVNPass();

} // namespace zgpu

#endif
