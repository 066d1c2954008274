//===- ZGPUTargetMachine.h - One module on its way to the GPU -------------===//
//
// Every compile has a target machine for itself, which may be that of the compile before it, reset.
// It answers what LLVM asks, holds the compile's options, and has the records by which the passes
// of the back end hand on what they find out; ModuleRecords.h lists them.
//
// Passes get the machine as a constant. They write into its records and revise a few options, but
// change nothing else.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_ZGPUTARGETMACHINE_H
#define ZGPU_BACKEND_TARGET_ZGPUTARGETMACHINE_H

#include "Backend/Target/Description/ZGPUSubtarget.h"
#include "Backend/Target/ModuleRecords.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/Target/TargetMachine.h"
#include <memory>

namespace llvm {
class LiveIntervals;
class MachineModuleInfo;
} // namespace llvm

namespace zgpu {

struct CompileOptions;
struct DirectOptions;

/// Why the back end gave up, though it came to its end. The values are known to callers.
enum CompileFailureKind : unsigned {
  NoFailure = 0,
  OutOfRegisters = 1,
  TooManyResources = 4,
  UnsupportedInstructions = 5
};

class ZGPUTargetMachine final : public llvm::LLVMTargetMachine {
  const std::unique_ptr<ModuleRecords> Records = std::make_unique<ModuleRecords>();

public:
  /// The data layout is Options.MCOptions.ABIName, or a 32-bit default when that is empty.
  ZGPUTargetMachine(const llvm::Target &T, const llvm::Triple &TT, llvm::StringRef CPU,
                    llvm::StringRef Features, const llvm::TargetOptions &Options,
                    llvm::Optional<llvm::Reloc::Model> RM,
                    llvm::Optional<llvm::CodeModel::Model> CM, llvm::CodeGenOpt::Level Level,
                    bool JIT);
  ~ZGPUTargetMachine() override;
  /// Forgets the last module. That leaves a machine as it was made, for a small part of the work.
  void reset();

  FunctionRecords &Functions = Records->Functions;
  SymbolRegisters &Symbols = Records->Symbols;
  KernelArguments &Arguments = Records->Arguments;
  ConstRegisters &Constants = Records->Constants;
  GlobalPlaces &Globals = Records->Globals;
  InitialInstructions &Initial = Records->Initial;
  WaveModes &Waves = Records->Waves;
  ModuleFacts &Facts = Records->Facts;

  /// Who reads options includes their file, CompileOptions.h or DirectOptions.h.
  CompileOptions &getCompileOptions() const { return *Opts; }
  DirectOptions &getDirectOptions() const { return *Direct; }
  void checkChipID(unsigned ID) const;
  unsigned getRegAllocKind() const;
  bool is64Bit() const { return Is64Bit; }
  /// Whether registers lie in the private files, FPGPRRC and HPGPRRC.
  bool usesPGPRs() const;

  /// The status outlives a target machine that a failed check destroys, when its caller keeps it.
  void keepStatusIn(unsigned &Word) { Status = &Word; }
  void setCompileFailureKind(CompileFailureKind Kind) const { *Status = Kind; }

  /// The machine functions of the module; null before code generation.
  llvm::MachineModuleInfo *MMI = nullptr;
  llvm::MachineFunction *getMachineFunction(const llvm::Function &F) const;
  /// Set while the greedy allocator works, so that a failed check can free it.
  llvm::LiveIntervals *LIS = nullptr;

  const ZGPUSubtarget *getSubtargetImpl(const llvm::Function &) const override;
  const ZGPUSubtarget &getSubtarget() const { return Subtarget; }
  const ZGPUInstrInfo *getInstrInfo() const;
  const ZGPURegisterInfo *getRegisterInfo() const;
  llvm::TargetPassConfig *createPassConfig(llvm::legacy::PassManagerBase &PM) override;
  llvm::TargetLoweringObjectFile *getObjFileLowering() const override;
  llvm::yaml::MachineFunctionInfo *createDefaultFuncInfoYAML() const override;
  llvm::yaml::MachineFunctionInfo *
  convertFuncInfoToYAML(const llvm::MachineFunction &MF) const override;
  bool parseMachineFunctionInfo(const llvm::yaml::MachineFunctionInfo &,
                                llvm::PerFunctionMIParsingState &PFS, llvm::SMDiagnostic &Error,
                                llvm::SMRange &SourceRange) const override;

private:
  const std::unique_ptr<CompileOptions> Opts;
  const std::unique_ptr<DirectOptions> Direct;
  llvm::TargetOptions GivenOptions;
  ZGPUSubtarget Subtarget;
  std::unique_ptr<llvm::TargetLoweringObjectFile> ObjectFile;
  bool Is64Bit;
  unsigned OwnStatus = NoFailure;
  unsigned *Status = &OwnStatus;
};

/// The target machine that compiles MF.
inline const ZGPUTargetMachine &getTargetMachine(const llvm::MachineFunction &MF) {
  return static_cast<const ZGPUTargetMachine &>(MF.getTarget());
}

/// Whether machine code leaves SSA form before registers are allocated.
bool needsPreRASSADestruction(const llvm::MachineFunction &MF);

} // namespace zgpu

#endif
