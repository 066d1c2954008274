//===- RayPipeline.h - A set of ray shaders becomes one program ------------===//
//
//   RayPipeline Pipeline(Data);
//   uint32_t Code = Pipeline.compile();
//
// The objects are in Data.rayShaders afterwards.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_RAYPIPELINE_RAYPIPELINE_H
#define ZCC_RAYPIPELINE_RAYPIPELINE_H

#include "Optimizer/Generic/PassPlan.h"
#include "Request/CompileData.h"
#include "Symbols/SymbolTables.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include <deque>

namespace llvm::legacy {
class PassManagerBase;
}

namespace zcc {

/// Drivers set the code generator's options of ray pipelines for this stage, all others for the
/// compute stage.
inline constexpr uint32_t CodeGenOptionStage = Stage::Vertex;

/// A shader while it is compiled. Its record is Data.rayShaders at the same place.
struct RayModule {
  std::unique_ptr<llvm::Module> module; ///< null when it has moved into others
  std::unique_ptr<llvm::Module> uberModule;
  uint32_t subState = 0; ///< TraversalKind of the traversal that the shader needs
  StageSymbolTable symbols = {};
};

/// What a search through a scene looks at.
enum TraversalKind : uint32_t { NoTraversal, TraverseAll, SkipTriangles, SkipProcedural };

/// A hit or miss shader that the traversal runs itself.
struct InlinedShader {
  std::unique_ptr<llvm::Module> module;
  uint32_t kind; ///< RayStage::ClosestHit or Miss
  uint32_t number;
};

class RayPipeline {
public:
  explicit RayPipeline(CompileData &Data);
  ~RayPipeline();

  CompileData &Data;
  CompilerContext &Context;
  std::deque<RayModule> modules;
  std::vector<InlinedShader> inlinedShaders;
  bool usesStateFunctions = false;
  /// Searches that the request asks for by name: bits of TraversalKind. Pipelines that are compiled
  /// without a search of their own share them.
  uint32_t wantedTraversals = 0;

  /// Compiles all shaders. Returns a result code.
  uint32_t compile();
  /// Writes files, dumps and statistics that the driver asks for.
  void exportObjects();

  bool hasStage(uint32_t Kind) const;
  /// The traversal that leaves out what the pipeline doesn't have.
  TraversalKind getTraversalKind() const;
  /// What shaders are called that the request gives no file.
  std::string getShaderName() const;
  /// What a shader is compiled from goes to a file behind its module's name, when the request asks
  /// for that.
  void dumpSource(const llvm::Module &M, llvm::StringRef Source, llvm::StringRef Ending) const;
  /// A module after the step Tag, for those who look for a fault.
  void dump(const llvm::Module &M, uint32_t Kind, llvm::StringRef Tag, uint32_t SubState = 0) const;

private:
  uint32_t parseStages();
  void shareConstants();
  uint32_t optimizeStages();
  uint32_t lowerStageResources();
  uint32_t transformStages();
  void runLoweringPasses(llvm::Module &M);
  void lowerModules();
  uint32_t generateCode();
  void writeObjects() const;
};

/// Whether the shaders mustn't see or change what others have in memory.
bool isUntrustedPipeline(const CompileData &Data);
void addRayOptimizationPasses(const CompileData &Data, zgpu::PassPlan &Plan);

} // namespace zcc

#endif
