//===- TextWriter.h - One decoded instruction as a line of assembly text --===//
//
// The text is what the assembler reads:
//
//   (sy)(rpt2)add.f (clamp)r1.x, (r)r2.x, (neg)c3.y;
//
// What a word doesn't say clearly is printed as question marks;
// explainUnreadable says why.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_DISASSEMBLER_TEXTWRITER_H
#define ZGPU_ASSEMBLY_DISASSEMBLER_TEXTWRITER_H

#include "Assembly/Disassembler/ISAInstruction.h"
#include "llvm/Support/raw_ostream.h"
#include <map>
#include <string>

namespace zgpu {

/// Where in a listing an instruction stands, so that branches can name their targets.
struct ISAWriterContext {
  uint64_t position = 0;                  ///< index of the instruction
  std::map<uint64_t, std::string> labels; ///< by the index of the instruction behind them
};

/// Writes one line, without a line break.
void printISAInstruction(const ISAWriterContext &Context, llvm::raw_ostream &OS,
                         const ISAInstruction &Instruction);
std::string formatISAInstruction(const ISAWriterContext &Context,
                                 const ISAInstruction &Instruction);

/// One word by itself; branches name their distance. Arch must be one of the eight.
std::string disassembleISAWord(uint64_t Word, uint32_t Arch);

/// Why the text has question marks in it: a sentence without a point. Empty when it has none.
std::string explainUnreadable(const ISAInstruction &Instruction);

/// A register as all our texts spell it: r12.x, hc3.w, a0.
void printISARegister(llvm::raw_ostream &OS, ISARegisterRef Reg, ISAPrecision Precision);

/// Does a float's text say it all, or are its bits needed?
bool hasExactDecimals(uint32_t Bits, ISAPrecision Precision);

/// The name of a data type; nothing for None.
llvm::StringRef getISATypeName(ISAType Type);

/// What follows the mnemonic, each part with its point.
void printISAModifiers(llvm::raw_ostream &OS, const ISAModifiers &Modifiers);

} // namespace zgpu

#endif
