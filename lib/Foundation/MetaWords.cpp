#include "Foundation/MetaWords.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

static uint32_t getWord(const Constant *C) {
  auto *Value = dyn_cast_or_null<ConstantInt>(C);
  return Value ? Value->getLimitedValue() : 0;
}

bool readMetaWords(const Constant *C, MutableArrayRef<uint32_t> Record) {
  if (!C)
    return false;
  if (isa<ConstantAggregateZero>(C)) {
    std::fill(Record.begin(), Record.end(), 0);
    return true;
  }
  if (auto *Data = dyn_cast<ConstantDataSequential>(C)) {
    StringRef Bytes = Data->getRawDataValues().take_front(Record.size() * sizeof(uint32_t));
    if (!Bytes.empty())
      std::memcpy(Record.data(), Bytes.data(), Bytes.size());
    return true;
  }
  if (auto *Vector = dyn_cast<ConstantVector>(C))
    for (unsigned I = 0; I < Record.size(); ++I)
      Record[I] = I < Vector->getNumOperands() ? getWord(Vector->getOperand(I)) : 0;
  return false;
}

const Constant *getGlobalInitializer(const Module &M, StringRef Name) {
  const GlobalVariable *G = M.getGlobalVariable(Name, /*AllowInternal=*/true);
  return G && G->hasInitializer() ? G->getInitializer() : nullptr;
}

const Constant *getConstantOperand(const MDNode *Node, unsigned I) {
  return Node && I < Node->getNumOperands()
             ? mdconst::dyn_extract_or_null<Constant>(Node->getOperand(I))
             : nullptr;
}

GlobalVariable *getListedVariable(const MDNode *Node) {
  return Node && Node->getNumOperands()
             ? mdconst::dyn_extract_or_null<GlobalVariable>(Node->getOperand(0))
             : nullptr;
}

bool isListed(const Module &M, StringRef List, const GlobalVariable *Variable) {
  const NamedMDNode *Nodes = Variable ? M.getNamedMetadata(List) : nullptr;
  return Nodes && any_of(Nodes->operands(),
                         [&](const MDNode *Node) { return getListedVariable(Node) == Variable; });
}

std::optional<uint32_t> getIntOperand(const MDNode *Node, unsigned I) {
  if (auto *Value = dyn_cast_or_null<ConstantInt>(getConstantOperand(Node, I)))
    return Value->getLimitedValue();
  return std::nullopt;
}

std::optional<uint32_t> getNamedInt(const Module &M, StringRef List) {
  const NamedMDNode *Nodes = M.getNamedMetadata(List);
  return Nodes && Nodes->getNumOperands() ? getIntOperand(Nodes->getOperand(0), 0) : std::nullopt;
}

void setNamedInt(Module &M, StringRef List, uint32_t Value) {
  M.getOrInsertNamedMetadata(List)->clearOperands();
  addNamedInt(M, List, Value);
}

static void addNamedConstant(Module &M, StringRef List, Constant *Value) {
  M.getOrInsertNamedMetadata(List)->addOperand(
      MDNode::get(M.getContext(), ConstantAsMetadata::get(Value)));
}

void addNamedInt(Module &M, StringRef List, uint32_t Value) {
  addNamedConstant(M, List, ConstantInt::get(Type::getInt32Ty(M.getContext()), Value));
}

void addNamedWords(Module &M, StringRef List, ArrayRef<uint32_t> Words) {
  addNamedConstant(M, List, ConstantDataVector::get(M.getContext(), Words));
}

uint32_t sumNamedInts(const Module &M, StringRef List) {
  uint32_t Sum = 0;
  if (const NamedMDNode *Nodes = M.getNamedMetadata(List))
    for (const MDNode *Node : Nodes->operands())
      Sum += getIntOperand(Node, 0).value_or(0);
  return Sum;
}

} // namespace zgpu
