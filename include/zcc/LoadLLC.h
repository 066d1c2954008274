//===- LoadLLC.h - The door to the code generator -------------------------===//
//
//   LlcInterface LLC;
//   LoadLLC(&LLC);
//   LlcOptions *Options = LLC.createCompiler("q100v1");
//   uint32_t ChipId = 0x51010000;
//   LLC.setCompilerOption(Options, LlcOption::ChipID, &ChipId);
//   uint32_t Result = LLC.compileModule(Options, Module, nullptr, &Object, &Size, nullptr, 0);
//   LLC.destroyCompiler(Options);
//
// Whoever gets an object frees it with delete[].
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_LOADLLC_H
#define ZCC_LOADLLC_H

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>

namespace llvm {
class LLVMContext;
class Module;
} // namespace llvm

namespace zgpu {

struct LlcOptions;

/// The numbers of the options.
namespace LlcOption {
enum Number : uint32_t {
#define OPTION(Number, Type, Name, Default) Name = Number,
#include "zcc/DirectOptions.def"
#include "zcc/LlcOptions.def"
};
} // namespace LlcOption

/// What the two compile entries return. Each failure also writes a line to the message stream.
enum LlcResult : uint32_t {
  LlcSuccess = 0,
  LlcNoTarget = 1,
  LlcBadOptLevel = 2,
  LlcUnreadable = 3,
  LlcInvalidInstructions = 4,
  LlcFailedCheck = 5,
  LlcOutOfRegisters = 6,
  LlcUnsupportedInstructions = 7
};

/// Gives memory for assembly text.
using LlcAllocate = void *(*)(uint32_t Bytes);

/// The order of the entries is the interface.
struct LlcInterface {
  /// Takes a triple or the name of a chip.
  LlcOptions *(*createCompiler)(const char *TargetTriple);
  void (*destroyCompiler)(LlcOptions *Options);
  /// Allocate may be null unless assembly text is asked for. Both last arguments are handed on.
  uint32_t (*compileModule)(LlcOptions *Options, llvm::Module *M, LlcAllocate Allocate,
                            char **Object, uint32_t *ObjectSize, void *EmissionState,
                            uint64_t LiteralArgument);
  /// Takes bitcode or text. Values gets how many constants the shader uses, by their names.
  uint32_t (*compileIRBuffer)(LlcOptions *Options, const char *Bytes, size_t Count, char **Object,
                              uint32_t *ObjectSize, std::map<std::string, uint64_t> *Values,
                              uint64_t LiteralArgument);
  /// Returns 0 for an unknown number. Value points to the option's value: a byte, a uint32_t or a
  /// std::string; for a stream and for LLVM's option strings it is the pointer to store.
  uint32_t (*setCompilerOption)(LlcOptions *Options, uint32_t Number, const void *Value);
  /// Odd: modules are taken in memory.
  uint32_t (*getInterfaceVersion)();
  /// For callers that use LLVM with our rules for floats outside of a compile. A compile makes its
  /// module's context the thread's own, and gives the former one back.
  void (*setThreadContext)(llvm::LLVMContext *Context);
};

} // namespace zgpu

/// Fills the table. Returns 0.
extern "C" uint32_t LoadLLC(zgpu::LlcInterface *Table);

#endif
