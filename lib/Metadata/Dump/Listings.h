//===- Listings.h - Instructions for those who look for a fault -----------===//

#ifndef ZCC_METADATA_DUMP_LISTINGS_H
#define ZCC_METADATA_DUMP_LISTINGS_H

#include "llvm/ADT/StringRef.h"
#include "llvm/ADT/Twine.h"
#include "llvm/Support/raw_ostream.h"

namespace zcc {

struct DumpRequest;

/// The line in front of a part of a dump.
std::string makeDumpBanner(const llvm::Twine &Title, const llvm::Twine &Name);

/// Code is words of 64 bits. Architecture must be one of the eight.
void writeDisassemblyListing(llvm::raw_ostream &OS, llvm::StringRef Code, uint32_t Architecture);

/// Sends the listing of the request's architecture to its driver.
uint32_t dumpDisassemblyListing(const DumpRequest &Request, llvm::StringRef Code);

/// Constants, instructions and statistics of a shader object, each in an element like XML:
///
///   <asm result="BINNINGVS">
void writeShaderDumpRecords(llvm::raw_ostream &OS, llvm::StringRef Object);

} // namespace zcc

#endif
