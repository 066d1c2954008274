//===- ModuleDumps.cpp - Modules for those who look for a fault -----------===//

#include "Program/Stages/ModuleDumps.h"
#include "Foundation/IRText.h"
#include "Request/CompilerContext.h"
#include "Symbols/DriverSymbols.h"
#include "Symbols/SymbolListing.h"
#include "llvm/Bitcode/BitcodeWriter.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

namespace zcc {

std::string getStageShaderName(const CompileData &Data, uint32_t Stage) {
  static constexpr const char *Suffixes[NumStages] = {"vs", "tcs", "tes", "gs", "fs",
                                                      "cs", "as",  "ms",  "mfs"};
  assert(Stage < NumStages && "unknown shader stage");
  const StageOptions &Options = Data.stages[Stage];
  if (Options.ShaderName)
    return Options.ShaderName;
  return utohexstr(Options.ShaderCRC, /*LowerCase=*/true) + "_" + Suffixes[Stage];
}

void dumpModuleBitcode(const Module &M, StringRef Suffix) {
  std::error_code Problem;
  raw_fd_ostream File(M.getModuleIdentifier() + Suffix.str(), Problem);
  if (Problem)
    return;
  WriteBitcodeToFile(M, File);
  File.close();
  File.clear_error();
}

std::string getDumpSuffix(const CompileData &Data, StringRef Step) {
  std::string Suffix = Step.str();
  if (Data.RepeatIndex)
    Suffix += "-repeat" + std::to_string(Data.RepeatIndex);
  return Suffix + ".bc";
}

void dumpModuleText(const Module &M, CompilerContext &Context) {
  std::string Text;
  raw_string_ostream Stream(Text);
  zgpu::printModule(M, Stream);
  Context.dumpString(Text.c_str());
}

void dumpStageModule(const Module &M, const StageSymbolTable &Symbols, uint32_t ShaderType,
                     bool IsBinning, StringRef Title, CompilerContext &Context) {
  std::string Text = std::string("============ ") + getShaderStageName(ShaderType) +
                     (IsBinning ? " Binning" : "") + " Shader ============\n";
  if (!Title.empty())
    Text += ("============ " + Title + " ============\n").str();
  raw_string_ostream Stream(Text);
  zgpu::printModule(M, Stream);
  dumpGlslSymbols(Symbols, [&](StringRef Line) { Stream << Line << '\n'; });
  Context.dumpString(Stream.str().c_str());
}

} // namespace zcc
