//===- CompileForTest.cpp - From a module's text to its shader object -----===//

#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/TargetTriple.h"
#include "Launch.h"
#include "zcc/LoadLLC.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Support/SourceMgr.h"

using namespace llvm;

namespace zgpu::execution {

void verifyMachineCode() {
  static bool IsOn = false;
  if (std::exchange(IsOn, true)) // LLVM takes each option once
    return;
  for (const char *Name : {"verify-machineinstrs", "mirverifier", "verify-rounds", "verify-owners"})
    if (cl::getRegisteredOptions()[Name]->addOccurrence(0, Name, "true"))
      report_fatal_error("a verifier can't be switched on");
}

bool setSwitch(StringRef Text) {
  auto [Name, Value] = Text.split('=');
  cl::Option *Option = cl::getRegisteredOptions().lookup(Name);
  return Option && !Option->addOccurrence(0, Name, Value);
}

std::string compileForTest(StringRef Source, StringRef File, const CompileRequest &Request,
                           std::string &Problem) {
  LLVMContext Context;
  ext(Context);
  SMDiagnostic Finding;
  std::unique_ptr<Module> M = parseAssembly(MemoryBufferRef(Source, File), Finding, Context);
  if (!M) {
    Problem = "line " + std::to_string(Finding.getLineNo()) + ": " + Finding.getMessage().str();
    return "";
  }
  restoreIntrinsicAttributes(*M);
  const GpuCapabilities *Chip =
      findChip(Request.Chip.empty() ? StringRef(M->getTargetTriple()) : StringRef(Request.Chip));
  if (!Chip) {
    Problem = Request.Chip.empty() ? "its target triple names no chip; --chip NAME does"
                                   : "there is no chip " + Request.Chip;
    return "";
  }
  const bool HasWidePointers = TargetTriple(M->getTargetTriple()).is64Bit();
  M->setTargetTriple(makeTargetTriple(Chip->getChipId(), HasWidePointers));
  setTargetTriple(Context, M->getTargetTriple());

  LlcInterface LLC;
  LoadLLC(&LLC);
  raw_string_ostream Stream(Problem);
  LlcOptions *Options = LLC.createCompiler(M->getTargetTriple().c_str());
  const uint32_t Id = Chip->getChipId(), Level = Request.OptLevel;
  const uint8_t On = 1;
  LLC.setCompilerOption(Options, LlcOption::ChipID, &Id);
  LLC.setCompilerOption(Options, LlcOption::ValidateInstructions, &On);
  LLC.setCompilerOption(Options, LlcOption::OptLevel, &Level);
  LLC.setCompilerOption(Options, LlcOption::MessageStream, &Stream);
  LLC.setCompilerOption(Options, LlcOption::Quiet, &On);
  for (auto &More : {readTestCase(Source).Options, Request.Options})
    for (auto &[Number, Value] : More)
      LLC.setCompilerOption(Options, Number, &Value);
  char *Object = nullptr;
  uint32_t Size = 0;
  const uint32_t Result = LLC.compileModule(Options, M.get(), nullptr, &Object, &Size, nullptr, 0);
  LLC.destroyCompiler(Options);
  std::unique_ptr<char[]> Owner(Object);
  if (Result != LlcSuccess)
    Stream << " (result " << Result << ')';
  return Result == LlcSuccess ? std::string(Object, Size) : "";
}

} // namespace zgpu::execution
