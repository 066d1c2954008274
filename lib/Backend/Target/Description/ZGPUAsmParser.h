//===- ZGPUAsmParser.h - Reads what the printer writes --------------------===//
//
// For texts at the level of machine instructions, as in dumps of the back end; shaders written by
// hand go through the assembler. An opcode comes back whose text is the one that was read. Where
// several opcodes have the same text, it is the one whose register classes fit best.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_ZGPUASMPARSER_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_ZGPUASMPARSER_H

#include "llvm/ADT/StringRef.h"
#include <optional>
#include <string>

namespace llvm {
class MCAsmParser;
class MCContext;
class MCInst;
class MCInstrInfo;
class MCSubtargetInfo;
class MCTargetAsmParser;
class MCTargetOptions;
} // namespace llvm

namespace zgpu {

struct AsmError {
  unsigned Column; ///< from 1 on
  std::string Message;
};

/// Reads one instruction. Symbols are made in Context. Returns what is wrong, or nothing.
std::optional<AsmError> parseAsmInstruction(llvm::StringRef Line, llvm::MCContext &Context,
                                            llvm::MCInst &Inst);

/// The register with this printed name, in capital or small letters; 0 when there is none.
unsigned matchRegisterName(llvm::StringRef Name);

/// For LLVM's registry of targets.
llvm::MCTargetAsmParser *createZGPUAsmParser(const llvm::MCSubtargetInfo &STI, llvm::MCAsmParser &,
                                             const llvm::MCInstrInfo &MII,
                                             const llvm::MCTargetOptions &Options);

} // namespace zgpu

#endif
