//===- FragmentInputs.cpp - What fragments read behind a mesh shader ------===//

#include "Program/Mesh/FragmentInputs.h"
#include "Foundation/ModuleNames.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

// Maps the input variables to their metadata nodes and uses the map to give an input another
// component or to clear part of its semantic. Both changes need the updater, so without a fragment
// shader only findBuiltIn may be called; it returns null then.
FragmentInputs::FragmentInputs(MeshInterface Fragment) : Fragment(Fragment) {
  if (Fragment.updater)
    buildGlobalToMetadataMap(
        Nodes, Fragment.updater->getModule()->getNamedMetadata(ModuleName::SymbolsInput));
}

GL_SYMBOL *FragmentInputs::findBuiltIn(uint16_t Id) const {
  if (Fragment.symbols)
    for (GL_SYMBOL &Input : (*Fragment.symbols)[SymbolKind::BuiltInInput])
      if (Input.symbolID == Id && Input.has(RecordFlag::Used))
        return &Input;
  return nullptr;
}

void FragmentInputs::move(uint32_t Kind, StringRef Name, uint32_t Component) {
  Module &M = *Fragment.updater->getModule();
  SymbolMove Move;
  Move.Kind = Kind;
  Move.Node = Nodes.lookup(M.getNamedGlobal(Name));
  // Component counts through all slots: 13 becomes location 3, component 1.
  Move.Location = Component / SlotComponents;
  Move.Component = Component % SlotComponents;
  Move.CheckPerVertex = true;
  // The map takes the new node, so a later call for this input starts from it.
  if (MDNode *Node = updateSymbolGetRegLocations(M, Name, Move, Fragment.updater))
    Nodes[M.getNamedGlobal(Name)] = Node;
}

void FragmentInputs::makeOrdinary(StringRef Name) {
  constexpr uint32_t Semantic = 0xFF00;
  MDNode *Node = Nodes.lookup(Fragment.updater->getModule()->getNamedGlobal(Name));
  if (!Node)
    return;
  ZGPUSymbolInfo Info;
  ZGPUSymbolInfo::readFromMDNode(Node, Info);
  // Clears bits 8 to 15 and keeps the others: 0x1234 becomes 0x0034.
  Info.IdWord &= ~Semantic;
  Fragment.updater->replaceSymbolInfoNode(Node, Info);
}

} // namespace zcc
