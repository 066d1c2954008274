//===- FragmentInputs.h - What fragments read behind a mesh shader --------===//

#ifndef ZCC_PROGRAM_MESH_FRAGMENTINPUTS_H
#define ZCC_PROGRAM_MESH_FRAGMENTINPUTS_H

#include "Program/Mesh/MeshVaryings.h"
#include "Symbols/LocationRewrites.h"
#include "Symbols/Locations.h"

namespace zcc {

/// The hardware hands the fragments 32 slots of four components.
constexpr uint32_t SlotComponents = 4, NumSlots = 32;

/// Moves the inputs of a fragment shader to the components where their values arrive. Without a
/// fragment shader it finds none.
class FragmentInputs {
public:
  explicit FragmentInputs(MeshInterface Fragment);

  GL_SYMBOL *findBuiltIn(uint16_t Id) const;
  void move(uint32_t Kind, llvm::StringRef Name, uint32_t Component);
  /// The input comes like the shader's own: the hardware has no value for it.
  void makeOrdinary(llvm::StringRef Name);

private:
  MeshInterface Fragment;
  GlobalNodeMap Nodes;
};

} // namespace zcc

#endif
