//===- TargetAsmParser.cpp - Our instructions in LLVM's assembly parser ---===//
//
// A client that has LLVM's generic parser finds ours in the registry. The generic one reads labels
// and directives, and hands each instruction to us. It knows no statement that begins with a
// bracket, as ours do when they have flags: `(sy)(rpt1) add.f r0.x, r1.x, r2.x;`. So behind
// everything that it reads we take those that follow.
//
//===----------------------------------------------------------------------===//

#include "Backend/Target/Description/ZGPUAsmParser.h"
#include "llvm/MC/MCInst.h"
#include "llvm/MC/MCParser/MCAsmLexer.h"
#include "llvm/MC/MCParser/MCParsedAsmOperand.h"
#include "llvm/MC/MCParser/MCTargetAsmParser.h"
#include "llvm/MC/MCStreamer.h"
#include <cstring>

using namespace llvm;

namespace zgpu {
namespace {

class ZGPUAsmParser : public MCTargetAsmParser {
public:
  ZGPUAsmParser(const MCSubtargetInfo &STI, const MCInstrInfo &MII, const MCTargetOptions &Options)
      : MCTargetAsmParser(Options, STI, MII) {}

private:
  bool ParseRegister(unsigned &Reg, SMLoc &Start, SMLoc &End) override {
    Start = getTok().getLoc();
    return tryParseRegister(Reg, Start, End) != MatchOperand_Success &&
           Error(Start, "expected a register");
  }
  OperandMatchResultTy tryParseRegister(unsigned &Reg, SMLoc &Start, SMLoc &End) override {
    Reg = matchRegisterName(getTok().getString());
    if (!Reg)
      return MatchOperand_NoMatch;
    Start = getTok().getLoc();
    End = getTok().getEndLoc();
    getParser().Lex();
    return MatchOperand_Success;
  }

  bool ParseInstruction(ParseInstructionInfo &, StringRef, SMLoc Start, OperandVector &) override {
    return readInstruction(Start);
  }
  bool MatchAndEmitInstruction(SMLoc, unsigned &Opcode, OperandVector &, MCStreamer &Out,
                               uint64_t &, bool) override {
    Opcode = Inst.getOpcode();
    Out.emitInstruction(Inst, getSTI());
    readInstructionsWithFlags();
    return false;
  }
  void convertToMapAndConstraints(unsigned, const OperandVector &) override {} // C has none of it
  bool ParseDirective(AsmToken) override { return true; } // we have none of our own
  void onBeginOfFile() override { readInstructionsWithFlags(); }
  void onLabelParsed(MCSymbol *) override { readInstructionsWithFlags(); }

  /// The instruction's text begins at Start. Leaves the lexer behind its end.
  bool readInstruction(SMLoc Start) {
    const StringRef Line(Start.getPointer(), std::strcspn(Start.getPointer(), "\n"));
    Inst.clear();
    const std::optional<AsmError> Problem = parseAsmInstruction(Line, getContext(), Inst);
    getParser().eatToEndOfStatement();
    return Problem &&
           Error(SMLoc::getFromPointer(Line.data() + Problem->Column - 1), Problem->Message);
  }

  void readInstructionsWithFlags() {
    for (; getTok().is(AsmToken::EndOfStatement) || getTok().is(AsmToken::LParen);) {
      if (getTok().is(AsmToken::EndOfStatement))
        getParser().Lex();
      else if (!readInstruction(getTok().getLoc()))
        getStreamer().emitInstruction(Inst, getSTI());
    }
  }

  MCInst Inst; ///< the last one that was read
};

} // namespace

MCTargetAsmParser *createZGPUAsmParser(const MCSubtargetInfo &STI, MCAsmParser &,
                                       const MCInstrInfo &MII, const MCTargetOptions &Options) {
  return new ZGPUAsmParser(STI, MII, Options);
}

} // namespace zgpu
