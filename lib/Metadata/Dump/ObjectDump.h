//===- ObjectDump.h - A finished shader as text ---------------------------===//
//
// What the bits of the option ShaderDumpFlags ask for, under headings with the stage's name:
// literal constants and code, checksums, statistics in a long and a short form, and the driver's
// tables of variables.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_METADATA_DUMP_OBJECTDUMP_H
#define ZCC_METADATA_DUMP_OBJECTDUMP_H

#include "Symbols/DriverSymbols.h"

namespace zcc {

struct CompileData;

/// These send their text to the driver. Stage is one of the driver's.
void dumpStageObject(uint32_t Stage, llvm::StringRef Object, const StageSymbolTable &Symbols,
                     const CompileData &Data);
/// One of many shaders that have a name in common: "RayGen (2)".
void dumpShaderCode(llvm::StringRef Name, uint32_t Number, llvm::StringRef Object,
                    const CompileData &Data);
void dumpStageSymbols(const StageSymbolTable &Symbols, const CompileData &Data);

} // namespace zcc

#endif
