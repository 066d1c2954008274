//===- MeshOutputs.h - What task and mesh shaders write -------------------===//
//
// Each work group has its part of the buffers for vertices, primitives and indices, and a
// bit for each primitive that can be seen. A task shader tells the hardware how many mesh
// work groups to start.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_MESH_MESHOUTPUTS_H
#define ZCC_PROGRAM_MESH_MESHOUTPUTS_H

#include "Program/Mesh/MeshStage.h"

namespace zcc {

class MeshOutputs {
public:
  explicit MeshOutputs(MeshStage &Stage);

  /// Notes what the shader writes besides vertices; for all such calls before the first lowering.
  void noteSpecialAttribute(const llvm::CallInst &Call);
  void noteCounts(llvm::CallInst &Call);
  /// Gives the outputs the values that they have when the shader doesn't write them.
  void initialize();

  /// How many of the calls, from the first on, write neighbours in a vector.
  static size_t countComponents(llvm::ArrayRef<llvm::CallInst *> Calls);

  // Each writes what the call says. The caller erases it.
  void storeIndices(llvm::CallInst &Call);
  void storeCounts(llvm::CallInst &Call);
  /// Of one vector, as countComponents finds them.
  void storeAttribute(llvm::ArrayRef<llvm::CallInst *> Components);
  void storeSpecialAttribute(llvm::CallInst &Call);
  void storePayloadCounters(llvm::CallInst &Call);

private:
  llvm::Value *getEntryOffset(llvm::IRBuilder<> &Builder, llvm::Value *Primitive,
                              llvm::Value *Group, llvm::Value *View);
  llvm::Value *addViewEntry(llvm::IRBuilder<> &Builder, llvm::Value *Number, llvm::Value *View,
                            llvm::ArrayRef<uint32_t> Table) const;
  llvm::Value *limit(llvm::IRBuilder<> &Builder, llvm::Value *Number, uint32_t Count) const;
  llvm::Value *getPrimitiveWord(llvm::IRBuilder<> &Builder, llvm::Value *View) const;
  llvm::Value *addVisibilityView(llvm::IRBuilder<> &Builder, llvm::Value *Offset,
                                 llvm::Value *View);
  uint32_t getNumViews() const;
  void storeCounts(llvm::IRBuilder<> &Builder, llvm::Value *Vertices, llvm::Value *Primitives,
                   llvm::Value *Group);
  /// The arguments are those of the call.
  void storePayloadCounters(llvm::IRBuilder<> &Builder, llvm::ArrayRef<llvm::Value *> Arguments);
  bool isUntrusted() const;
  /// Writes zeros to the work group's part of a buffer, in front of Point.
  void clear(MeshConstant Buffer, uint32_t BytesOfGroup, llvm::Instruction *Point);
  void clearAll();
  bool isAlwaysCounted() const;
  void initializeCounts();
  void initializeVisibility();
  void initializePrimitiveWords();

  MeshStage &Stage;
  zgpu::MeshStageRecord Sizes = {};
  zgpu::TaskStageRecord Payload = {};
  llvm::DenseMap<const llvm::GlobalVariable *, uint32_t> AttributeOffsets;
  std::vector<uint32_t> Layers, Viewports; ///< which ones each view is drawn to, or nothing
  /// Those that say how many vertices and primitives there are, or mesh shaders to start.
  llvm::SmallVector<llvm::CallInst *, 2> CountCalls;
  bool HasPrimitiveWords = false; ///< layer, viewport or shading rate
  bool WritesLayer = false, WritesViewport = false;
  bool Culls = false;
  bool CullsAgain = false; ///< a primitive that was culled may become visible
};

} // namespace zcc

#endif
