//===- ZGPUTarget.cpp - Registration of the target and its MC layer -------===//

#include "Backend/Target/Description/ZGPUTarget.h"
#include "Backend/Target/Description/ZGPUAsmParser.h"
#include "Backend/Target/Description/ZGPUInstPrinter.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Description/ZGPUMCObject.h"
#include "Backend/Target/Description/ZGPUSubtarget.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/TargetTriple.h"
#include "llvm/MC/MCAsmInfo.h"
#include "llvm/MC/MCInstrInfo.h"
#include "llvm/MC/MCSubtargetInfo.h"
#include <mutex>

using namespace llvm;

namespace zgpu {

namespace {

struct ZGPUMCAsmInfo : MCAsmInfo {
  explicit ZGPUMCAsmInfo(const Triple &TT) {
    CodePointerSize = TargetTriple(TT.str()).is64Bit() ? 8 : 4;
    CommentString = ";";
    PrivateLabelPrefix = ".L";
    Code16Directive = ".code\t16";
    Code32Directive = ".code\t32";
    WeakRefDirective = "\t.weak\t";
    Data64bitsDirective = nullptr;
    AlignmentIsInBytes = false;
  }
};

} // namespace

static void registerTarget(Target &T, const char *Name, const char *Description) {
  TargetRegistry::RegisterTarget(T, Name, Description, "ZGPU",
                                 [](Triple::ArchType) { return false; });
  TargetRegistry::RegisterMCAsmInfo(
      T, [](const MCRegisterInfo &, const Triple &TT, const MCTargetOptions &) -> MCAsmInfo * {
        return new ZGPUMCAsmInfo(TT);
      });
  TargetRegistry::RegisterMCInstrInfo(T, createZGPUMCInstrInfo);
  TargetRegistry::RegisterMCRegInfo(T, [](const Triple &) {
    auto *Info = new MCRegisterInfo;
    InitZGPUMCRegisterInfo(Info, ZGPU::HW_WIID);
    return Info;
  });
  TargetRegistry::RegisterMCSubtargetInfo(T, [](const Triple &TT, StringRef CPU, StringRef FS) {
    return new MCSubtargetInfo(TT, CPU, CPU, FS, getSubtargetFeatures(), getProcessors(), nullptr,
                               nullptr, nullptr, nullptr, nullptr, nullptr);
  });
  TargetRegistry::RegisterMCInstPrinter(
      T,
      [](const Triple &, unsigned SyntaxVariant, const MCAsmInfo &MAI, const MCInstrInfo &MII,
         const MCRegisterInfo &MRI) -> MCInstPrinter * {
        return SyntaxVariant ? nullptr : new ZGPUInstPrinter(MAI, MII, MRI);
      });
  TargetRegistry::RegisterMCAsmParser(T, createZGPUAsmParser);
  TargetRegistry::RegisterMCCodeEmitter(T, createZGPUMCCodeEmitter);
  TargetRegistry::RegisterMCAsmBackend(T, createZGPUAsmBackend);
  RegisterTargetMachine<ZGPUTargetMachine> Machine(T);
}

const Target *findZGPUTarget(StringRef TripleText) {
  static Target ZGPU, ZGPU64;
  static std::once_flag Once;
  std::call_once(Once, [] {
    registerTarget(ZGPU, "zgpu", "Zgpu");
    registerTarget(ZGPU64, "zgpu_64", "ZGPU64");
  });
  TargetTriple Triple(TripleText);
  if (!Triple.isGPU())
    return nullptr;
  return Triple.is64Bit() ? &ZGPU64 : &ZGPU;
}

} // namespace zgpu
