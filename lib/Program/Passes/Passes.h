//===- Passes.h - Passes that only a link needs ---------------------------===//

#ifndef ZCC_PROGRAM_PASSES_PASSES_H
#define ZCC_PROGRAM_PASSES_PASSES_H

#include "Request/ElementLists.h"
#include <map>

namespace llvm {
class Module;
class ModulePass;
} // namespace llvm

namespace zgpu {
class GpuPassManager;
struct UnifiedExpansionOptions;
} // namespace zgpu

namespace zcc {

class ModuleUpdaterHelper;
struct CompileData;
struct StageSymbolTable;
namespace ZGPUCompiler {
struct Context;
}

/// What the values of a request are written into.
enum class SpecializeBy {
  ConstantId, ///< specialization constants of SPIR-V, and what follows from the size of a work
              ///< group
  Name        ///< textures that the request replaces by a colour
};
/// IsVulkan: a work group of one invocation has the linear id 0.
llvm::ModulePass *createOpenGLSpecializationPass(llvm::ArrayRef<SpecializationElement> Values,
                                                 SpecializeBy Mode, bool IsVulkan);
/// Writes the values of specialization constants into a shader that is optimised already. All that
/// is computed from them becomes constant by that, as the GPU would compute it.
void addConstantSpecialization(zgpu::GpuPassManager &PM,
                               llvm::ArrayRef<SpecializationElement> Values, bool IsVulkan);
/// Says which of them a value of the wrong size is for, if there is one.
std::string checkSpecializedSizes(const llvm::Module &M,
                                  llvm::ArrayRef<SpecializationElement> Values);

/// Forbids to run work items in tiles where nothing gains by it.
llvm::ModulePass *createOptimizeRasterizationOrderPass();
/// Of two fences in a row one is enough when it orders all that the other does.
llvm::ModulePass *createRemoveRedundantFencesPass();

/// Writes down codes of warnings about what a shader does.
llvm::ModulePass *createStaticAnalysisPass();

/// Removes inputs in memory that a tessellation or geometry shader doesn't read.
llvm::ModulePass *createOptimizeNamedPointerIOPass(uint32_t Stage);

/// Corrects inputs that the hardware delivers in another form than shaders want. For Vulkan it also
/// blends colours where the hardware can't. Both run before accesses become registers.
llvm::ModulePass *createRidgePatcherPass(ModuleUpdaterHelper &Updater, StageSymbolTable &Symbols);
llvm::ModulePass *createZGLPatcherPass(ModuleUpdaterHelper &Updater, StageSymbolTable &Symbols);

/// 64-bit integers that go through the rasteriser become pairs of words. Inputs and Outputs have a
/// bit for each size of integers that can't travel there: 16, 64.
llvm::ModulePass *createLowerInt64InputOutputPass(ModuleUpdaterHelper &Updater,
                                                  StageSymbolTable &Symbols, uint32_t Inputs,
                                                  uint32_t Outputs);

/// Turns accesses to a stage's inputs and outputs into reads and writes of registers.
llvm::ModulePass *createSetupZGPUIntrinsicsPass(uint32_t Stage, ModuleUpdaterHelper &Updater);

/// By location: how many components the stage before writes.
using VaryingWidths = std::map<uint32_t, uint32_t>;
/// Puts the inputs of a fragment shader one behind the other, without gaps.
llvm::ModulePass *createPackPSInputsPass(VaryingWidths Written);
/// Takes away the components of outputs that the fragment shader doesn't read.
llvm::ModulePass *createPreFSDownScalePass();

struct ViewExpansionOptions {
  uint32_t NumViews = 0;
  uint32_t ViewMask = ~0u; ///< views that are drawn
  bool IsGeometryStage = false;
  bool IsVertexToFragment = false;  ///< the program has no other stages
  bool WithVaryings = false;        ///< other outputs than the position may depend on the view
  llvm::Module *Fragment = nullptr; ///< who reads them; none for the binning variant
};
/// Lets one run of the last vertex stage write the positions of all views. Leaves the marker
/// `zgpu_enable_mulitple_position` when it has done so.
llvm::ModulePass *createMultiViewExpansionPass(const ViewExpansionOptions &Options);

/// The same for all roads to a program: an option that only one of them knew would do nothing on
/// the others.
zgpu::UnifiedExpansionOptions getExpansionOptions(const llvm::Module &M, const CompileData &Data,
                                                  uint32_t Stage,
                                                  const ZGPUCompiler::Context &Driver);

} // namespace zcc

#endif
