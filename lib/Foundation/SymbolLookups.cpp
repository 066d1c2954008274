#include "Foundation/SymbolLookups.h"
#include "Foundation/SymbolInfo.h"
#include "llvm/IR/Constants.h"

using namespace llvm;

namespace zgpu {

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
  Location = CBLocation();
  if (!Node)
    return false;
  if (!Node->getNumOperands())
    return true;
  Location.Global = mdconst::dyn_extract_or_null<GlobalVariable>(Node->getOperand(0));
  if (!Location.Global)
    return false;
  if (Node->getNumOperands() < 2)
    return true;
  auto *Words = mdconst::dyn_extract_or_null<Constant>(Node->getOperand(1));
  auto Word = [&](unsigned I) -> uint32_t { return getConstantElement(Words, I).value_or(0); };
  Location.cbSlot = Word(0);
  for (unsigned I = 1; I != 10; ++I)
    Location.Elements1To9[I - 1] = Word(I);
  Location.Element10 = Word(10);
  Location.Element11 = Word(11);
  Location.Element12 = Word(12);
  return true;
}

} // namespace zgpu
