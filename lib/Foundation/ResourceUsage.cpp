//===- ResourceUsage.cpp - Which descriptors an instruction may touch -------===//

#include "Foundation/ResourceUsage.h"
#include "Foundation/ModuleNames.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instruction.h"
#include "llvm/IR/Metadata.h"

using namespace llvm;

namespace zgpu {

static constexpr StringLiteral Mark = ModuleName::ResourceUsage;

/// The fields in the order of a node's operands. In memory the stride stands elsewhere.
static constexpr uint32_t ResourceUsage::*const Fields[] = {
    &ResourceUsage::bindlessIndex,    &ResourceUsage::descriptorSetOffset,
    &ResourceUsage::samplerSetOffset, &ResourceUsage::descriptorCount,
    &ResourceUsage::readwriteMask,    &ResourceUsage::slotType,
    &ResourceUsage::elementType,      &ResourceUsage::descriptorStride,
    &ResourceUsage::bindingAttribute};

void setResourceUsageMetadata(Instruction &I, ArrayRef<ResourceUsage> Usage) {
  if (Usage.empty())
    return;
  LLVMContext &Context = I.getContext();
  Type *Int32 = Type::getInt32Ty(Context);
  auto GetNumber = [&](uint32_t N) { return ConstantAsMetadata::get(ConstantInt::get(Int32, N)); };
  Metadata *const Zero = GetNumber(0); // as most words are
  SmallVector<Metadata *, 4> Nodes;
  for (const ResourceUsage &Record : Usage) {
    SmallVector<Metadata *, array_lengthof(Fields)> Words;
    for (auto Field : Fields)
      Words.push_back(Record.*Field ? GetNumber(Record.*Field) : Zero);
    Nodes.push_back(MDNode::get(Context, Words));
  }
  I.setMetadata(Mark, MDNode::get(Context, Nodes));
}

SmallVector<ResourceUsage, 1> getResourceUsageMetadata(const Instruction &I) {
  SmallVector<ResourceUsage, 1> Usage;
  const MDNode *List = I.getMetadata(Mark);
  if (!List)
    return Usage;
  for (const MDOperand &Operand : List->operands()) {
    auto *Node = dyn_cast_or_null<MDNode>(Operand.get());
    if (!Node || Node->getNumOperands() < array_lengthof(Fields))
      return {};
    ResourceUsage &Record = Usage.emplace_back();
    for (unsigned I = 0; I < array_lengthof(Fields); ++I) {
      auto *Word = mdconst::dyn_extract_or_null<ConstantInt>(Node->getOperand(I));
      if (!Word)
        return {};
      Record.*Fields[I] = uint32_t(Word->getZExtValue());
    }
  }
  return Usage;
}

bool copyResourceUsageMetadata(const Instruction &Source, Instruction &Destination) {
  if (Source.getDebugLoc())
    Destination.setDebugLoc(Source.getDebugLoc());
  SmallVector<ResourceUsage, 1> Usage = getResourceUsageMetadata(Source);
  setResourceUsageMetadata(Destination, Usage);
  return !Usage.empty();
}

} // namespace zgpu
