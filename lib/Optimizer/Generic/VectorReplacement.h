//===- VectorReplacement.h - Arrays that live in registers ----------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_VECTORREPLACEMENT_H
#define ZGPU_OPTIMIZER_GENERIC_VECTORREPLACEMENT_H

namespace llvm {
class FunctionPass;
}

namespace zgpu {

/// Turns local arrays with run-time indices into vectors. Arrays of more than SizeLimit bytes stay
/// as they are, and with TablesOnly all but tables of constants.
llvm::FunctionPass *createVROAPass(unsigned SizeLimit = 65536, bool TablesOnly = false);

} // namespace zgpu

#endif
