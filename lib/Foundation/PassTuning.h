//===- PassTuning.h - Settings of LLVM's passes that belong to a module ---===//
//
// Some settings depend on the shader. They are flags of the module, so that each
// pass sees them, in whichever pass manager it runs. Setting one again replaces it.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_PASSTUNING_H
#define ZGPU_FOUNDATION_PASSTUNING_H

#include "Foundation/ModuleNames.h"
#include "llvm/ADT/Optional.h"
#include "llvm/ADT/StringRef.h"

namespace llvm {
class Module;
}

namespace zgpu {

/// Names of the flags.
namespace PassTuning {
constexpr llvm::StringLiteral IfConvertThreshold = ModuleName::SimplifycfgIfconvertThreshold;
constexpr llvm::StringLiteral IfConvertThresholdUniform =
    ModuleName::SimplifycfgIfconvertThresholdUniform;
constexpr llvm::StringLiteral IfConvertShuffleCost =
    ModuleName::SimplifycfgIfconvertShufflevectorCost;
constexpr llvm::StringLiteral SupportExtraInstr = ModuleName::SimplifycfgSupportExtraInstr;
constexpr llvm::StringLiteral MaxIterations = ModuleName::InstcombineMaxIterations;
constexpr llvm::StringLiteral DisableFortifiedCalls =
    ModuleName::InstcombineDisableFortifiedLibCalls;
constexpr llvm::StringLiteral VectorizeScalarStores = ModuleName::InstcombineVectorizeScalarStores;
constexpr llvm::StringLiteral UnrollFactor = ModuleName::LoopunrollUnrollFactor;
constexpr llvm::StringLiteral UnrollThreshold = ModuleName::LoopunrollUnrollThreshold;
constexpr llvm::StringLiteral HasAggregateAlloca = ModuleName::ScalarreplHasAggreAlloca;
} // namespace PassTuning

/// The value of a flag, when the module has it. A value that is no integer fails a check.
llvm::Optional<unsigned> getTuningFlag(const llvm::Module &M, llvm::StringRef Name);

/// How much if-conversion may cost, for branches in general and for uniform ones.
void setSimplifyCFGFlags(llvm::Module &M, unsigned Threshold, unsigned ExtraInstructions,
                         unsigned UniformThreshold);
/// With 0 iterations the combiner keeps its own limit.
void setInstCombineFlags(llvm::Module &M, unsigned MaxIterations, unsigned DisableFortifiedCalls);

/// How many copies a loop's rounds get. Numbers between these stand for themselves.
namespace UnrollFactor {
enum : unsigned { CompilerDecides = 0, NoUnrolling = 1, FullUnrolling = 31 };
/// Whoever makes copies on his own must not do so then.
constexpr bool limitsCopies(unsigned Factor) {
  return Factor != CompilerDecides && Factor < FullUnrolling;
}
} // namespace UnrollFactor
void setLoopUnrollFactor(llvm::Module &M, unsigned Factor);
unsigned getLoopUnrollFactor(const llvm::Module &M);

/// Has the module variables of structure or array type on its stack?
void setScalarReplHasAggregateAlloca(llvm::Module &M, unsigned Value);
bool hasAggregateAlloca(const llvm::Module &M);

} // namespace zgpu

#endif
