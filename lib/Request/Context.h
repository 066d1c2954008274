//===- Context.h - What a driver keeps between its requests ---------------===//
//
// A driver makes a context once and compiles with it. It holds the driver's callbacks and settings,
// the LLVM context of its thread, and the state of the graphics front ends. One thread at a time
// uses it.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_REQUEST_CONTEXT_H
#define ZCC_REQUEST_CONTEXT_H

#include "Foundation/Entry.h"
#include "Foundation/KeptWork.h"
#include "Request/CompileData.h"
#include "zcc/Requests.h"
#include "llvm/ADT/Twine.h"
#include "llvm/IR/LLVMContext.h"
#include <atomic>
#include <memory>
#include <string>
#include <vector>

namespace zcc {

class InputStructureBindings;

/// The driver's settings, by the names that they have in zcc/ContextOptions.def.
struct ContextOptions {
#define CONTEXT_OPTION(Tag, Name, Kind, Type, Handling, ...) ZCC_CONTEXT_##Handling(Type, Name)
#define ZCC_CONTEXT_Stored(Type, Name) zgpu::DriverValue<Type> Name = {};
#define ZCC_CONTEXT_Special(Type, Name)
#define ZCC_CONTEXT_Unknown(Type, Name)
#include "zcc/ContextOptions.def"
#undef ZCC_CONTEXT_Stored
#undef ZCC_CONTEXT_Special
#undef ZCC_CONTEXT_Unknown
};

/// The only version query whose answer depends on the chip.
constexpr uint32_t MaxShaderCountQuery = 4;

/// Records of the compile log that wait to be sent. All have one type.
struct LogBuffer {
  uint32_t type = 0;
  bool isText = false;
  std::string bytes;
  uint32_t flushCount = 0;
  bool isCancelled = false; ///< by the driver's answer: the running request fails
};

namespace ZGPUCompiler {

struct Context : ContextOptions {
  Context();
  ~Context();

  InstrumentationMasks instrumentation;
  /// Questions that only the finished context can answer.
  std::vector<const VersionQuery *> deferredQueries;

  /// Modules live in it. Made when a thread is bound, deleted after most requests.
  std::unique_ptr<llvm::LLVMContext> llvmContext;
  /// Null in a context without InputStructureLayouts.
  std::unique_ptr<InputStructureBindings> structureBindings;
  /// Null in a context without EnableRODezaSupport.
  std::unique_ptr<CompilerContext> compilerContext;
  /// The running request.
  std::atomic<CompileData *> compile = nullptr;

  bool destroying = false;
  /// The thread that sets it has the context for itself.
  std::atomic<bool> bound = false;
  /// The list of options is printed once.
  bool optionsListed = false;

  LogBuffer log;
  uint64_t id = 0; ///< in the log
  uint32_t compileCount = 0;

  /// The lists that are being read, from the outermost on.
  llvm::SmallVector<const void *, 8> openOptions;

  /// For the next request.
  zgpu::KeptWork kept;

  /// Blocks that the driver has given to the running request, as its callbacks name them. Some are
  /// in answers that the driver has already.
  struct GivenBlock {
    void *address;
    uint32_t kind;
    uint64_t allocation;
  };
  std::vector<GivenBlock> givenBlocks;
  bool lacksMemory = false; ///< the driver had none for the running request

  /// Memory of the driver's for the running request. Null when it has none, or no callback.
  void *allocate(uint64_t Size, uint32_t Kind, const void *Source, uint64_t &Allocation);
  void release(uint32_t Kind, uint64_t Allocation);
  /// Gives back what a record tells of, if the running request has filled it, and empties it.
  void takeBack(OutputRecord *Output);
  /// Nothing that the running request has got stays with the driver.
  void releaseAll();

  /// Memory for settings that came as text.
  llvm::BumpPtrAllocator arena;

  /// A message to the driver. The text ends with a line break.
  void print(const llvm::Twine &Text) const;
};

} // namespace ZGPUCompiler

/// The calling thread's context, or null.
ZGPUCompiler::Context *getCurrentContext();
void setCurrentContext(ZGPUCompiler::Context *Context);

} // namespace zcc

#endif
