//===- MeshVaryings.h - From the mesh shader to the fragments -------------===//

#ifndef ZCC_PROGRAM_MESH_MESHVARYINGS_H
#define ZCC_PROGRAM_MESH_MESHVARYINGS_H

#include "Symbols/Updater/ModuleUpdaterHelper.h"

namespace zcc {

/// One stage of the pair, after the linker has matched their varyings.
struct MeshInterface {
  ModuleUpdaterHelper *updater = nullptr; ///< null when there is no fragment stage
  StageSymbolTable *symbols = nullptr;
};

/// Gives every output of a mesh shader its place: in the buffers that the shader writes, and in the
/// 128 components that the hardware interpolates. The fragment shader's reads follow.
void layoutMeshOutputs(MeshInterface Mesh, MeshInterface Fragment);

/// For the parts of a pipeline that are linked later: each location is a slot of its own. The link
/// fits what a fragment shader reads of its vertices; what belongs to the primitive has the same
/// order on both sides.
void layoutMeshOutputsByLocation(MeshInterface Mesh);
void placePrimitiveInputsByLocation(MeshInterface Fragment);

/// For stages that nobody links: both sides know where everything is. The fragment shader reads
/// what belongs to the primitive from memory. The first function returns the name of an output that
/// has no place, or nothing.
llvm::StringRef layoutSeparateMeshOutputs(MeshInterface Mesh);
void readSeparatePrimitives(MeshInterface Fragment);

} // namespace zcc

#endif
