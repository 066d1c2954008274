#include "Backend/Target/ZGPUTargetMachine.h"
#include "Backend/Target/BackendSwitches.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/DirectOptions.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/TargetTriple.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/CodeGen/TargetLoweringObjectFileImpl.h"
#include "llvm/CodeGen/TargetPassConfig.h"

using namespace llvm;

namespace zgpu {

static StringRef getDataLayout(const TargetOptions &Options) {
  const std::string &Given = Options.MCOptions.ABIName;
  return Given.empty() ? "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n32"
                       : StringRef(Given);
}

ZGPUTargetMachine::ZGPUTargetMachine(const Target &T, const Triple &TT, StringRef CPU,
                                     StringRef Features, const TargetOptions &Options,
                                     Optional<Reloc::Model> RM, Optional<CodeModel::Model> CM,
                                     CodeGenOpt::Level Level, bool)
    : LLVMTargetMachine(T, getDataLayout(Options), TT, CPU, Features, Options,
                        RM.getValueOr(Reloc::Static), CM.getValueOr(CodeModel::Small), Level),
      Opts(std::make_unique<CompileOptions>()), Direct(std::make_unique<DirectOptions>()),
      Subtarget(*this), ObjectFile(std::make_unique<TargetLoweringObjectFileELF>()),
      Is64Bit(zgpu::TargetTriple(TT.str()).is64Bit()) {
  initAsmInfo();
  GivenOptions = this->Options;
}

ZGPUTargetMachine::~ZGPUTargetMachine() = default;

void ZGPUTargetMachine::reset() {
  *Records = ModuleRecords();
  *Opts = CompileOptions();
  *Direct = DirectOptions();
  Options = GivenOptions;
  MMI = nullptr;
  LIS = nullptr;
  OwnStatus = NoFailure;
  Status = &OwnStatus;
  Subtarget.reset();
}

void ZGPUTargetMachine::checkChipID(unsigned ID) const { Opts->checkChipID(ID); }
bool ZGPUTargetMachine::usesPGPRs() const { return Opts->EnableVGPR || Opts->EnableBGPR; }

MachineFunction *ZGPUTargetMachine::getMachineFunction(const Function &F) const {
  return MMI ? MMI->getMachineFunction(F) : nullptr;
}

bool needsPreRASSADestruction(const MachineFunction &MF) {
  return BackendSwitch::ForceRA == GreedyAllocator ||
         getTargetMachine(MF).getCompileOptions().PreRASSADestruction;
}

const ZGPUSubtarget *ZGPUTargetMachine::getSubtargetImpl(const Function &) const {
  return &Subtarget;
}
const ZGPUInstrInfo *ZGPUTargetMachine::getInstrInfo() const { return Subtarget.getInstrInfo(); }
const ZGPURegisterInfo *ZGPUTargetMachine::getRegisterInfo() const {
  return Subtarget.getRegisterInfo();
}

TargetPassConfig *ZGPUTargetMachine::createPassConfig(legacy::PassManagerBase &PM) {
  return new TargetPassConfig(*this, PM);
}

TargetLoweringObjectFile *ZGPUTargetMachine::getObjFileLowering() const { return ObjectFile.get(); }

//===----------------------------------------------------------------------===//
// .mir files
//===----------------------------------------------------------------------===//

yaml::MachineFunctionInfo *ZGPUTargetMachine::createDefaultFuncInfoYAML() const {
  return new ZGPUMachineFunctionInfoYAML;
}

yaml::MachineFunctionInfo *
ZGPUTargetMachine::convertFuncInfoToYAML(const MachineFunction &MF) const {
  if (auto *Info = MF.getInfo<ZGPUMachineFunctionInfo>())
    return new ZGPUMachineFunctionInfoYAML(*Info);
  return new ZGPUMachineFunctionInfoYAML;
}

bool ZGPUTargetMachine::parseMachineFunctionInfo(const yaml::MachineFunctionInfo &Info,
                                                 PerFunctionMIParsingState &PFS,
                                                 SMDiagnostic &Error, SMRange &SourceRange) const {
  return static_cast<const ZGPUMachineFunctionInfoYAML &>(Info).read(PFS, Error, SourceRange);
}

} // namespace zgpu
