//===- FragmentInputs.h - What fragments read behind a mesh shader --------===//

#ifndef ZCC_PROGRAM_MESH_FRAGMENTINPUTS_H
#define ZCC_PROGRAM_MESH_FRAGMENTINPUTS_H

#include "Program/Mesh/MeshVaryings.h"
#include "Symbols/LocationRewrites.h"
#include "Symbols/Locations.h"

namespace zcc {

/// The hardware hands the fragments 32 slots of four components.
constexpr uint32_t SlotComponents = 4, NumSlots = 32;

/// What a primitive has in memory when its mesh shader and the fragment shader don't know each
/// other: the shader's own number, then all locations.
namespace SeparatePrimitive {
constexpr uint32_t LocationBytes = 16, Bytes = (1 + NumSlots) * LocationBytes;
/// In bytes, of one location of an input or output.
uint32_t getOffset(const GL_SYMBOL &Symbol, uint32_t Location);
/// The component where the hardware says which primitive of the buffer it is.
uint32_t getNumberPlace();
} // namespace SeparatePrimitive

/// The component where separate stages have a built-in, or an element of its array.
uint32_t getFixedPlace(uint16_t Id, uint32_t Element = 0);
/// A bit for each slot with such a place.
uint32_t getFixedSlots();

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
