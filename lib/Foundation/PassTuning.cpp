/*
 * Stores settings of LLVM passes as 32-bit module flags and reads them back. The setters go
 * through setTuningFlag; the readers go through getTuningFlag, which tells a missing flag from a
 * stored 0. getLoopUnrollFactor and hasAggregateAlloca then put their own default in place of a
 * missing flag.
 */
#include "Foundation/PassTuning.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include <cassert>

using namespace llvm;

namespace zgpu {

static void setTuningFlag(Module &M, StringRef Name, unsigned Value) {
  auto *Constant = ConstantInt::get(Type::getInt32Ty(M.getContext()), Value);
  // With the Error behavior, linking two modules that hold different values for a flag fails
  // instead of picking one.
  M.setModuleFlag(Module::Error, Name, ConstantAsMetadata::get(Constant));
}

Optional<unsigned> getTuningFlag(const Module &M, StringRef Name) {
  if (Metadata *Flag = M.getModuleFlag(Name))
    return mdconst::extract<ConstantInt>(Flag)->getZExtValue();
  return None;
}

void setSimplifyCFGFlags(Module &M, unsigned Threshold, unsigned ExtraInstructions,
                         unsigned UniformThreshold) {
  setTuningFlag(M, PassTuning::IfConvertThreshold, Threshold);
  setTuningFlag(M, PassTuning::IfConvertThresholdUniform, UniformThreshold);
  // Only the lowest bit counts: 2 is stored as 0, 3 as 1.
  setTuningFlag(M, PassTuning::SupportExtraInstr, ExtraInstructions & 1);
}

void setInstCombineFlags(Module &M, unsigned MaxIterations, unsigned DisableFortifiedCalls) {
  setTuningFlag(M, PassTuning::MaxIterations, MaxIterations);
  setTuningFlag(M, PassTuning::DisableFortifiedCalls, DisableFortifiedCalls & 1);
}

void setLoopUnrollFactor(Module &M, unsigned Factor) {
  setTuningFlag(M, PassTuning::UnrollFactor, Factor);
}

unsigned getLoopUnrollFactor(const Module &M) {
  // A module without the flag reads as 0, just like one where CompilerDecides was set.
  return getTuningFlag(M, PassTuning::UnrollFactor).getValueOr(UnrollFactor::CompilerDecides);
}

void setScalarReplHasAggregateAlloca(Module &M, unsigned Value) {
  setTuningFlag(M, PassTuning::HasAggregateAlloca, Value);
}

bool hasAggregateAlloca(const Module &M) {
  return getTuningFlag(M, PassTuning::HasAggregateAlloca).getValueOr(0) != 0;
}

} // namespace zgpu
