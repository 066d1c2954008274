//===- VaryingPacking.h - Varyings that share a location ------------------===//
//
// Between two stages a location costs as much as a vec4, whatever lies in it. When
// all varyings have their locations and components, this makes one variable `$gv3`
// of those that share location 3:
//
//   out vec2 uv;      component 0   =>   $gv3 = (uv.x, uv.y, size.x, size.y)
//   out vec2 size;    component 2
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_SYMBOLS_VARYINGPACKING_H
#define ZCC_SYMBOLS_VARYINGPACKING_H

#include "Symbols/DriverSymbols.h"
#include "llvm/ADT/BitVector.h"
#include <vector>

namespace llvm {
class Module;
}

namespace zcc {

class ModuleUpdaterHelper;

/// Which location of the hardware each location of the program gets. Producer and consumer share
/// it.
struct VirtualLocations {
  explicit VirtualLocations(uint32_t Maximum) : Slots(Maximum, -1), Free(Maximum, true) {}
  std::vector<int32_t> Slots; ///< -1: none yet
  llvm::BitVector Free;
};

struct PackingRules {
  bool PackVaryings = false;  ///< of a vertex stage's outputs and a fragment stage's inputs
  bool PackAny = false;       ///< of all stages
  bool MapInputSlots = false; ///< renumber inputs and outputs, too
  bool IsPreliminary = false; ///< the varyings of a mesh shader get their places later
};

/// Renumbers the locations of an interface in the module of Updater and merges what shares one. M
/// is the module whose variables Symbols describes. Skip can be null; records in it count as
/// unplaced. Returns how many locations are in use.
uint32_t packVaryingComponents(llvm::Module &M, uint32_t Kind, uint32_t ShaderStage,
                               VirtualLocations &Locations, llvm::ArrayRef<GL_SYMBOL *> Symbols,
                               const llvm::BitVector *Skip, ModuleUpdaterHelper &Updater,
                               PackingRules Rules);

} // namespace zcc

#endif
