/*
 * Finds variables through the metadata that describes them, and converts constant buffer locations
 * between nodes and CBLocation. A location node pairs the variable with one vector of words.
 * Nothing in the node names these words, so decodeCBLocation and writeCBLocationNode must agree on
 * the position of each.
 */
#include "Foundation/SymbolLookups.h"
#include "Foundation/MetaWords.h"
#include "Foundation/SymbolInfo.h"
#include "llvm/IR/Constants.h"

using namespace llvm;

namespace zgpu {

// Decodes node after node until one fits. A record keeps its id in eight bits, so an Id above 255
// matches nothing. List must not be null.
GlobalVariable *findSymbolGlobalById(const NamedMDNode *List, unsigned Id) {
  for (const MDNode *Node : List->operands()) {
    ZGPUSymbolInfo Symbol;
    ZGPUSymbolInfo::readFromMDNode(Node, Symbol);
    if (Symbol.getId() == Id && Symbol.Var)
      return Symbol.Var;
  }
  return nullptr;
}

bool decodeCBLocation(const MDNode *Node, CBLocation &Location) {
  // Resetting first means that a reused Location keeps nothing of an earlier node, even when
  // decoding fails.
  Location = CBLocation();
  if (!Node)
    return false;
  if (!Node->getNumOperands())
    return true;
  Location.Global = getListedVariable(Node);
  if (!Location.Global)
    return false;
  if (Node->getNumOperands() < 2)
    return true;
  auto *Words = mdconst::dyn_extract_or_null<Constant>(Node->getOperand(1));
  auto Word = [&](unsigned I) -> uint32_t { return getConstantElement(Words, I).value_or(0); };
  // Kept with its flag: 0x08000002 is slot 2 with the WholeBlock bit, which getSlot masks out.
  Location.cbSlot = Word(0);
  Location.MemberIndex = Word(1);
  Location.Offset = Word(2);
  Location.Word3 = Word(3);
  Location.BufferSize = Word(4);
  Location.DescriptorSet = Word(5);
  Location.BindlessIndex = Word(6);
  Location.Binding = Word(7);
  Location.InlineForm = Word(8);
  Location.DescriptorStride = Word(9);
  Location.HasDynamicOffset = Word(10);
  Location.DynamicOffset = Word(11);
  Location.LastDynamicOffset = Word(12);
  return true;
}

MDNode *writeCBLocationNode(const CBLocation &L) {
  // The context comes from the variable, so Global must not be null here.
  LLVMContext &Context = L.Global->getContext();
  uint32_t Words[] = {L.cbSlot,          L.MemberIndex,   L.Offset,          L.Word3,
                      L.BufferSize,      L.DescriptorSet, L.BindlessIndex,   L.Binding,
                      L.InlineForm,      L.DescriptorStride, L.HasDynamicOffset, L.DynamicOffset,
                      L.LastDynamicOffset};
  return MDNode::get(Context, {ConstantAsMetadata::get(L.Global),
                               ConstantAsMetadata::get(ConstantDataVector::get(Context, Words))});
}

} // namespace zgpu
