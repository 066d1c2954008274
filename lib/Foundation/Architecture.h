//===- Architecture.h - Generations of the GPU and what each inherits -----===//
//
// A generation has the instructions of its parent, with a few added, changed or
// removed. So "since Oriole" means Oriole and everything below it in this tree:
//
//   Corvid - Ibis - Jacana - Kite - Loon - Oriole -+- Quail
//                                                  +- Oriole1
//
// Only Kite and its descendants have the 64-bit instruction words. Ask with
// isArchInRange; matchAnyTypeRange also says which bounds failed, for a diagnostic.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_ARCHITECTURE_H
#define ZGPU_FOUNDATION_ARCHITECTURE_H

#include "Foundation/Chips.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/SmallVector.h"
#include <array>
#include <cstdint>
#include <optional>

namespace zgpu {

/// The numbers are those of the stored shader object. They come from outside, so any u32 can occur.
enum Architecture : uint32_t { Corvid, Ibis, Jacana, Kite, Loon, Oriole, Quail, Oriole1 };

constexpr uint32_t NumArchitectures = 8;

/// One generation in the tree. A node lies below another one when its pair of numbers lies inside.
struct ArchitectureNode {
  Architecture id;
  Architecture parent; ///< the root is its own parent
  bool supported;      ///< has the 64-bit instruction words
  uint16_t entry = 0;  ///< when a depth-first walk enters the node
  uint16_t exit = 0;   ///< when it leaves the node

  constexpr bool isDescendantOf(const ArchitectureNode &Other) const {
    return Other.entry <= entry && exit <= Other.exit;
  }
};

using ArchitectureTree = std::array<ArchitectureNode, NumArchitectures>;

/// Fills entry and exit of Root and of everything below it.
constexpr void numberArchitectureTree(ArchitectureTree &Tree, Architecture Root) {
  uint16_t Counter = 0;
  std::array<bool, NumArchitectures> Entered = {};
  for (Architecture At = Root;;) {
    if (!Entered[At]) {
      Entered[At] = true;
      Tree[At].entry = Counter++;
    }
    const ArchitectureNode *Child = nullptr;
    for (const ArchitectureNode &Node : Tree)
      if (!Child && Node.parent == At && !Entered[Node.id])
        Child = &Node;
    if (Child) {
      At = Child->id;
      continue;
    }
    Tree[At].exit = Counter++;
    if (At == Root)
      return;
    At = Tree[At].parent;
  }
}

constexpr ArchitectureTree makeArchitectureTree() {
  ArchitectureTree Tree = {{{Corvid, Corvid, false},
                            {Ibis, Corvid, false},
                            {Jacana, Ibis, false},
                            {Kite, Jacana, true},
                            {Loon, Kite, true},
                            {Oriole, Loon, true},
                            {Quail, Oriole, true},
                            {Oriole1, Oriole, true}}};
  numberArchitectureTree(Tree, Corvid);
  return Tree;
}

inline constexpr ArchitectureTree architectureTree = makeArchitectureTree();

/// The name as declarations and messages spell it. Arch must be one of the eight.
const char *getArchitectureName(uint32_t Arch);

/// The generation whose instruction words the chip reads. There must be one.
Architecture getArchitecture(const GpuCapabilities &Chip);

/// The generations that have a feature: those below `since` (all, when it is absent) that lie on
/// the way from the root to `until` (all, when it is absent).
struct ArchitectureRange {
  std::optional<Architecture> since;
  std::optional<Architecture> until;
};

/// Whether a range fits, and if not, the bounds that are to blame. Both lists are empty for a
/// generation without our instruction words.
struct ArchitectureMatch {
  bool ok = false;
  llvm::SmallVector<Architecture, 2> untilFailures;
  llvm::SmallVector<Architecture, 2> sinceFailures;
};

/// Fits when one of Ranges does; otherwise all bounds of all ranges are to blame. No ranges: no
/// fit.
ArchitectureMatch matchAnyTypeRange(llvm::ArrayRef<ArchitectureRange> Ranges, uint32_t Arch);

/// Cheap enough for every instruction.
constexpr bool isArchInRange(const ArchitectureRange &Range, uint32_t Arch) {
  if (Arch >= NumArchitectures || !architectureTree[Arch].supported)
    return false;
  const ArchitectureNode &Node = architectureTree[Arch];
  return (!Range.since || Node.isDescendantOf(architectureTree[*Range.since])) &&
         (!Range.until || architectureTree[*Range.until].isDescendantOf(Node));
}

/// Does Arch have what came with First?
constexpr bool isSince(uint32_t Arch, Architecture First) {
  return isArchInRange({First, std::nullopt}, Arch);
}

} // namespace zgpu

#endif
