//===- OneHotSums.h - Sums that pick one of their values ------------------===//

#ifndef ZGPU_OPTIMIZER_PIPELINE_ONEHOTSUMS_H
#define ZGPU_OPTIMIZER_PIPELINE_ONEHOTSUMS_H

namespace llvm {
class Function;
}

namespace zgpu {

class LazyUniformityAnalysis;

/// Rewrites `x * E0[i] + y * E1[i] + ...` with unit vectors E0, E1 ... as `{x, y, ...}[i]`.
bool selectOneHotSums(llvm::Function &F, LazyUniformityAnalysis &Uniformity);

} // namespace zgpu

#endif
