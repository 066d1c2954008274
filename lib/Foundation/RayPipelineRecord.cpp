//===- RayPipelineRecord.cpp - What a module says of its ray pipeline ------===//

#include "Foundation/RayPipelineRecord.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

RayPipelineRecord readRayPipelineRecord(const Module &M) {
  // Zeroed first, because a module without the list, or with an empty one, leaves it untouched.
  RayPipelineRecord Record = {};
  const NamedMDNode *List = M.getNamedMetadata(ModuleName::RaypipelineData);
  if (List && List->getNumOperands())
    readMetaRecord(getConstantOperand(List->getOperand(0), 0), Record);
  return Record;
}

void writeRayPipelineRecord(Module &M, const RayPipelineRecord &Record) {
  // The record is eight 32-bit fields without padding, so its memory can be taken as eight words.
  // A field of another size would break this view.
  ArrayRef<uint32_t> Words(reinterpret_cast<const uint32_t *>(&Record),
                           sizeof(Record) / sizeof(uint32_t));
  NamedMDNode *List = M.getOrInsertNamedMetadata(ModuleName::RaypipelineData);
  // The reader takes the first node only, so an old one left here would hide the new record.
  List->clearOperands();
  List->addOperand(MDNode::get(
      M.getContext(), ConstantAsMetadata::get(ConstantDataVector::get(M.getContext(), Words))));
}

} // namespace zgpu
