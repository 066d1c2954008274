//===- StructureText.h - Any of the driver's structures as text -----------===//
//
//   [PAVONA_RT_DESC] (Ver 1.0)                a structure is printed with all that it leads to
//     numRenderTargets:          1
//     formats:                   ZCC_RenderTargetFormat[1]
//       formats[0]:              4 (Uint32)
//
//   [PAVONA_RT_DESC].formats[0]: 4 (Uint32) != 1 (Float16)         two of them are compared
//
// Both follow the rows of Fields.h. They read nothing outside of the memory that a structure came
// in: an array that doesn't lie there has no elements, and the result says so.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_METADATA_DUMP_STRUCTURETEXT_H
#define ZCC_METADATA_DUMP_STRUCTURETEXT_H

#include "Metadata/Dump/DumpRequests.h"
#include "zcc/Metadata/Records.h"
#include "llvm/ADT/Twine.h"
#include "llvm/Support/raw_ostream.h"

namespace zcc {

/// A structure or record, and what lies behind it in the same block. All that it leads to is there.
struct MetadataBuffer {
  const char *data = nullptr;
  uint64_t size = 0;

  /// From a place in it on. Empty when that lies outside.
  MetadataBuffer from(uint64_t Offset) const {
    return Offset < size ? MetadataBuffer{data + Offset, size - Offset} : MetadataBuffer();
  }
  MetadataBuffer from(const void *Address) const {
    const uint64_t Offset =
        reinterpret_cast<uintptr_t>(Address) - reinterpret_cast<uintptr_t>(data);
    return from(Offset);
  }
};

/// Prints a structure in the version that its descriptor names. The first line has no indentation.
/// The result is that of MetadataContext: 0, or NoData when something couldn't be printed.
uint32_t printStructure(llvm::raw_ostream &OS, const DumpRequest &Request,
                        const MetadataDescriptor *Head, MetadataBuffer Data, uint32_t Indent);

/// A comparison found something. Not a failure.
constexpr uint32_t RESULT_DIFFERS = Result::Differs;

/// Writes a line for each field that differs between two structures in our newest layout. Addresses
/// don't count.
uint32_t compareMetadata(llvm::raw_ostream &OS, uint32_t StructureId, MetadataBuffer First,
                         MetadataBuffer Second, const llvm::Twine &Path);

} // namespace zcc

#endif
