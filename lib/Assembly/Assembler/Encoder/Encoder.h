//===- Encoder.h - From checked instructions to instruction words ---------===//
//
// One word for each instruction. The compiler's own encoder writes the same word for
// the same instruction, and the disassembler reads both.
//
// Nothing here reports a mistake in the text: the checks have refused what has no
// place in a word.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_ASSEMBLER_ENCODER_ENCODER_H
#define ZGPU_ASSEMBLY_ASSEMBLER_ENCODER_ENCODER_H

#include "Assembly/Assembler/AsmProgram.h"

namespace zgpu::assembly {

std::vector<uint64_t> encodeInstructions(const AsmProgram &Program);

/// The word of the instruction at Index. Only branches to labels depend on the place.
uint64_t encodeInstruction(const AsmProgram &Program, const CheckedInstruction &Instruction,
                           size_t Index);

} // namespace zgpu::assembly

#endif
