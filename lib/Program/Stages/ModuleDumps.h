//===- ModuleDumps.h - Modules for those who look for a fault -------------===//

#ifndef ZCC_PROGRAM_STAGES_MODULEDUMPS_H
#define ZCC_PROGRAM_STAGES_MODULEDUMPS_H

#include "llvm/ADT/StringRef.h"
#include <string>

namespace llvm {
class Module;
}

namespace zcc {

class CompilerContext;
struct CompileData;
struct StageSymbolTable;

/// Bits of the option ShaderDumpFlags that the steps of a compile ask for.
namespace DumpFlag {
enum : uint32_t {
  Source = 1 << 0,
  Modules = 1 << 2, ///< text and bitcode of modules
  Objects = 1 << 4, ///< shader objects as files
  CompleteBinary = 1 << 5,
  Captures = 1 << 7,    ///< what transform feedback writes
  Records = 1 << 10,    ///< the answers to the driver's questions
  Options = 1 << 13,    ///< those of compiles and links
  LinkResult = 1 << 15, ///< this one and all above
  Registers = 0x80000,
  AnyText = 0x56C00 ///< whatever has the version of the compiler in front
};
}

/// What a stage is called in modules and files: the name that the driver gave it, or its checksum
/// and kind, "1f2e_vs".
std::string getStageShaderName(const CompileData &Data, uint32_t Stage);

/// Writes the module to a file that has the module's name with Suffix. A file that can't be written
/// is passed over.
void dumpModuleBitcode(const llvm::Module &M, llvm::StringRef Suffix);
/// "-opt-repeat3.bc" for the step "-opt" of the third repeat.
std::string getDumpSuffix(const CompileData &Data, llvm::StringRef Step);

void dumpModuleText(const llvm::Module &M, CompilerContext &Context);
/// The same under a heading with the stage and what has just happened.
void dumpStageModule(const llvm::Module &M, const StageSymbolTable &Symbols, uint32_t ShaderType,
                     bool IsBinning, llvm::StringRef Title, CompilerContext &Context);

} // namespace zcc

#endif
