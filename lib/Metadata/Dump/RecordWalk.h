//===- RecordWalk.h - Through an answer, along its tree -------------------===//
//
// Leads the printer and the comparer to each structure of an answer:
//
//   vs->shaderType: [SHADER_TYPE] (Ver 1.0) ...
//
// An answer is one block. What a pointer leads to lies behind the record that has the pointer, so
// every step is checked against the rest of the block.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_METADATA_DUMP_RECORDWALK_H
#define ZCC_METADATA_DUMP_RECORDWALK_H

#include "Metadata/Dump/StructureText.h"

namespace zcc {

/// Prints whatever a tree describes. What can't be followed has a line that says why.
uint32_t printMetadataStructure(llvm::raw_ostream &OS, const DumpRequest &Request,
                                const MetadataDescriptor *List, MetadataBuffer Record,
                                const std::string &Path, uint32_t Indent);

/// Is there nothing to print?
bool isMetadataTreeEmpty(const MetadataDescriptor *List, MetadataBuffer Record);

/// Writes a line for each difference between two answers to the same tree. Complaints about the
/// tree go to the request's callback.
uint32_t diffMetadataStructures(llvm::raw_ostream &OS, const DumpRequest &Request,
                                MetadataBuffer First, MetadataBuffer Second,
                                const MetadataDescriptor *List, const llvm::Twine &Path);

} // namespace zcc

#endif
