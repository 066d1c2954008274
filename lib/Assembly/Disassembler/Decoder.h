//===- Decoder.h - From an instruction word to its record -----------------===//
//
// The way into the decoder. It keeps no state and accepts every word.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_DISASSEMBLER_DECODER_H
#define ZGPU_ASSEMBLY_DISASSEMBLER_DECODER_H

#include "Assembly/Disassembler/ISAInstruction.h"

namespace zgpu {

/// Takes a word apart. Architectures without these words (below Kite, or unknown ones) are read
/// with the instructions of Oriole1. A word that is no instruction gets the opcode UNKNOWN.
ISAInstruction decodeISAWord(uint32_t Arch, uint64_t Word);

/// The same into a record that exists already; saves time where millions of words are read.
void decodeISAWord(uint32_t Arch, uint64_t Word, ISAInstruction &Instruction);

} // namespace zgpu

#endif
