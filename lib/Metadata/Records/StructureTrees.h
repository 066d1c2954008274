//===- StructureTrees.h - How to ask for a structure ----------------------===//

#ifndef ZCC_METADATA_RECORDS_STRUCTURETREES_H
#define ZCC_METADATA_RECORDS_STRUCTURETREES_H

#include "zcc/Metadata/Records.h"

namespace zcc {

/// The descriptors of a structure in our version: its own, then one for each pointer to other
/// structures. It is a whole request, and the children of a larger one. Null when there is no
/// such structure.
const MetadataDescriptor *getStructureTree(uint32_t StructureId);

/// What a structure's tree says of the structures that its members point to. Null when it says
/// nothing of this id.
const MetadataDescriptor *findNestedDescriptor(const MetadataDescriptor *Structure,
                                               uint32_t StructureId);

/// What drivers ask for as a whole: a shader, a pipeline, a program. The parts of these records are
/// records, too.
enum class StandardRecord {
#define RECORD(Name, Size) Name,
#include "Metadata/Records/StandardRecords.def"
};
const MetadataDescriptor *getRecordTree(StandardRecord Record);

} // namespace zcc

#endif
