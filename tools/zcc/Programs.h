//===- Programs.h - From shaders to a program -----------------------------===//

#ifndef ZCC_TOOL_PROGRAMS_H
#define ZCC_TOOL_PROGRAMS_H

#include "CommandLine.h"
#include "ShaderDriver.h"
#include "Variables.h"

namespace zgpu {

/// Is this a file with a shader, by its name?
bool isShaderFile(llvm::StringRef File);

/// The stage that a shader belongs to. A SPIR-V module says so itself; without an answer the file
/// isn't one that can be compiled.
uint32_t getShaderStage(const std::string &File, llvm::StringRef EntryPoint);

struct SpirvEntryPoint {
  std::string Name;
  uint32_t Model; ///< the stage, as SPIR-V numbers them
};
/// Those of a module, in its order.
std::vector<SpirvEntryPoint> getEntryPoints(llvm::StringRef Module);

/// Compiles a shader and prints what the compiler says about it. Returns false when it is refused.
bool checkShader(ShaderDriver &Driver, const ShaderSource &Shader);

/// A program that was built from files.
struct BuiltProgram : ProgramResult {
  std::vector<ShaderSource> Shaders;
};

/// Reads the shaders in these files. Returns false when that isn't possible; the reason has been
/// printed.
bool readShaders(llvm::ArrayRef<std::string> Files, llvm::StringRef EntryPoint,
                 std::vector<ShaderSource> &Shaders);

/// Compiles shaders and links them. Prints what the compiler says about them.
BuiltProgram buildProgram(ShaderDriver &Driver, std::vector<ShaderSource> Shaders, bool WantsBinary,
                          llvm::ArrayRef<zcc::MetadataRequest> Questions = {});

/// The same with the shaders in these files. Prints what the compiler says about them.
BuiltProgram buildProgram(ShaderDriver &Driver, llvm::ArrayRef<std::string> Files,
                          llvm::StringRef EntryPoint, bool WantsBinary,
                          llvm::ArrayRef<zcc::MetadataRequest> Questions = {});

/// The shader objects of a job, by stage. None when something is wrong; it has been printed.
std::map<uint32_t, std::string> makeStageObjects(const Job &Job, const CommandLine &Command);

/// Prints a program, or writes it.
bool finishProgram(const Job &Job, const BuiltProgram &Program, const VariableQuestion &Variables);

/// Writes a log behind those of other programs. When that isn't possible, prints why.
bool appendLog(const std::string &File, llvm::StringRef Log);

/// The chip that the command line names; without one it is of the newest line.
uint32_t getChipId(const CommandLine &Command);

/// The options of the command line as a text for the compiler.
std::string makeOptionText(const CommandLine &Command);

/// Compiles the shaders of a job and links them. Prints the program or writes it. Returns false
/// when that wasn't possible; the reason has been printed.
bool makeProgram(const Job &Job, const CommandLine &Command);

} // namespace zgpu

#endif
