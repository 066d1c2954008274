//===- ObjectListing.h - A whole shader object as text --------------------===//
//
// printShaderObjectAsAssembly writes source text that the assembler turns into
// the same object again. listShaderObject writes for people.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_DISASSEMBLER_OBJECTLISTING_H
#define ZGPU_ASSEMBLY_DISASSEMBLER_OBJECTLISTING_H

#include "ShaderObject/ShaderObject.h"
#include "llvm/Support/Error.h"
#include <string>

namespace zgpu {

/// Declarations, code and, as base-64 text, the object itself. Returns 0, or without writing
/// anything 1, 2 or 3 when the header, the shader information or the code can't be read.
uint32_t printShaderObjectAsAssembly(llvm::raw_ostream &OS, const ShaderObjectReader &Reader);

/// The stage as the assembly language calls it; "UNKNOWN" when it has no name for it.
const char *getISAShaderKindName(uint32_t ShaderKind, uint32_t Mode);

/// What the shader does, to be read: labels at the targets of branches, loops indented, values of
/// constants beside the code. The error says in one sentence what is wrong with the bytes.
llvm::Expected<std::string> listShaderObject(llvm::StringRef Bytes);

} // namespace zgpu

#endif
