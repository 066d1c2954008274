//===- PassTuning.h - Settings of LLVM's passes that belong to a module ---===//
//
// Some settings depend on the shader. They are flags of the module, so that each
// pass sees them, in whichever pass manager it runs. Setting one again replaces it.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_PASSTUNING_H
#define ZGPU_FOUNDATION_PASSTUNING_H

#include "llvm/ADT/Optional.h"
#include "llvm/ADT/StringRef.h"

namespace llvm {
class Module;
}

namespace zgpu {

/// Names of the flags.
namespace PassTuning {
constexpr llvm::StringLiteral IfConvertThreshold = "simplifycfg.ifconvert.threshold";
constexpr llvm::StringLiteral IfConvertThresholdUniform = "simplifycfg.ifconvert.threshold.uniform";
constexpr llvm::StringLiteral SupportExtraInstr = "simplifycfg.support.extra.instr";
constexpr llvm::StringLiteral MaxIterations = "instcombine.max.iterations";
constexpr llvm::StringLiteral DisableFortifiedCalls = "instcombine.disable.fortified.lib.calls";
constexpr llvm::StringLiteral VectorizeScalarStores = "instcombine.vectorize.scalar.stores";
constexpr llvm::StringLiteral UnrollFactor = "loopunroll.unroll.factor";
constexpr llvm::StringLiteral UnrollThreshold = "loopunroll.unroll.threshold";
constexpr llvm::StringLiteral HasAggregateAlloca = "scalarrepl.has.aggre.alloca";
} // namespace PassTuning

/// The value of a flag, when the module has it. A value that is no integer fails a check.
llvm::Optional<unsigned> getTuningFlag(const llvm::Module &M, llvm::StringRef Name);

/// How much if-conversion may cost, for branches in general and for uniform ones.
void setSimplifyCFGFlags(llvm::Module &M, unsigned Threshold, unsigned ExtraInstructions,
                         unsigned UniformThreshold);
/// With 0 iterations the combiner keeps its own limit.
void setInstCombineFlags(llvm::Module &M, unsigned MaxIterations, unsigned DisableFortifiedCalls);
/// 0: the compiler decides, 1: no unrolling, 2 to 30: so many copies, 31: full unrolling.
void setLoopUnrollFactor(llvm::Module &M, unsigned Factor);

/// Has the module variables of structure or array type on its stack?
void setScalarReplHasAggregateAlloca(llvm::Module &M, unsigned Value);
bool hasAggregateAlloca(const llvm::Module &M);

} // namespace zgpu

#endif
