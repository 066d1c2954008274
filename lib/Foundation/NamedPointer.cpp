#include "Foundation/NamedPointer.h"
#include "Foundation/MetaWords.h"
#include "llvm/IR/Constants.h"

using namespace llvm;

namespace zgpu {

GlobalVariable *ZGPUNamedPointer::getAddrSpaceBase(const Type *PointerType,
                                                   const NamedMDNode *addrSpaceToSymbolMD) {
  unsigned Space = PointerType->getPointerAddressSpace();
  if (!isNamedAddressSpace(Space))
    return nullptr;
  assert(addrSpaceToSymbolMD && "addrSpaceToSymbolMD is Null");
  unsigned Index = getNamedAddressSpaceNumber(Space);
  if (Index >= addrSpaceToSymbolMD->getNumOperands())
    return nullptr;
  const MDNode *Node = addrSpaceToSymbolMD->getOperand(Index);
  return getListedVariable(Node);
}

} // namespace zgpu
