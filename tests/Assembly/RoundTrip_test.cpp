//===- RoundTrip_test.cpp - What assembles must be read back --------------===//
//
// Takes operands that suit a class of instructions, and tries them with each instruction
// of the class, with each suffix and flag that the language has, on each architecture.
// Whatever the checks accept must give a word that the disassembler reads as the same
// instruction: its text must assemble again, to the same word. And a flag on an operand or a
// number must not vanish.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/AsmParser.h"
#include "Assembly/Assembler/Checks/Checks.h"
#include "Assembly/Assembler/Encoder/Encoder.h"
#include "Assembly/Assembler/Tables/InstructionTable.h"
#include "Assembly/Disassembler/TextWriter.h"
#include <gtest/gtest.h>
#include <map>
#include <set>

using namespace llvm;
using namespace zgpu;
using namespace zgpu::assembly;

namespace {

// One way to write the operands for a class. Text is pasted right behind a mnemonic, so it starts
// with a space or with the dot of a suffix, and it is empty where an instruction takes nothing.
struct Template {
  InstructionClass Class;
  const char *Text; ///< suffixes and operands
};

// Each row is tried with each mnemonic of its class, so a row needn't suit them all: what the
// checks refuse is passed over. Only the sum of the rows counts, because at the end of the test
// each supported opcode but RAW_INSTRUCTION must have been assembled from at least one. An
// instruction with a new form of operands therefore needs a row here.
constexpr Template Templates[] = {
    {InstructionClass::ALU2, " r1.x, r2.x, r3.y"},
    {InstructionClass::ALU2, " hr1.x, hr2.x, hr3.y"},
    {InstructionClass::ALU2, " r1.x, hr2.x, c3.y"},
    {InstructionClass::ALU2, " r1.x, hr2.x, hr3.y"},
    {InstructionClass::ALU2, " hr1.x, r2.x, 5"},
    {InstructionClass::ALU2, " dr63.x, 5, r2.x"},
    {InstructionClass::ALU2, " p0.y, r2.x, 0.5"},
    {InstructionClass::ALU2, " r1.x, r2.x, (high)r3.y"},
    {InstructionClass::ALU2, " r1.x, (low)r2.x, (high)r3.y"},
    {InstructionClass::ALU2, " r1.x, r2.x"},
    {InstructionClass::ALU2, " r1.x, c<a0 + 5>"},
    {InstructionClass::ALU2, " hr1.x, hr2.x"},
    {InstructionClass::ALU2, " r1.x, 5"},
    {InstructionClass::ALU2, " PCreg, r2.x, r3.y"},
    {InstructionClass::ALU3, " r1.x, r2.x, r3.y, r4.z"},
    {InstructionClass::ALU3, " r1.x, c2.x, r3.y, c4.z"},
    {InstructionClass::ALU3, " r1.x, 5, r3.y, 0.5"},
    {InstructionClass::ALU3, " r1.x, 3000, r3.y, 5"},
    {InstructionClass::ALU3, " hr1.x, hr2.x, hr3.y, hr4.z"},
    {InstructionClass::ALU3, " r1.x, hr2.x, hr3.y, hr4.z"},
    {InstructionClass::ALU3, " r1.x, hr2.x, hr3.y, r4.z"},
    {InstructionClass::ALU3, ".f32f16f32 r1.x, r2.x, hr3.y, r4.z"},
    {InstructionClass::ALU3, " r1.x, (low)r2.x, (high)r3.y, (low)r4.z"},
    {InstructionClass::ALU3, " r1.x, (signed)r2.x, (unsigned)r3.y, r4.z"},
    {InstructionClass::ALU3, " r1.x, (signed)(high)r2.x, (high)r3.y, r4.z"},
    {InstructionClass::ALU3, ".f16f32 r1.x, hr2.x, hr3.x, 36"},
    {InstructionClass::EFU, " r1.x, r2.x"},
    {InstructionClass::EFU, " hr1.x, c2.x"},
    {InstructionClass::EFU, " r1.x, 0.5"},
    {InstructionClass::EFU, " PCreg, r2.x"},
    {InstructionClass::MOV, ".f32f32 r1.x, r2.x"},
    {InstructionClass::MOV, ".f32f32 r1.x, c2.x"},
    {InstructionClass::MOV, ".f32f16 hr1.x, 1.5"},
    {InstructionClass::MOV, ".s32s32 r<a0 + 3>, -5"},
    {InstructionClass::MOV, ".f16f32 sr48.x, hr2.x, 5"},
    {InstructionClass::MOV, ".f32f32 sr48.x, r2.x, a0"},
    {InstructionClass::MOV, " a0, hr2.x"},
    {InstructionClass::MOV, " a0, hr2.x, 3, 500"},
    {InstructionClass::MOV, " a1, hr2.x"},
    {InstructionClass::MOV, " PCreg, r2.x"},
    {InstructionClass::MOV, " dr63.x, r2.x"},
    {InstructionClass::MOV, " hr1.x, r2.x"},
    {InstructionClass::MOV, ".w64 sr48.x"},
    {InstructionClass::MOV, " sr48.x"},
    {InstructionClass::MOV, ".f32f32 r1.x, r2.x, r3.x, r4.x"},
    {InstructionClass::MOV, ".f32f16 hr1.x, r2.x, r3.x, r4.x, r5.x"},
    {InstructionClass::MOV, ".f32f16 hr1.x, hr2.x, hr3.x, hr4.x, r5.x"},
    {InstructionClass::FLOW, ""},
    {InstructionClass::FLOW, " #-5"},
    {InstructionClass::FLOW, " PCreg"},
    {InstructionClass::FLOW, ".w8 #5"},
    {InstructionClass::FLOW, " p0.y"},
    {InstructionClass::FLOW, " !p0.y, #5"},
    {InstructionClass::FLOW, " !p0.y, p0.z, #5"},
    {InstructionClass::TEX, ""},
    {InstructionClass::TEX, " (f32)(xyzw)r1.x"},
    {InstructionClass::TEX, " (f32)(xyzw)r1.x, r2.x"},
    {InstructionClass::TEX, " (xyoo)r1.x, hr2.x"},
    {InstructionClass::TEX, " (f32)(oooo)r1.x, r2.x, s#1, t#2"},
    {InstructionClass::TEX, ".1 (xyoo)r1.x, r2.x"},
    {InstructionClass::TEX, ".w8 (u16)(xooo)hr1.x, hr2.x"},
    {InstructionClass::TEX, ".horiz (u32)(xooo)r1.x, r2.x"},
    {InstructionClass::TEX, ".brcst (u32)(xooo)r1.x, r2.x, r3.y"},
    {InstructionClass::TEX, " (s32)(xoow)r1.x, t#100"},
    {InstructionClass::TEX, " (s32)(xoow)r1.x, sr48.x, t#100"},
    {InstructionClass::TEX, " (f32)(xyzw)r1.x, r2.x, s#15, t#127"},
    {InstructionClass::TEX, ".v.1d (u8)(xooo)hr1.x, r2.x, s#1, t#2"},
    {InstructionClass::TEX, ".v.1d.offset200 (u16)(xooo)hr1.x, r2.x, s#1, t#2"},
    {InstructionClass::TEX, ".fb.5 r1.x, r2.x, s#1, t#2"},
    {InstructionClass::TEX, ".rck (xooo)r1.x, r2.x, s#1, t#2"},
    {InstructionClass::TEX, ".a.s.3d (f16)(xyzw)hr1.x, hr2.x, s#1, t#2"},
    {InstructionClass::TEX, " (f32)(xyzw)r1.x, r2.x, r3.x, t#2"},
    {InstructionClass::TEX, " (f32)(xyzw)r1.x, r2.x, r3.x, s#1, t#2"},
    {InstructionClass::TEX, " (f32)(xyzw)r1.x, r2.x, c300.x, s#1, t#2"},
    {InstructionClass::TEX, " (f32)(xyzw)r1.x, r2.x, 100, s#1, t#2"},
    {InstructionClass::TEX, ".o (f32)(xyzw)r1.x, r2.x, r3.x, s#1, t#2"},
    {InstructionClass::TEX, ".o (f32)(xyzw)r1.x, r2.x, c300.x, s#1, t#2"},
    {InstructionClass::TEX, ".o (f32)(xyzw)r1.x, r2.x, 3000, s#1, t#2"},
    {InstructionClass::TEX, ".so (f32)(xyzw)r1.x, r2.x, r3.x, s#1, t#2"},
    {InstructionClass::TEX, ".so (f32)(xyzw)r1.x, r2.x, c300.x, s#1, t#2"},
    {InstructionClass::TEX, ".lodz.o (f32)(xyzw)r1.x, r2.x, 200, s#1, t#2"},
    {InstructionClass::TEX, ".lodz.so (f32)(xyzw)r1.x, r2.x, r3.x, s#1, t#2"},
    {InstructionClass::TEX, ".ilod (f32)(xyzw)r1.x, r2.x, 200, s#1, t#2"},
    {InstructionClass::TEX, ".a.iloda (f32)(xyzw)r1.x, r2.x, 200, s#1, t#2"},
    {InstructionClass::TEX, ".s2en.mode0 (f32)(xyzw)r1.x, hr3.x"},
    {InstructionClass::TEX, ".s2en.mode1.base9 (f32)(xyzw)r1.x, r3.x"},
    {InstructionClass::TEX, ".s2en.mode0 (f32)(xyzw)r1.x, r2.x, hr3.x"},
    {InstructionClass::TEX, ".s2en.mode2.base5 (f32)(xyzw)r1.x, r2.x, r3.x"},
    {InstructionClass::TEX, ".s2en.mode6.base6 (f32)(xyzw)r1.x, r2.x, 200"},
    {InstructionClass::TEX, ".s2en.mode7.base9 (f32)(xyzw)r1.x, r2.x, 200"},
    {InstructionClass::TEX, ".s2en.mode4 (f32)(xyzw)r1.x, r2.x, c300.x, sr48.x"},
    {InstructionClass::TEX, ".s2en.mode4 (f32)(xyzw)r1.x, r2.x, r5.x, hr3.x"},
    {InstructionClass::TEX, ".s2en.mode1.base3 (f32)(xyzw)r1.x, r2.x, r5.x, r3.x"},
    {InstructionClass::TEX, ".o.s2en.mode1.base3 (f32)(xyzw)r1.x, r2.x, 200, r3.x"},
    {InstructionClass::TEX, ".hof (f32)(xyzw)r1.x, r2.x, wt#200, s#1, t#2"},
    {InstructionClass::TEX, ".pcmn (f32)(xyzw)r1.x, r2.x, s#1, t#2"},
    {InstructionClass::TEX, ".macrosad (f32)(xyzw)r1.x, r2.x, wt#200, s#1, t#2"},
    {InstructionClass::TEX, ".conv.s2en.mode0 (f32)(xyzw)r1.x, r2.x, r5.x, hr3.x"},
    {InstructionClass::TEX, ".mm.s2en.mode0 (f32)(xyzw)r1.x, r5.x, hr3.x"},
    {InstructionClass::TEX, ".hof.s2en.mode1.base1 (f32)(xyzw)r1.x, r2.x, r3.x"},
    {InstructionClass::TEX, ".pack4ssd.s2en.mode5.base6 (f32)(xyzw)r1.x, r2.x, r5.x, r3.x"},
    {InstructionClass::LDST, ".f32 r1.x, g[r2.x + 300], 3"},
    {InstructionClass::LDST, ".u16 hr1.x, g[r2.x - 300], 3"},
    {InstructionClass::LDST, " r1.x, g[r2.x - 300], 3"},
    {InstructionClass::LDST, ".f32 r1.x, g[r2.x + r3.x + 300], 3"},
    {InstructionClass::LDST, ".f32 r1.x, g[r2.x + (r3.x << 3) + 8], 3"},
    {InstructionClass::LDST, ".f32 r1.x, g[c300.x + r3.x], 3"},
    {InstructionClass::LDST, ".f32 r1.x, l[8000], 200"},
    {InstructionClass::LDST, ".f32 r1.x, l[r2.x + 300], r5.x"},
    {InstructionClass::LDST, ".f32 r1.x, p[r2.x + 300], 3"},
    {InstructionClass::LDST, ".f32 r1.x, gen[r2.x + 300], 3"},
    {InstructionClass::LDST, ".f32 g[r2.x + 300], r1.x, 3"},
    {InstructionClass::LDST, ".f32 g[r2.x - 300], 7, 3"},
    {InstructionClass::LDST, ".f32 g[r2.x + r3.x + 300], r1.x, 3"},
    {InstructionClass::LDST, ".f32 g[r2.x + (r3.x << 3) + 8], r1.x, 3"},
    {InstructionClass::LDST, ".f32 l[8000], r1.x, 200"},
    {InstructionClass::LDST, ".f32 p[r2.x + 300], r1.x, 3"},
    {InstructionClass::LDST, ".f32 p[r2.x + 300], r1.x, 200"},
    {InstructionClass::LDST, ".f32 r1.x, p[r2.x + 300], r16.x"},
    {InstructionClass::LDST, " r1.x, c64.x, r3.x"},
    {InstructionClass::LDST, ".l.u32 r1.x, g[r2.x], r3.x"},
    {InstructionClass::LDST, ".f32 gen[r2.x + 300], r1.x, 3"},
    {InstructionClass::LDST, ".f32 l[8000], g[r2.x + 30], 200"},
    {InstructionClass::LDST, ".f32 g[r2.x + 30], l[8000], 200"},
    {InstructionClass::LDST, " c[3000], g[r2.x + 300], 256"},
    {InstructionClass::LDST, " c[a1], g[r2.x + 300], 256"},
    {InstructionClass::LDST, " c[a1 + 3000], r1.x, 3"},
    {InstructionClass::LDST, ".untyped.u32.2d.4.unpacked.mode0.base0 r1.x, r2.x, 3"},
    {InstructionClass::LDST, ".typed.f16.2d.1.packed.mode1.base2.offset100 hr1.x, r2.x, r3.x"},
    {InstructionClass::LDST, ".typed.f32.3d.1.packed.mode4.base9 sr48.x, hr2.x, 255"},
    {InstructionClass::LDST, ".4.mode0.base0.y r1.x, r2.x, 3"},
    {InstructionClass::LDST, ".1.mode1.base7.w dr63.x, 255, r3.x"},
    {InstructionClass::LDST, ".2.x sr48.x, 200, 3"},
    {InstructionClass::LDST, ".untyped.u32.2d.mode0.base0 r1.x, r2.x, 3"},
    {InstructionClass::LDST, ".l.u32 r1.x, l[r2.x - 300], r3.x"},
    {InstructionClass::LDST, ".g.soc.s32 r1.x, g[r2.x + 4000], r3.x"},
    {InstructionClass::LDST, ".gen.gpu.u64 dr63.x, gen[r2.x], r3.x"},
    {InstructionClass::LDST, ".gen.u32 r1.x, gen[r2.x], r3.x"},
    {InstructionClass::LDST, ".l.u32 r1.x, l[r2.x + 300]"},
    {InstructionClass::LDST, ".g.gpu.u32 dr63.x, g[r2.x + 300]"},
    {InstructionClass::LDST, ".w8.u32 r1.x, r2.x, 200"},
    {InstructionClass::LDST, ".w4.u16 hr1.x, hr2.x, sr48.x"},
    {InstructionClass::LDST, ".u32 sr48.x"},
    {InstructionClass::LDST, ".u16 hr1.x"},
    {InstructionClass::LDST, " r1.x, c2.x, r3.x"},
    {InstructionClass::LDST, " r2.x"},
    {InstructionClass::LDST, ".f32 r1.x, l[sr48.x], sr49.x"},
    {InstructionClass::LDST, ".u16 hr1.x, l[8000], sr48.x, hsr49.x"},
    {InstructionClass::LDST, " c[a1 + 3000], 100, 128"},
    {InstructionClass::LDST, ".u32 r1.x, r2.x, 200"},
    {InstructionClass::LDST, " g[r2.x - 300], 128"},
    {InstructionClass::LDST, " g[r2.x - 300], r1.x, 3"},
    {InstructionClass::LDST, ".f32 r1.x, l[r2.x + 300], 3"},
    {InstructionClass::LDST, " r1.x, [r2.x], r3.x, r4.x, r8.x"},
    {InstructionClass::LDST, " r1.x, [c63.w], r3.x, r4.x, r8.x"},
    {InstructionClass::LDST, " r1.x, r8.x, r12.x, r20.x"},
    {InstructionClass::LDST, ".u32.typed.2d.256.mode1.base2.offset100 c[a1], r2.x, r3.x"},
    {InstructionClass::LDST, ".200.mode0 c[a1], 200, 3"},
    {InstructionClass::LDST, ".u32.2d.4.mode1.base2 sr50.x, sr48.x, sr49.x"},
    {InstructionClass::LDST, ".f16.2d.4.mode0 hr1.x, sr48.x, 3"},
    {InstructionClass::LDST, ".u32.typed.2d.mode1.base2 r1.x, r3.x"},
    {InstructionClass::LDST, ".u32.typed.2d.mode0 r1.x, 3"},
    {InstructionClass::MALU, ".m16n32.l.u8 m[255], (rmajor)r1.x"},
    {InstructionClass::MALU, ".m64n64.f.u32 (cmajor)r1.x, m[200]"},
    {InstructionClass::MALU,
     ".m16n32.u8u32 (sat)m[255], (rmajor)(linear)r1.x, (cmajor)(folded)r2.x"},
    {InstructionClass::MALU,
     ".m16n32.f8E4M3F16 m[255], (rmajor)(linear)r1.x, (cmajor)(folded)r2.x"},
    {InstructionClass::MALU,
     ".m16n32.f16f32 m[255], (cmajor)(folded)r1.x, (rmajor)(linear)r2.x, m[200]"},
    {InstructionClass::SYNC, ""},
    {InstructionClass::SYNC, ".l"},
    {InstructionClass::SYNC, ".all"},
    {InstructionClass::SYNC, ".tex.3.2"},
    {InstructionClass::SYNC, " 5"},
    {InstructionClass::SYNC, ".f32 r1.x, r2.x"},
    {InstructionClass::SYNC, ".b16.15 hr1.x, -5"},
    {InstructionClass::SYNC, ".f32.3 r1.x, 1.5"},
    {InstructionClass::SYNC, ".f32.3 r1.x, -5"},
    {InstructionClass::SYNC, ".f32 r1.x, c2.x, c3.y"},
    {InstructionClass::SYNC, ".u32 r1.x, r2.x, r3.x, sr48.x, r5.x"},
    {InstructionClass::SYNC, ".f32 rt2.y, c2.x"},
    {InstructionClass::SYNC, ".f16 rt2.y, h(1.5)"},
};

/// The architectures that the assembler knows.
constexpr uint32_t Architectures[] = {Kite, Loon, Oriole, Quail, Oriole1};

// Tries one instruction on one architecture. The instruction belongs to the caller and is changed
// in place, and each method puts back what it has changed, so that the next attempt starts from
// the same operands. A decides what must survive the way through the text. Strict decides where
// words are compared, so what only A accepts is held to less.
class RoundTrip {
public:
  // The architecture goes in twice: the options carry it to the analyzer, and program.architecture
  // must agree because assemble hands that program to the encoder.
  RoundTrip(uint32_t Arch, AsmInstruction &Instruction)
      : Arch(Arch), Instruction(Instruction), A(getOptions(Arch)), Strict(getOptions(Arch, true)) {
    A.program.architecture = Strict.program.architecture = Arch;
  }

