//===- StructureWriter.h - Structures of a request as elements ------------===//

#ifndef ZCC_REQUEST_CAPTURE_STRUCTUREWRITER_H
#define ZCC_REQUEST_CAPTURE_STRUCTUREWRITER_H

#include "Request/InputStructures.h"
#include "llvm/Support/raw_ostream.h"

namespace zcc {

/// Writes a structure in the driver's memory. What its layout lacks is left out.
void writeStructure(llvm::raw_ostream &OS, const InputStructureBindings &Bindings, uint32_t Kind,
                    const void *Address, llvm::StringRef Name, llvm::StringRef Indentation = "");

} // namespace zcc

#endif
