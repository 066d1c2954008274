#ifndef ZGPU_OPTIMIZER_GENERIC_CONVERSIONFOLDING_H
#define ZGPU_OPTIMIZER_GENERIC_CONVERSIONFOLDING_H

namespace llvm {
class FunctionPass;
}

namespace zgpu {

/// Takes detours through half precision out, in modules that allow it.
llvm::FunctionPass *createConversionFoldingPass();

} // namespace zgpu

#endif
