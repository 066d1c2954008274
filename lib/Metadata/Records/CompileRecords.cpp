//===- CompileRecords.cpp - What belongs to the compile, not to a shader --===//

#include "Metadata/Records/Filling.h"
#include "Metadata/Records/StructureCatalogue.h"

namespace zcc {

/// A driver asks for the catalogue as a list, whose element i describes structure i.
uint32_t fillStructureInfo(Filling &F, metadata::VERSIONED_STRUCTURE_INFO &Record) {
  Record = lookupStructureInfo(F.Index);
  return MetadataResult::Success;
}

uint32_t fillAllocationInfo(Filling &F, metadata::ALLOCATION &Record) {
  F.Fixups = {{&Record.metadataHandle, MetadataFixup::AllocationHandle, 0},
              {&Record.metadataSize, MetadataFixup::TotalSize, 0},
              {&Record.metadataStaticSize, MetadataFixup::StaticSize, 0},
              {&Record.metadataDynamicSize, MetadataFixup::DynamicSize, 0},
              {&Record.metadataPaddingSize, MetadataFixup::PaddingSize, 0}};
  return MetadataResult::Success;
}

} // namespace zcc
