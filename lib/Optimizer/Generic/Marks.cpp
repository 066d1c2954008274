#include "Optimizer/Generic/Marks.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Metadata.h"

using namespace llvm;

namespace zgpu {

/// The kinds of metadata from here on aren't LLVM's.
static constexpr unsigned FirstOwnKind = 0
#define LLVM_FIXED_MD_KIND(EnumID, Name, Value) +1
#include "llvm/IR/FixedMetadataKinds.def"
#undef LLVM_FIXED_MD_KIND
    ;

std::vector<Marks> collectMarks(Function &F) {
  std::vector<Marks> Found;
  for (Instruction &I : instructions(F)) {
    if (!I.hasMetadataOtherThanDebugLoc())
      continue;
    SmallVector<std::pair<unsigned, MDNode *>, 4> Nodes;
    I.getAllMetadataOtherThanDebugLoc(Nodes);
    erase_if(Nodes, [](const auto &Node) { return Node.first < FirstOwnKind; });
    if (!Nodes.empty())
      Found.push_back({&I, {Nodes.begin(), Nodes.end()}});
  }
  return Found;
}

void restoreMarks(const std::vector<Marks> &Collected) {
  for (const Marks &M : Collected)
    if (Value *V = M.Instruction)
      for (auto [Kind, Node] : M.Nodes)
        cast<Instruction>(V)->setMetadata(Kind, Node);
}

} // namespace zgpu
