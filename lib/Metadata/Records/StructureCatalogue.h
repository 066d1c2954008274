//===- StructureCatalogue.h - Which structures there are ------------------===//
//
// Id, version and description of each structure of zcc/Metadata/Structures.def. A driver can ask
// for the catalogue too, so its entries are a structure themselves.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_METADATA_RECORDS_STRUCTURECATALOGUE_H
#define ZCC_METADATA_RECORDS_STRUCTURECATALOGUE_H

#include "zcc/Metadata/Records.h"

namespace zcc {

/// All zero when there is no structure with this id.
metadata::VERSIONED_STRUCTURE_INFO lookupStructureInfo(uint32_t Id);

} // namespace zcc

#endif
