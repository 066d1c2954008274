//===- DumpRequests.h - What a driver's tool wants to see -----------------===//
//
// A dump request as a record, and its steps. Each step does nothing but what it has the input for,
// sends its text to the driver and returns a set of MetadataResult bits.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_METADATA_DUMP_DUMPREQUESTS_H
#define ZCC_METADATA_DUMP_DUMPREQUESTS_H

#include "Foundation/Entry.h"
#include "zcc/DumpRequest.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/ADT/StringRef.h"
#include <string>

namespace zcc {

struct ShaderStatistics;

struct DumpRequest {
#define DUMP_TAG(Tag, Name, Type) zgpu::DriverValue<Type> Name = {};
#include "zcc/DumpTags.def"

  // What the steps find out about the objects.
  bool glRecords = false;    ///< they are from OpenGL ES or Vulkan
  bool plainRecords = false; ///< they are from Direct3D
  uint32_t architecture = 0; ///< of the instructions

  /// The lists that are being read, from the outermost on.
  llvm::SmallVector<const void *, 8> openLists;

  void print(const std::string &Text) const {
    if (textCallback)
      textCallback(handle, Text.c_str());
  }
};

uint32_t readDumpRequestTags(DumpRequest &Request, const TagList *List);

/// The whole request.
uint32_t processDumpRequest(const TagList *List);

// Prints.cpp: one object, a whole program, bare instructions, an answer of ours.
uint32_t dumpObject(DumpRequest &Request);
uint32_t dumpPipeline(DumpRequest &Request);
uint32_t listShaderCode(DumpRequest &Request);
uint32_t printRequestMetadata(DumpRequest &Request);
uint32_t returnRequestMetadata(DumpRequest &Request);

// Comparisons.cpp
uint32_t diffObjects(DumpRequest &Request);
uint32_t diffPipelines(DumpRequest &Request);
uint32_t diffRequestMetadata(DumpRequest &Request);

} // namespace zcc

#endif
