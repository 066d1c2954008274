//===- ZGPUPassConfig.h - The passes of the full pipeline, in order -------===//

#ifndef ZGPU_BACKEND_CODEGEN_ZGPUPASSCONFIG_H
#define ZGPU_BACKEND_CODEGEN_ZGPUPASSCONFIG_H

#include "Backend/Machine/MachineRoundsCheck.h"
#include "llvm/CodeGen/TargetPassConfig.h"

namespace zgpu {

class ZGPUTargetMachine;

/// Nothing is inherited from LLVM's own list: each function here says all that runs in its part of
/// the pipeline.
class ZGPUPassConfig : public llvm::TargetPassConfig {
public:
  ZGPUPassConfig(ZGPUTargetMachine &TM, llvm::legacy::PassManagerBase &PM);

  /// Adds everything from IR to machine code that is ready for the encoder.
  virtual void addAllPasses();

  void addIRPasses() override;
  void addISelPrepare() override;
  bool addPreISel() override;
  bool addInstSelector() override;
  void addMachinePasses() override;
  void addMachineSSAOptimization() override;
  void addPreRegAlloc() override;
  void addOptimizedRegAlloc() override;
  void addPostRegAlloc() override;
  void addMachineLateOptimization() override;
  void addBlockPlacement() override;
  void addPreEmitPass() override;
  llvm::FunctionPass *createTargetRegisterAllocator(bool Optimized) override;

protected:
  void addPrintOfInput();
  /// Behind them it's known that a shader stays with what belongs to it.
  void addIndexLimits();
  bool isOptimizing() const { return getOptLevel() != llvm::CodeGenOpt::None; }

  /// Like LLVM's functions of this name. Behind each pass on machine code they add LLVM's verifier,
  /// which runs with -verify-machineinstrs, and with -mirverifier a check of kept analyses.
  llvm::AnalysisID addPass(llvm::AnalysisID ID);
  void addPass(llvm::Pass *P);
  void addChecks(llvm::StringRef PassName);
  /// Constants that the preamble writes have no definition on the way around it. LLVM's verifier
  /// refuses that until they are physical registers.
  bool isVerifiableInSSA() const;

  ZGPUTargetMachine &ZTM;
  bool IsIR = true;                        ///< until instructions are selected
  LoopsBy HasLoopsBy = LoopsBy::Selection; ///< in machine code, for the check of rounds
  bool IsVerifiable = false; ///< is there machine code behind the next pass that is added?
};

} // namespace zgpu

#endif
