//===- ShaderDriver.h - zcc in the part of a graphics driver --------------===//
//
// Sends shaders through the library's door as a driver would: a request for each shader, then one
// for the program. Everything else about a shader is the library's business.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_TOOL_SHADERDRIVER_H
#define ZCC_TOOL_SHADERDRIVER_H

#include "PipelineLayout.h"
#include "Replay.h"
#include "zcc/LoadZCC.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/Support/MemoryBuffer.h"
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace zgpu {

/// The stages in the order of the pipeline, by the driver's numbers.
namespace ShaderStage {
enum Number : uint32_t {
  Vertex,
  TessControl,
  TessEvaluation,
  Geometry,
  Fragment,
  Compute,
  Amplification,
  Mesh,
  MeshFragment, ///< in a program with a mesh shader
  None = ~0u
};
}

struct ShaderSource {
  std::string File;
  uint32_t Stage = ShaderStage::None;
  bool IsSpirv = false;
  std::string EntryPoint;
  std::unique_ptr<llvm::MemoryBuffer> Buffer;
};

/// What a request has brought. The log is for the author of the shader, the messages come from the
/// compiler itself.
struct RequestResult {
  bool IsDone = false;
  std::string Log;
  std::string Messages;
};

struct ProgramResult : RequestResult {
  std::map<uint32_t, std::string> Objects; ///< by stage
  std::string Binary;
};

/// How a program comes about. Libraries part a Vulkan pipeline in front of the fragment shader.
enum class Assembly {
  AtOnce,
  Stored,   ///< linked, kept as a binary, and loaded again
  Separate, ///< from stages that don't know one another; each is a link of its own
  OfCode,   ///< from libraries that have their code
  OfModules ///< from libraries that get it when they are linked
};

/// What happens to the log of the requests.
enum class Recording {
  None,
  Kept,
  Checked ///< each request is played back from it, too, and must bring the same
};

/// A shader that waits for its link.
struct CompiledShader {
  std::string Container;
  uint32_t LanguageVersion = 0;
};

class StepRecorder;

class ShaderDriver {
public:
  /// Where the device's clock stands in the memory of the GPU.
  static constexpr uint32_t ClockMemory = 0x72000000;
  /// The sampler whose coordinates count texels, beyond the edges of which it reads zeros: its
  /// descriptor set, and its number there.
  static constexpr uint32_t TexelSamplerSet = 4, TexelSampler = 2;

  /// Options is a text of words, `Name=Value`; More are settings of the context.
  ShaderDriver(uint32_t ChipId, uint32_t OptLevel, std::string Options,
               Recording Record = Recording::None, llvm::ArrayRef<zcc::OptionTag> More = {});
  ~ShaderDriver();
  ShaderDriver(const ShaderDriver &) = delete;
  ShaderDriver &operator=(const ShaderDriver &) = delete;

  /// Another driver with the same options, for questions that leave no traces in the log.
  std::unique_ptr<ShaderDriver> makeTwin() const {
    return std::make_unique<ShaderDriver>(ChipId, OptLevel, Options);
  }

  /// Compiled gets what a link takes.
  RequestResult compile(const ShaderSource &Shader, CompiledShader &Compiled);
  /// Compiled is in the order of Shaders. What the compiler answers to Questions stays valid until
  /// the next request.
  ProgramResult link(llvm::ArrayRef<const ShaderSource *> Shaders,
                     llvm::ArrayRef<CompiledShader> Compiled, bool WantsBinary,
                     llvm::ArrayRef<zcc::MetadataRequest> Questions = {});

  /// Shaders tell what resources there are. Text has other options, and More those that no text
  /// has, such as the shaders.
  RequestResult compileRayPipeline(llvm::ArrayRef<ShaderSource> Shaders, const std::string &Text,
                                   llvm::ArrayRef<zcc::OptionTag> More = {});

  /// What the compiler tells of the steps of a request goes there. Options must ask for it.
  void recordSteps(StepRecorder &Recorder) { Steps = &Recorder; }

  /// Links of OpenGL ES programs capture these outputs, behind one another in one buffer or each in
  /// a buffer of its own.
  void setCaptures(std::vector<std::string> Names, bool InOneBuffer = true) {
    Captures = std::move(Names);
    CapturesInOneBuffer = InOneBuffer;
  }

  /// Links of SPIR-V give these values to its specialization constants, by their ids.
  void setConstants(std::map<uint32_t, std::vector<uint32_t>> Values) {
    Constants = std::move(Values);
  }
  const std::map<uint32_t, std::vector<uint32_t>> &getConstants() const { return Constants; }

  /// Messages will say how textures are read, and what would be better. Dumps have the counts.
  void describeAccesses(bool Wanted) {
    if (Wanted)
      Switches = {"-enable-me-mapa", "-enable-be-mapa", "-print-locality"};
  }

  /// Of all links to come.
  void setAssembly(Assembly How) { Pipelines = How; }
  /// Links of single shaders are for this program, whose shaders must stay: all have the same
  /// pipeline layout, and a fragment shader knows whether it runs behind a mesh shader.
  void setProgram(llvm::ArrayRef<ShaderSource> Shaders) { WholeProgram = Shaders; }

  /// From now on requests have the options of this program, whose log must stay. Only shaders and
  /// the text of options are the driver's own.
  void playBack(const LoggedProgram &Program);
  /// Sends a single request of a log.
  RequestResult playBack(const LoggedRequest &Request);

  llvm::StringRef getLog() const { return Log; }
  uint32_t getChipId() const { return ChipId; }
  /// Of the last link.
  const PipelineLayout::Numbers &getResourceNumbers() const { return ResourceNumbers; }

private:
  void load(llvm::StringRef Binary, bool IsSpirv, llvm::ArrayRef<zcc::MetadataRequest> Questions,
            ProgramResult &Result);
  ProgramResult linkLibraries(llvm::ArrayRef<const ShaderSource *> Shaders,
                              llvm::ArrayRef<zcc::MetadataRequest> Questions);
  RequestResult run(std::vector<zcc::OptionTag> Request, uint32_t Stage = ~0u);
  uint32_t compileAndReplay(const zcc::TagList &Request);
  uint32_t compileAsLogged(const zcc::TagList &Request);
  static void print(uint64_t Driver, const char *Text);
  static void *allocate(uint64_t Driver, uint64_t Size, uint32_t Kind, const void *Source,
                        uint64_t *Allocation);
  static void free(uint64_t Driver, uint32_t Kind, uint64_t Allocation);
  static void answerLimit(uint64_t Driver, uint32_t Id, zcc::ShaderLimitQuery *Query);
  static uint32_t writeLog(uint64_t Driver, uint64_t ContextId, uint32_t Type, uint8_t IsText,
                           const void *Text, uint64_t Length);

  zcc::ZccInterface Compiler;
  void *Context = nullptr;
  const uint32_t ChipId, OptLevel;
  std::string Options;
  std::string StageOptions;           ///< those that no tag sets; a text that goes with each stage
  std::vector<const char *> Switches; ///< LLVM's
  std::vector<std::string> Captures;
  bool CapturesInOneBuffer = true;
  std::map<uint32_t, std::vector<uint32_t>> Constants;
  Assembly Pipelines = Assembly::AtOnce;
  llvm::ArrayRef<ShaderSource> WholeProgram; ///< empty when each link has all shaders
  PipelineLayout::Numbers ResourceNumbers;
  StepRecorder *Steps = nullptr;
  std::string Messages;
  std::map<uint64_t, std::unique_ptr<char[]>> Blocks; ///< by their addresses

  const Recording Record;
  std::string Log;
  size_t ContextLogSize = 0; ///< what the log says of the context stands first
  std::unique_ptr<ReplayContext> Replays;
  const LoggedProgram *Played = nullptr;
  /// Both runs of a request find the same memory, so that also addresses must be the same.
  class CommonMemory;
  std::unique_ptr<CommonMemory> Common;
};

} // namespace zgpu

#endif