  /// The instruction as it is and, if that assembles, with each flag and suffix.
  bool tryVariants();

private:
  // Static, because the constructor calls it for A and Strict while the object is still being
  // built.
  static AnalyzerOptions getOptions(uint32_t Arch, bool IsStrict = false) {
    AnalyzerOptions Options;
    Options.architecture = Arch;
    if (IsStrict)
      Options.warningKinds.reset();
    return Options;
  }
  bool tryOne();
  void tryNumbers(AsmOperand &Operand);
  void tryRegister(AsmRegister &Register);
  template <typename T> void tryNumbers(T &Place);
  bool isKeptWhole() const;
  bool isSameInstruction(const AsmInstruction &Read) const;
  std::optional<uint64_t> assemble(const AsmInstruction &Parsed, SemanticAnalyzer &A);

  /// Appends each of Count kinds to List in turn. A suffix can say what holds anyway; other things
  /// must change the word, or a message says that they don't.
  template <typename T, typename Kind>
  void tryEach(std::vector<T> &List, unsigned Count, Kind, bool MustChange) {
    // The word without any addition. One value serves the whole loop, as List is the same again
    // after each round. It is empty if Strict refuses the instruction, and then there is nothing
    // to compare with.
    const std::optional<uint64_t> Plain = assemble(Instruction, Strict);
    // Kinds are made from the numbers 0 to Count - 1, so the enumeration must have no gaps there.
    // The unnamed parameter only tells the compiler which enumeration it is.
    for (unsigned I = 0; I < Count; ++I) {
      T Added = {};
      Added.kind = Kind(I);
      List.push_back(Added);
      // tryOne comes first, so the way through the text is checked whatever MustChange says. If A
      // takes the flag but Strict doesn't, the second word is empty, which differs from Plain, and
      // the expectation holds: only a flag that Strict accepts can be reported as having no
      // effect.
      if (tryOne() && MustChange && Plain) {
        EXPECT_NE(assemble(Instruction, Strict), Plain)
            << disassembleISAWord(*Plain, Arch) << " takes flag " << I << " without any effect";
      }
      // EXPECT goes on after a failure, so this line is reached in each round. An ASSERT would
      // leave the flag behind for the attempts that follow.
      List.pop_back();
    }
  }

