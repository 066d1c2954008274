//===- ObjectBinary.h - The objects of a request as one file --------------===//
//
// All that a request has made, for a driver that wants to skip the next compile of the same: the
// objects of its stages, the shaders of a ray pipeline, and what the driver has added.
//
// Files of earlier versions have no checksum, so all offsets and sizes are checked one by one. The
// objects of stages stay where they are: the driver keeps the file as long as the request lives.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_METADATA_CONTAINERS_OBJECTBINARY_H
#define ZCC_METADATA_CONTAINERS_OBJECTBINARY_H

#include "Request/CompileData.h"

namespace zcc {

/// Writes ProgramBinaryResult. Returns a set of Result bits.
uint32_t exportProgramObjects(CompileData &Data);

/// Reads ProgramBinary. Returns a set of Result bits.
uint32_t importProgramObjects(CompileData &Data);

/// Empty when there is no such text.
std::u32string readWideStringAt(llvm::StringRef Binary, uint64_t Offset, uint64_t NumBytes);

} // namespace zcc

#endif
