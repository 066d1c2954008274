//===- CompilerContext.h - What the graphics front ends keep --------------===//
//
// Each driver context has one. It knows the chip's triples and data layouts, and the limits and
// extensions that the driver reports, and holds the memory pool, the built-in declarations and the
// modules of recent shaders. While a graphics request runs, it is attached to it.
//
// The steps of a compile are members, too: compileShader and linkProgram, and the export of what
// they made.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_REQUEST_COMPILERCONTEXT_H
#define ZCC_REQUEST_COMPILERCONTEXT_H

#include "Request/CompileData.h"
#include "Request/Context.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/StringRef.h"
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace zcc {

class MetadataContext;
class ModuleCache;
class PoolAllocator;

enum class ShaderLimit : unsigned {
#define SHADER_LIMIT(Name, ...) Name,
#include "zcc/ShaderLimits.def"
  Count
};

enum class ExtensionSwitch : unsigned {
#define EXTENSION_SWITCH(Name, ...) Name,
#include "zcc/ShaderLimits.def"
  Count
};

/// The name of a limit or an extension, by the id under which the driver is asked.
llvm::StringRef getShaderLimitName(uint32_t QueryId);

bool asksForInfoLog(const MetadataRequest &Request);

class CompilerContext {
public:
  explicit CompilerContext(ZGPUCompiler::Context *Context);
  ~CompilerContext();
  CompilerContext(const CompilerContext &) = delete;
  CompilerContext &operator=(const CompilerContext &) = delete;

  //===--------------------------------------------------------------------===//
  // The chip and the driver
  //===--------------------------------------------------------------------===//

  uint32_t getLimit(ShaderLimit Limit) const { return shaderLimits[unsigned(Limit)]; }
  /// All of them, by the numbers of ShaderLimit.
  llvm::ArrayRef<uint32_t> getShaderLimits() const { return shaderLimits; }
  bool isSupported(ExtensionSwitch Switch) const { return extensionSwitches[unsigned(Switch)]; }

  /// How many symbols of a category a stage may have, and all stages together.
  void getSymbolLimits(uint32_t SymbolKind, int32_t Stage, uint32_t &StageLimit,
                       uint32_t &CombinedLimit) const;

  const std::string &getTriple(bool Use64BitAddr) const { return triples[Use64BitAddr]; }
  const char *getDataLayoutString(bool Use64BitAddr, bool IsVulkan) const;

  /// A driver that has given no words supports everything.
  bool hasShaderCapability(uint32_t Bit) const;
  void addShaderCapabilityWords(const CSizedBuf &Words);

  /// Asks the driver. Returns false when it has no callback.
  bool queryShaderLimit(uint32_t QueryId, ShaderLimitQuery &Query);
  void refreshLimit(ShaderLimit Limit, uint32_t Default);
  void refreshMaxDrawBuffers();

  //===--------------------------------------------------------------------===//
  // Messages
  //===--------------------------------------------------------------------===//

  /// Goes to the driver, at once or with the buffer that collects dumps.
  void dumpString(const char *Text);
  /// Sends what the former buffer holds. Whoever installs one takes it away again.
  void setDumpBuffer(std::string *Buffer);
  /// Does the running request ask for the log?
  bool isInfoLogWanted() const;
  /// How many texts have gone to the driver.
  uint64_t getSentCount() const { return sentCount; }

  //===--------------------------------------------------------------------===//
  // The running request
  //===--------------------------------------------------------------------===//

  uint32_t attachCompile(CompileData *Data);
  uint32_t detachCompile(CompileData *Data);
  uint32_t detachCompileAndReleaseObjects(CompileData *Data);
  /// Drops a request whose memory ran out, with all that was made for it. Needs no memory.
  void abandonCompile();

  /// The steps of a request. 0 on success.
  uint32_t compileShader();
  /// A part of a link. GLSL needs a zero behind its text.
  uint32_t compileSourceToModule(bool IsSpirv = true);
  uint32_t loadShaderBinary();
  uint32_t linkProgram();
  uint32_t loadProgramBinary();
  uint32_t loadProgramLibrary();
  uint32_t linkProgramLibraries();

  /// Runs steps of the request. A failed check ends them with FailureCode, and the log gets it.
  uint32_t runSteps(uint32_t FailureCode, llvm::function_ref<uint32_t()> Steps);
  /// Code: the result of the steps. After a failure the log has a reason, whatever went wrong.
  void handOverLog(uint32_t Code);
  /// Hands over the log when somebody has asked for it and nobody has done so.
  void exportMetadata(MetadataContext *Metadata = nullptr);
  /// Hands over objects, statistics and the answers to all metadata requests.
  uint32_t exportResults(MetadataContext &Metadata);

  //===--------------------------------------------------------------------===//
  // State of the front ends
  //===--------------------------------------------------------------------===//

  ZGPUCompiler::Context *driverContext;
  CompileData *compile = nullptr;
  std::unique_ptr<PoolAllocator> pool;

  uint32_t shaderLimits[unsigned(ShaderLimit::Count)] = {};
  uint32_t extensionSwitches[unsigned(ExtensionSwitch::Count)] = {};

  /// Made by the first compile. Deleted by cleanups.
  ModuleCache *moduleCache = nullptr;
  /// Run before the context goes, in order.
  std::vector<std::function<void(CompilerContext &)>> cleanups;

  bool metadataExported = false;
  /// The latest message about memory and records, or what the code generator said when it failed.
  /// The log gets it when a request fails without a fault in its shaders.
  std::string problem;

private:
  void selectTarget(uint32_t ChipId);
  void initTargetAndLimits();
  void setDefaultLimits();
  void print(const char *Text);

  std::string triples[2];
  std::vector<uint32_t> capabilityWords;
  std::string *dumpBuffer = nullptr;
  uint64_t sentCount = 0;
};

} // namespace zcc

#endif
