#ifndef ZGPU_OPTIMIZER_GENERIC_IFCONVERSION_H
#define ZGPU_OPTIMIZER_GENERIC_IFCONVERSION_H

namespace llvm {
class FunctionPass;
}

namespace zgpu {

/// Short ways of a branch become selects.
llvm::FunctionPass *createIfConversionPass();

} // namespace zgpu

#endif
