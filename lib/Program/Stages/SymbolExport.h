//===- SymbolExport.h - A shader's variables for the driver ---------------===//
//
// A front end knows a shader's variables as Symbols. This makes the driver's table of
// them, which travels with the module until the program is linked.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_STAGES_SYMBOLEXPORT_H
#define ZCC_PROGRAM_STAGES_SYMBOLEXPORT_H

#include "Program/Stages/Compiler.h"

namespace zcc {

/// Which kinds exportSymbolTables takes.
enum class SymbolExport { All, InterfaceOnly };
/// Table must be empty. Kinds without a list stay empty.
void exportSymbolTables(StageSymbolTable &Table, const StageObjects &Objects,
                        SymbolExport Mode = SymbolExport::All);

/// The driver's code for the type of a symbol of this kind; 0xFFFFFFFF when it has none.
uint32_t getDataTypeCode(uint32_t Kind, const Symbol &S);

/// A number that differs when the vectors among the outputs differ. Stages with the same number can
/// replace each other. 0 for OpenGL ES and when all outputs are scalars.
uint32_t computeOutputSignature(const StageSymbolTable &Table, bool IsVulkan);

} // namespace zcc

#endif
