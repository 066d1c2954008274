//===- InlineAsm.cpp - Inline assembly into instruction words -------------===//

#include "Backend/Encoding/InlineAsm.h"
#include "Assembly/Assembler/Assembler.h"
#include "Assembly/Assembler/Encoder/Encoder.h"
#include "Assembly/Assembler/Encoder/ProgramEncoder.h"
#include "Backend/Encoding/ZGPUMachineEncoder.h"
#include "Foundation/Architecture.h"
#include "Foundation/Chips.h"
#include "ShaderObject/InstructionWord.h"
#include "llvm/IR/InlineAsm.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

// Turns an INLINEASM machine instruction into encoded words in two steps. OperandWriter first
// rewrites the asm string with the allocated registers, one statement a line, and assemble then
// parses and encodes that text. expandInlineAsm runs both, adds the registers, instruction counts
// and kills it finds to Facts, and delivers the words. Text that can't be understood ends the
// compile through report_fatal_error, so no error is handed back to the caller.
static cl::opt<bool>
    PrintInlineAsmSource("print-inline-asm-source", cl::Hidden,
                         cl::desc("Print assembly code generated from inline assembly bocks"));

//===----------------------------------------------------------------------===//
// The text
//===----------------------------------------------------------------------===//

namespace {

// Reads the asm string from left to right: Rest is the part of Text not read yet, and each method
// that recognizes something cuts it off the front and appends the result to Out. An object serves
// for one run, since run() moves Out away.
class OperandWriter {
public:
  explicit OperandWriter(const MachineInstr &MI)
      : MI(MI), Text(MI.getOperand(InlineAsm::MIOp_AsmString).getSymbolName()), Rest(Text) {}

  std::string run();

private:
  /// Components of an operand, by their bits.
  struct Selection {
    uint64_t Components = 1;
    // Set for letters as in $0.xz, which name components in the output; $0.s2 picks one register
    // instead and can still be followed by .lo or .hi.
    bool IsSwizzle = false;
  };

  void writeReference();
  Selection readSelection();
  Register readPart(Register Reg);
  void writeRegister(Register Reg, bool WithComponent);
  void writeSwizzle(unsigned First, uint64_t Components);
  void endStatement();
  [[noreturn]] void refuse(const Twine &Message) const { report_fatal_error(Message, false); }

  unsigned findOperand(unsigned Number, unsigned &Count) const;
  static std::string getName(Register Reg);