  uint32_t Arch;
  // Refers to the statement that the test has parsed, which must outlive this object.
  AsmInstruction &Instruction;
  SemanticAnalyzer A;
  SemanticAnalyzer Strict; ///< takes no warnings
};

// Gives the word, or nothing if the checks refuse the instruction. The parameter A hides the
// member of that name, so that the caller chooses between A and Strict. Checked is new for each
// call and holds nothing of a former attempt.
std::optional<uint64_t> RoundTrip::assemble(const AsmInstruction &Parsed, SemanticAnalyzer &A) {
  CheckedInstruction Checked;
  if (dispatchInstructionCheck(A, Checked, Parsed))
    return encodeInstruction(A.program, Checked, 0);
  return std::nullopt;
}

/// Texts for Kite may have two instructions whose words only later generations know.
bool isUnreadable(uint32_t Arch, unsigned Mnemonic) {
  // This is an optional: a mnemonic without an opcode equals neither of the two and counts as
  // readable.
  auto Op = MnemonicTable[Mnemonic].opcode;
  return Arch == Kite && (Op == Opcode::MAD32_F16 || Op == Opcode::MAD32_BF16);
}

// Compares opcodes and not mnemonics, so two spellings of one opcode may stand for each other.
// Names that start with MAD or PKMAD, and COV, pass whatever was read back; for them only the
// comparisons of text and word in tryOne remain.
bool RoundTrip::isSameInstruction(const AsmInstruction &Read) const {
  const StringRef Name = MnemonicTable[Instruction.mnemonic].name;
  const bool HasNewName = Name.startswith("MAD") || Name.startswith("PKMAD") || Name == "COV";
  return HasNewName ||
         MnemonicTable[Read.mnemonic].opcode == MnemonicTable[Instruction.mnemonic].opcode;
}

// Sends the instruction around once: word, text, parsed text, word again. The result says only
// whether A took the instruction. Mistakes on the way are recorded by the expectations and don't
// change it, so callers can go on with further variants.
bool RoundTrip::tryOne() {
  std::optional<uint64_t> Word = assemble(Instruction, A);
  // An unreadable word still counts as assembled, so the test sees its opcode as reached, though
  // nothing is read back.
  if (!Word || isUnreadable(Arch, Instruction.mnemonic))
    return Word.has_value();
  std::string Text = disassembleISAWord(*Word, Arch);
  std::vector<AsmStatement> Statements;
  MaybeError Error = parseAsmSource(Text, Statements);
  // Stays empty both when the text doesn't parse and when the checks refuse what was parsed, and
  // either is a failure.
  std::optional<uint64_t> Again;
  if (!Error)
    Again = assemble(std::get<AsmInstruction>(Statements.front()), A);
  // Again is asked first: without it Statements may be empty, and front() must not be called.
  EXPECT_TRUE(Again && isSameInstruction(std::get<AsmInstruction>(Statements.front())))
      << MnemonicTable[Instruction.mnemonic].name << " on " << getArchitectureName(Arch)
      << " became '" << Text << "'";
  // The texts are compared even where the words may differ, so that writing and reading settle
  // after one round.
  if (Again) {
    EXPECT_EQ(disassembleISAWord(*Again, Arch), Text) << getArchitectureName(Arch);
  }
  // Equal words are asked for only where Strict takes the instruction too and isKeptWhole finds
  // nothing that the text may lose. Anything else need only come back as the same text.
  if (Again && isKeptWhole() && assemble(Instruction, Strict)) {
    EXPECT_EQ(*Again, *Word) << Text << ' ' << getArchitectureName(Arch);
  }
  return true;
}

/// Flow control takes flags that nobody reads, and .fb stands for .fb.0, which has one bit more.
bool RoundTrip::isKeptWhole() const {
  auto IsFeedback = [](const AsmInstructionModifier &M) { return M.kind == Suffix::FB; };
  // The opcode is dereferenced without a test, which holds because the loop that chooses mnemonics
  // stops at the first one that has none. The suffixes looked at are those of the instruction at
  // this moment, together with one that tryEach may just have added.
  return getInstructionDescriptor(*MnemonicTable[Instruction.mnemonic].opcode).getClass() !=
             InstructionClass::FLOW &&
         none_of(Instruction.modifiers, IsFeedback);
}

/// Tries what is near the limits of fields. Different numbers must give different words.
template <typename T> void RoundTrip::tryNumbers(T &Place) {
  // The former number, put back at the end whatever was refused in between.
  const T Before = Place;
  // Each word with the number that gave it first.
  std::map<uint64_t, int64_t> Seen;
  // Each bit gives the last number that fits below it and the first that doesn't, for both signs.
  // Bit 3 gives 7, 8, -8 and -9, the edges of three unsigned bits and of four signed ones.
  for (unsigned Bit : {0, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 16, 33})
    for (int64_t Number : {(1ll << Bit) - 1, 1ll << Bit, -(1ll << Bit), -(1ll << Bit) - 1}) {
      Place = T(Number);
      std::optional<uint64_t> Word;
      // Place can be narrower than the number or have no sign. In a uint32_t, -1 turns into
      // 4294967295 and 1 << 33 into 0, and the word would be noted for a number that it doesn't
      // hold. So numbers that don't survive the cast are left out.
      if (int64_t(Place) == Number)
        Word = assemble(Instruction, Strict);
      if (!Word)
        continue;
      // try_emplace keeps the entry that was there. If a field of three bits dropped the highest
      // bit of 8, the word would be the one that 0 gave before, Other->second would be 0, and the
      // message would name both numbers.
      auto [Other, IsNew] = Seen.try_emplace(*Word, Number);
      EXPECT_TRUE(IsNew || Other->second == Number)
          << disassembleISAWord(*Word, Arch) << " on " << getArchitectureName(Arch)
          << " stands for " << Number << " and " << Other->second;
      // Only numbers that Strict takes are sent around; the others have left the round above.
      tryOne();
    }
  Place = Before;
}

// Changes the number with the component as it was, then the component with the number as it was,
// and doesn't try all pairs. A register written without a component has only its number tried.
void RoundTrip::tryRegister(AsmRegister &Register) {
  tryNumbers(Register.number);
  if (!Register.component)
    return;
  // Going up by one, four steps lead back to the start: from 2 the loop tries 3, 0, 1 and 2. So no
  // copy is needed to restore it.
  uint32_t &Component = Register.component->component;
  for (int I = 0; I < 4; ++I) { // ends with the one that was there
    Component = (Component + 1) % 4;
    tryOne();
  }
}

// Finds the numbers inside an operand and hands each to the template of the same name. The payload
// is a variant, so at most one branch below runs. Kinds that no branch names keep their numbers
// and get only the flags from tryVariants.
void RoundTrip::tryNumbers(AsmOperand &Operand) {
  // Parts that an address needn't have are skipped: g[r2.x + 300] has neither an offset register
  // nor a shift.
  auto TryRegister = [&](auto &Place) {
    if (Place)
      tryRegister(*Place);
  };
  auto TryValue = [&](auto &Place) {
    if (Place)
      tryNumbers(Place->value);
  };
  if (auto *Register = std::get_if<AsmRegister>(&Operand.payload)) {
    tryRegister(*Register);
  } else if (auto *Relative = std::get_if<AsmRelativeAddress>(&Operand.payload)) {
    TryValue(Relative->offset);
  } else if (auto *Address = std::get_if<AsmMemoryAddress>(&Operand.payload)) {
    // The parts are tried one after another, each with the others as written. A limit that depends
    // on two parts at once is met only if a template already brings one of them near it.
    TryRegister(Address->base);
    TryRegister(Address->offsetRegister);
    TryValue(Address->shift);
    TryValue(Address->offset);
  } else if (auto *Descriptor = std::get_if<AsmDescriptor>(&Operand.payload)) {
    tryNumbers(Descriptor->index.value);
  } else if (auto *Target = std::get_if<AsmTargetOffset>(&Operand.payload)) {
    tryNumbers(Target->value);
  } else if (auto *Immediate = std::get_if<AsmImmediate>(&Operand.payload)) {
    // Other immediates, such as 0.5, keep their value. An int64_t can hold each number of the
    // list, so none is left out by the cast, and the checks themselves must judge even -(1 << 33)
    // - 1.
    if (auto *Integer = std::get_if<int64_t>(&Immediate->value))
      tryNumbers(*Integer);
  }
}

// If the plain instruction is refused, no variant is tried, which keeps the loops over all rows
// and mnemonics short. Each variant changes one thing; two additions at once don't occur.
bool RoundTrip::tryVariants() {
  if (!tryOne())
    return false;
  tryEach(Instruction.prefixes, NumPrefixes, Prefix(), false);
  tryEach(Instruction.modifiers, NumSuffixes, Suffix(), false);
  for (AsmOperand &Operand : Instruction.operands) {
    tryNumbers(Operand);
    // The vector of operands itself isn't touched, so the reference stays good while flags are
    // pushed and popped.
    tryEach(Operand.modifiers, NumOperandFlags, OperandFlag(), true);
  }
  return true;
}

TEST(RoundTrip, EveryInstructionWithEveryModifier) {
  for (uint32_t Arch : Architectures) {
    // Starts empty for each architecture, because an opcode must be reached on each one that
    // supports it.
    std::set<Opcode> Reached;
    for (const Template &T : Templates) {
      std::vector<AsmStatement> Statements;
      // nop only gives the parser a mnemonic to start with: the row " r1.x, r2.x" becomes "nop
      // r1.x, r2.x;". Whether the operands suit an instruction is decided later, in assemble.
      MaybeError Error = parseAsmSource("nop" + std::string(T.Text) + ";", Statements);
      // A row that doesn't parse may leave nothing for front(), so the test ends here.
      ASSERT_FALSE(Error) << T.Text << ": " << Error->message;
      auto &Instruction = std::get<AsmInstruction>(Statements.front());
      // Mnemonics with an opcode stand before the directives, as the vocabulary's test checks, so
      // the loop can end at the first entry that has none.
      for (unsigned I = 0; I < NumMnemonics && MnemonicTable[I].opcode; ++I) {
        Opcode Op = *MnemonicTable[I].opcode;
        if (getInstructionDescriptor(Op).getClass() != T.Class)
          continue;
        // Parsing once for each row is enough, as tryVariants restores what it changes and the
        // mnemonic is replaced here.
        Instruction.mnemonic = I;
        // Opcodes are collected, not mnemonics, so one spelling is enough for an instruction.
        if (RoundTrip(Arch, Instruction).tryVariants())
          Reached.insert(Op);
      }
    }
    for (unsigned I = 0; I < NumMnemonics && MnemonicTable[I].opcode; ++I) {
      Opcode Op = *MnemonicTable[I].opcode;
      // The loop asks only for what the architecture supports. An opcode that was reached without
      // being supported isn't reported.
      bool Exists =
          isArchitectureSupported(getInstructionDescriptor(Op).supportedArchitectures, Arch);
      if (Exists && Op != Opcode::RAW_INSTRUCTION) {
        EXPECT_TRUE(Reached.count(Op))
            << "No template suits " << getMnemonic(Op) << " on " << getArchitectureName(Arch);
      }
    }
  }
}

} // namespace
