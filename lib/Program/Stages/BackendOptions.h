//===- BackendOptions.h - What the code generator must know of a request --===//

#ifndef ZCC_PROGRAM_STAGES_BACKENDOPTIONS_H
#define ZCC_PROGRAM_STAGES_BACKENDOPTIONS_H

#include "zcc/LoadLLC.h"
#include <optional>
#include <vector>

namespace zcc {

struct CompileData;

/// A stage as the code generator's options depend on it. What a caller doesn't know stays 0.
struct BackendStageInfo {
  uint32_t stage = 0;
  std::optional<uint32_t> optionStage; ///< whose options count, when they aren't its own
  uint32_t nextStage = 9;
  uint32_t chipId = 0; ///< GpuCapabilities::NoChip: unknown
  const llvm::Module *module = nullptr;
  bool directStageSettings = false; ///< take the stage's settings as they are
  bool apiFlag = false;             ///< a Vulkan program
  bool isBinningVariant = false;
  bool linkFlag = false; ///< the program's fragment stage can be replaced
  bool allResourcesBound = false;
  bool preloadOverrideValue = false;
  bool overridePreloads = false;
  bool largeShader = false;
  bool forceWaveSize = false;
  bool forceRayTracing = false;
  bool forcePreamble = false;
  uint32_t sampleGroupSize = 0;
  uint32_t sampleGroupSizeInSameTexture = 0;
  uint32_t waveSizeMode = 0; ///< 0 as the compiler likes, 1 single, 2 double
};

/// Sends all options. Returns 1 when the chip is unknown, which then can do nothing special.
uint32_t setBackendCompileOptions(const zgpu::LlcInterface &LLC, zgpu::LlcOptions *Options,
                                  const BackendStageInfo &Info, const CompileData &Data);

/// Makes an object of the module. Returns the code generator's answer.
uint32_t runBackend(const zgpu::LlcInterface &LLC, zgpu::LlcOptions *Options, llvm::Module &M,
                    const CompileData &Data, std::vector<char> &Object);

} // namespace zcc

#endif