  const MachineInstr &MI;
  const StringRef Text;
  StringRef Rest;
  std::string Out;
  bool WantsNumber = false; ///< after '&'
};

/// The name in the assembly language, such as "hr2.x".
std::string OperandWriter::getName(Register Reg) {
  constexpr unsigned FirstUniformVec4 = isa::FirstUniform / 4;
  const auto *RC = ZGPURegisterInfo::getPhysRegClass(Reg);
  if (!ZGPURegisterInfo::isUGPRRegisterClass(RC))
    return StringRef(ZGPURegisterInfo::printReg(ZGPURegisterInfo::getEquivalentGPR(Reg))).lower();
  // The number counts single components, four to a register: 5 gives register 5 / 4 = 1 and letter
  // 5 % 4 = 1, so "sr" with 1 + FirstUniformVec4 and ".y".
  const unsigned Number = ZGPURegisterInfo::getTableEncoding(Reg);
  return (Twine(RC == &ZGPU::HUGPRCRegClass ? "hsr" : "sr") + Twine(Number / 4 + FirstUniformVec4) +
          "." + Twine("xyzw"[Number % 4]))
      .str();
}

/// The machine operand that $Number begins with, and how many it has.
unsigned OperandWriter::findOperand(unsigned Number, unsigned &Count) const {
  // Each operand is a flag immediate followed by its Count machine operands, so the next flag is
  // Count + 1 further on. The walk ends at the first operand that is no immediate where a flag
  // should be.
  for (unsigned I = InlineAsm::MIOp_FirstOperand;
       I < MI.getNumOperands() && MI.getOperand(I).isImm(); I += Count + 1) {
    Count = InlineAsm::getNumOperandRegisters(MI.getOperand(I).getImm());
    if (!Number--)
      return I + 1;
  }
  refuse("Bad $ operand number in inline asm string: '" + Text + "'");
}

OperandWriter::Selection OperandWriter::readSelection() {
  // ".s2" gives the bits 1 << 2 = 4 and ".sa" bit 10. Larger indices are written ".s!<12>"; they
  // must stay below 64 to fit the mask.
  if (Rest.startswith(".s") && Rest.size() > 2 && (isHexDigit(Rest[2]) || Rest[2] == '!')) {
    unsigned Index = hexDigitValue(Rest[2]);
    const bool IsLong = Rest[2] == '!';
    Rest = Rest.drop_front(3);
    if (IsLong && (!Rest.consume_front("<") || Rest.consumeInteger(10, Index) ||
                   !Rest.consume_front(">") || Index >= 64))
      refuse("Badly formed .s<index> in inline asm string: '" + Text + "'");
    return {uint64_t(1) << Index, false};
  }

  if (!Rest.startswith("."))
    return {};
  const StringRef Letters =
      Rest.drop_front().take_while([](char C) { return StringRef("xyzw0").contains(C); });
  // A suffix such as ".lo" has none of these letters and stays in Rest for readPart.
  if (Letters.empty())
    return {};
  Selection Selected{0, true};
  // Letters only set bits, so ".xz" and ".x0z" both give 0b101; a '0' selects nothing.
  for (char C : Letters)
    if (C != '0')
      Selected.Components |= 1 << StringRef("xyzw").find(C);
  if (!Selected.Components)
    refuse("Swizzle component " + Letters + " is ill-formed");
  Rest = Rest.drop_front(Letters.size() + 1);
  return Selected;
}

/// Half of a full register, or the full one that a half belongs to.
Register OperandWriter::readPart(Register Reg) {
  if (!Rest.startswith("."))
    return Reg;
  const StringRef Suffix =
      Rest.take_until([](char C) { return StringRef(" ,;}\t\n").contains(C); });
  Rest = Rest.drop_front(Suffix.size());
  if (Suffix != ".lo" && Suffix != ".hi" && Suffix != ".full")
    refuse("Unrecognized trailing reg specifier: '" + Suffix + "'");

  const auto &TRI = *MI.getMF()->getSubtarget().getRegisterInfo();
  SmallVector<Register, 2> Parts;
  // Constant registers leave Parts empty, so the size check below refuses each suffix on them.
  if (!ZGPU::isConstReg(Reg)) {
    if (Suffix == ".full")
      append_range(Parts, TRI.superregs(Reg));
    else
      append_range(Parts, TRI.subregs(Reg));
  }
  if (Parts.size() != (Suffix == ".full" ? 1 : 2))
    refuse(Suffix + " is not available on reg " + ZGPURegisterInfo::printReg(Reg));
  // The check above makes the index valid: .hi takes the second of two halves, .lo the first, and
  // .full the only larger register.
  return Parts[Suffix == ".hi"];
}

// Letters come from the allocated registers, not from the source text. Components 0b101 on
// registers ending in x, y and z gives ".xoz", where 'o' holds the place of the component left
// out.
void OperandWriter::writeSwizzle(unsigned First, uint64_t Components) {
  Out += '.';
  for (unsigned I = 0; Components >> I; ++I) {
    const char Letter = getName(MI.getOperand(First + I).getReg()).back();
    if (!(Components >> I & 1)) {
      Out += 'o';
      continue;
    }
    assert((I || Letter == 'x' || isPowerOf2_64(Components)) &&
           "Has swizzle like .xyzw but vector doesn't start with x component?");
    Out += Letter;
  }
}

void OperandWriter::writeReference() {
  const bool HasBrace = Rest.consume_front("{");
  unsigned Number, Count = 0;
  if (Rest.consumeInteger(10, Number))
    refuse("Bad $ operand number in inline asm string: '" + Text + "'");
  const unsigned First = findOperand(Number, Count);
  // The brace may close here, as in "${0}.x", or after the selection, as in "${0.x}", which the
  // end of the method handles.
  if (HasBrace)
    Rest.consume_front("}");

  const MachineOperand &Operand = MI.getOperand(First);
  if (Operand.isImm()) {
    Out += std::to_string(Operand.getImm());
  } else if (Operand.isReg()) {
    const Selection Selected = readSelection();
    assert(Log2_64(Selected.Components) < Count && "More component than vector declartion?");
    // The lowest selected bit picks the register: $0.s2 has the bits 4, so the operand at First +
    // 2.
    Register Reg = MI.getOperand(First + countTrailingZeros(Selected.Components)).getReg();
    if (!Selected.IsSwizzle)
      Reg = readPart(Reg);
    // The exchange clears the flag, so one '&' holds for one register only.
    if (std::exchange(WantsNumber, false)) {
      Out += std::to_string(ZGPURegisterInfo::getHWEncoding(Reg));
    } else {
      const std::string Name = getName(Reg);
      // The component is cut from the name because writeSwizzle adds its own.
      Out += Selected.IsSwizzle ? Name.substr(0, Name.find('.')) : Name;
      if (Selected.IsSwizzle)
        writeSwizzle(First, Selected.Components);
    }
  }
  if (HasBrace)
    Rest.consume_front("}");
}

/// Empty statements, as between a semicolon and the next line, are left out.
void OperandWriter::endStatement() {
  const size_t Begin = Out.rfind('\n') + 1; // 0 in the first line
  if (StringRef(Out).drop_front(Begin).trim().empty())
    Out.resize(Begin);
  else
    Out += ";\n";
  Rest = Rest.ltrim(' ');
}

std::string OperandWriter::run() {
  // Longer tokens are tried first: "\n\t" ends a statement while a plain "\n" is dropped, and "$$"
  // must not be taken for a reference. "a;\n\tb" becomes "a;\nb;\n", as the empty statement
  // between ';' and "\n\t" is removed.
  while (!Rest.empty()) {
    if (Rest.consume_front("\n\t") || Rest.consume_front(";")) {
      endStatement();
    } else if (Rest.consume_front("\n")) {
      continue;
    } else if (Rest.consume_front("$$")) {
      Out += '$';
    } else if (Rest.consume_front("$")) {
      writeReference();
    } else if (Rest.consume_front("&")) {
      if (WantsNumber)
        refuse("Register ID '&' must with a variable. (double &)");
      WantsNumber = true;
    } else {
      if (WantsNumber)
        refuse("Register ID '&' must with a variable.");
      Out += Rest.front();
      Rest = Rest.drop_front();
    }
  }
  // The last statement usually has no separator behind it and is closed here.
  endStatement();
  return std::move(Out);
}

} // namespace

