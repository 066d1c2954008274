//===- MeshStage.h - Buffers and numbers of task and mesh shaders ---------===//
//
// Task shaders start mesh shaders, and these make the triangles themselves. Both run like
// compute shaders, in chunks of work groups. Payload, vertices, primitives and indices lie
// in buffers of the driver, one part for each work group of the chunk. Where, it says in
// the first constant registers.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_MESH_MESHSTAGE_H
#define ZCC_PROGRAM_MESH_MESHSTAGE_H

#include "Foundation/StageRecords.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"

namespace zcc {

/// What the driver gives. The numbers are the ids of the constants.
enum class MeshConstant : uint32_t {
#define MESH_CONSTANT(Name, Id, Stage, Register, IsAddress) Name = Id,
#include "Foundation/MeshConstants.def"
};

/// `zgpu.ms.metadata`: the sizes of a mesh shader's outputs. Sizes are in bytes for a work group.
zgpu::MeshStageRecord readMeshRecord(const llvm::Module &M);
/// `zgpu.as.metadata`: the size of a task shader's payload.
zgpu::TaskStageRecord readTaskRecord(const llvm::Module &M);
void writeMeshRecord(llvm::Module &M, const zgpu::MeshStageRecord &Sizes);

class MeshStage {
public:
  /// Declares the constants of the updater's stage: Task, Mesh, or Fragment behind a mesh shader.
  explicit MeshStage(ModuleUpdaterHelper &Updater);

  const uint32_t stage;
  llvm::Module &M;
  ModuleUpdaterHelper &Updater;

  /// Where values go that the whole shader uses.
  llvm::Instruction *getEntryInsertPoint() const;

  /// Read once, at the start of the shader. Addresses are i64 or i32.
  llvm::Value *getConstant(MeshConstant Constant);
  /// The number of work groups in a dimension.
  llvm::Value *getGroupCount(unsigned Dimension);
  /// The work group's place in the chunk.
  llvm::Value *getChunkLinearWorkgroupId();
  llvm::Value *getLocalLinearId();
  /// The work group's place in the whole dispatch.
  llvm::Value *getGlobalGroupId(unsigned Dimension);
  /// Invocations of a work group in one dimension, or in all; 0 when the module doesn't say.
  uint32_t getWorkgroupSize(unsigned Dimension) const;
  uint32_t getWorkgroupSize() const;

  /// A pointer to Offset bytes behind a buffer's start.
  llvm::Value *getPointer(llvm::IRBuilder<> &Builder, MeshConstant Buffer, llvm::Value *Offset,
                          llvm::Type *Pointee);

private:
  llvm::DenseMap<uint32_t, llvm::GlobalVariable *> Globals;
  llvm::DenseMap<uint32_t, llvm::Value *> Constants;
  llvm::Value *ChunkGroup = nullptr, *LocalId = nullptr, *GroupIds[3] = {};
};

} // namespace zcc

#endif
