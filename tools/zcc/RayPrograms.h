//===- RayPrograms.h - Ray pipelines from files ----------------------------===//

#ifndef ZCC_TOOL_RAYPROGRAMS_H
#define ZCC_TOOL_RAYPROGRAMS_H

#include "CommandLine.h"
#include "ShaderDriver.h"

namespace zgpu {

/// Is this a shader of a ray pipeline, by its name: .rgen.spv .rmiss.spv .rchit.spv .rahit.spv
/// .rint.spv .rcall.spv?
bool isRayShaderFile(llvm::StringRef File);

/// A compiled shader of a pipeline. Both objects can be empty: a shader may have moved into others.
struct RayObjects {
  std::string File;
  uint32_t Kind = 0; ///< of the compiler's RayStages.def
  std::string Object, ComputeObject;
};

struct BuiltRayPipeline : RequestResult {
  std::vector<RayObjects> Shaders;
  std::vector<RayObjects> Traversals;
  bool AreScenesBound = false;   ///< structures have no address, only a place in a descriptor set
  bool HasRobustBuffers = false; ///< shaders may read behind their ends, and write there in vain

  /// Whether rays wait for a search that the pipeline doesn't have.
  bool needsSearch() const;
};

/// Of a module with several entry points it takes the named one, or the first that fits the file's
/// name. Options are words for the compiler, such as `EnableRPInlining=1`, and More what no text
/// has.
BuiltRayPipeline buildRayPipeline(ShaderDriver &Driver, llvm::ArrayRef<std::string> Files,
                                  llvm::StringRef EntryPoint = "", llvm::StringRef Options = "",
                                  llvm::ArrayRef<zcc::OptionTag> More = {});

/// Compiles the search that a driver has for all pipelines without one of their own, as this
/// pipeline needs it.
void addSharedSearch(ShaderDriver &Driver, BuiltRayPipeline &Pipeline);

/// Compiles the pipeline of a job and prints its programs. Returns false when that wasn't possible;
/// the reason has been printed.
bool makeRayPipeline(const Job &Job, const CommandLine &Command);

/// The same for a pipeline that is in a log, with its shaders.
bool replayRayPipeline(const LoggedRequest &Request, const CommandLine &Command);

} // namespace zgpu

#endif