std::string substituteInlineAsmOperands(const MachineInstr &MI) { return OperandWriter(MI).run(); }

//===----------------------------------------------------------------------===//
// The words
//===----------------------------------------------------------------------===//

/// Returns the words. The text can also name registers that no constraint mentions.
static std::vector<uint64_t> assemble(StringRef Source, CodeFacts &Facts) {
  using namespace assembly;
  AssemblerOptions Options;
  Options.sourceName = "<INLINE_ASSEMBLY>";
  Options.analyzer.architecture = getArchitecture(getTargetFeatures());
  Options.analyzer.setWarning(DiagnosticKind::DeprecatedBranchTarget, true);
  Options.analyzer.setWarning(DiagnosticKind::UnsupportedLengthModifier, true);
  const AssemblyResult Result = parseAssembly(Source, Options);
  if (Result.program) {
    for (const DeclaredWord &Word : Result.program->declaredWords) {
      const uint32_t *Count = std::get_if<uint32_t>(&Word.value);
      // A count of zero is skipped, since the highest register is the count minus one and would
      // wrap around. A count of 8 adds register 7.
      if (Word.section != SECT_SHADER_INFO || !Count || !*Count)
        continue;
      if (Word.word == shader_info::FullScalarRegs)
        Facts.Registers.Full.add(*Count - 1);
      if (Word.word == shader_info::HalfScalarRegs)
        Facts.Registers.Half.add(*Count - 1);
    }
    const InstructionCounts Counts = countInstructions(*Result.program);
    for (unsigned I = 0; I < NumInstructionCounts; ++I)
      if (I != TextureSamples) // follows from CodeFacts::Samples
        Facts.Counts[I] += Counts[I];
    Facts.Kills += count_if(Result.program->instructions,
                            [](const CheckedInstruction &I) { return I.opcode == Opcode::KILL; });
    return encodeInstructions(*Result.program);
  }
  // Without a program, the assembler's diagnostics become the text of the fatal error.
  std::string Message;
  raw_string_ostream OS(Message);
  Result.print(OS);
  report_fatal_error(StringRef(OS.str()), false);
}

bool ZGPUMachineEncoder::expandInlineAsm(const MachineInstr &MI, uint64_t &Word) {
  // Counts the registers that the operands name; assemble adds those that appear only in the text.
  for (const MachineOperand &Op : MI.operands())
    if (Op.isReg() && Op.getReg())
      countRegister(getHWNumber(Op.getReg()), ZGPUInstrInfo::getRegClassOfReg(MI, Op.getReg()));

  const std::string Source = substituteInlineAsmOperands(MI);
  if (PrintInlineAsmSource)
    dbgs() << "=== Begin Inline Assembly Instructions ===\n"
           << Source << "==== End Inline Assembly Instructions ====\n";

  const std::vector<uint64_t> New = assemble(Source, Facts);
  // Labels stand behind as many words as were counted.
  if (New.size() != ZGPUInstrInfo::getNumISAInstrs(MI))
    report_fatal_error("Inline assembly has statements that are no instructions: '" +
                           Twine(MI.getOperand(InlineAsm::MIOp_AsmString).getSymbolName()) + "'",
                       false);
  if (New.empty())
    return false;
  // Of three words, two go into Words here and the third is returned in Word. The check for an
  // empty list has to come first, as there would be no last word.
  Words.insert(Words.end(), New.begin(), New.end() - 1);
  Word = New.back();
  return true;
}

} // namespace zgpu
