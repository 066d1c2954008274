#ifndef ZGPU_OPTIMIZER_GENERIC_CONVERSIONFOLDING_H
#define ZGPU_OPTIMIZER_GENERIC_CONVERSIONFOLDING_H

namespace llvm {
class FunctionPass;
}

namespace zgpu {

/// Rounds and clamps while it converts. In modules that allow it, detours through half precision
/// go.
llvm::FunctionPass *createConversionFoldingPass();

} // namespace zgpu

#endif
