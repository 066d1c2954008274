//===- PassRunner.h - The only way to run LLVM's passes -------------------===//
//
// LLVM's passes know nothing of the GPU. What they must respect reaches them here:
// the IDs and attributes of our intrinsics, the cost model, the address spaces.
//
//   GpuPassManager PM;
//   PM.add(createGVNPass());
//   runPasses(PM, M);
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_PASSRUNNER_H
#define ZGPU_OPTIMIZER_GENERIC_PASSRUNNER_H

#include "llvm/IR/LegacyPassManager.h"

namespace zgpu {

/// A pass manager that begins with the GPU's analyses. It leaves out the passes that the option
/// `turn-off` names, times the others when the compile asks for it, and keeps marks on instructions
/// that LLVM's passes would lose.
class GpuPassManager : public llvm::legacy::PassManager {
public:
  GpuPassManager();
  /// Is a manager of today the same as one of tomorrow? Timers and what `turn-off` names belong to
  /// one compile.
  static bool isLasting();
  void add(llvm::Pass *P) override;

private:
  llvm::PassKind LastKind = llvm::PT_Module;
  bool CanFollowValues = false; ///< ScalarEvolution, since nothing has changed behind CarriedValues
};

/// Adds what every pass manager of ours begins with; for managers of another class.
void addGpuAnalyses(llvm::legacy::PassManagerBase &PM);

/// Runs PM on M. Returns true when M has changed. A failed check or an error that a pass reports
/// ends the compile.
bool runPasses(llvm::legacy::PassManager &PM, llvm::Module &M);
/// The same for function passes, which see the functions in this order.
bool runPasses(llvm::legacy::FunctionPassManager &PM, llvm::Module &M,
               llvm::ArrayRef<llvm::Function *> Order);

} // namespace zgpu

#endif
