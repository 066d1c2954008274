//===- ProgramEncoder.h - From a checked program to a shader object -------===//

#ifndef ZGPU_ASSEMBLY_ASSEMBLER_ENCODER_PROGRAMENCODER_H
#define ZGPU_ASSEMBLY_ASSEMBLER_ENCODER_PROGRAMENCODER_H

#include "Assembly/Assembler/AsmProgram.h"

namespace zgpu::assembly {

/// The object that the program describes: its base object, if it has one, with other code and with
/// what the declarations say.
ShaderObject encodeProgram(const AsmProgram &Program);

/// Everything but the code, into an object that already has its code.
void encodeMetadata(ShaderObject &Object, const AsmProgram &Program);

/// The words of SECT_STATISTICS.
using InstructionCounts = std::array<uint32_t, 10>;
InstructionCounts countInstructions(const AsmProgram &Program);

} // namespace zgpu::assembly

#endif
