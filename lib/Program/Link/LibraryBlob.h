//===- LibraryBlob.h - Parts of a pipeline that wait for the others -------===//
//
// An application can compile the vertex part and the fragment part of its pipelines by
// themselves. When the link may still optimise across them, a library holds the modules
// of its stages: a header with their sizes, then one container after another.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_LINK_LIBRARYBLOB_H
#define ZCC_PROGRAM_LINK_LIBRARYBLOB_H

#include "Symbols/DriverSymbols.h"
#include "llvm/ADT/StringRef.h"
#include <array>

namespace zcc {

struct CompileData;
class MetadataContext;

/// The containers of a pipeline by their stages; those that it doesn't have are empty.
using PipelineParts = std::array<llvm::StringRef, NumShaderStages>;

/// Gives the driver a library of these parts.
void writeLibraryBlob(const PipelineParts &Parts, CompileData &Data, MetadataContext &Metadata);

/// Adds what a library holds. Parts point into it. False when it is damaged.
bool readLibraryBlob(llvm::StringRef Library, PipelineParts &Parts);

} // namespace zcc

#endif
