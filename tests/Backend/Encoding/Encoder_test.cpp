/*
 * Sends short pieces of machine code, written as text, through the encoder and compares what comes
 * out: the disassembled words, the error messages and the facts collected about the program. A
 * test first selects a chip, because the choice is shared state that the encoder and the listing
 * both depend on. Then MachineCode holds the function and Encoding runs the encoder over it,
 * keeping a failure as text. Inline assembly is also tested by itself, at the step that puts
 * operands into its text.
 */
#include "../MachineCode.h"
#include "Assembly/Disassembler/Listing.h"
#include "Backend/Encoding/InlineAsm.h"
#include "Backend/Encoding/Validator/InstructionChecker.h"
#include "Backend/Encoding/ZGPUMachineEncoder.h"
#include "Foundation/Architecture.h"
#include "Foundation/Chips.h"
#include "Foundation/Recovery.h"
#include "ShaderObject/ObjectFormat.h"

using namespace llvm;
using namespace zgpu;

static constexpr uint32_t KiteChip = 0x01010000, QuailChip = 0x51010000;

// Encodes the whole function on construction. Afterwards either Error is empty and the encoder
// holds the words and facts, or Error has the message, so a test can expect a failure without
// being ended by it.
struct Encoding {
  explicit Encoding(MachineCode &Code, ObjectShaderType Kind = ObjectShaderType::Fragment)
      : Encoder(*Code.TM, {uint32_t(Kind), 0, false}) {
    Error = runProtected([&] {
      // The label map has to exist before the words are made, since a forward branch needs the
      // position of a block that isn't encoded yet.
      Encoder.buildLabelMap(*Code.MF);
      Encoder.encodeFunction(*Code.MF);
    });
  }

  std::string getText() const {
    std::string Text;
    raw_string_ostream OS(Text);
    // The listing is made for the chip selected at this moment, so the selection must not change
    // between encoding and reading.
    printISAListing(OS, getArchitecture(getTargetFeatures()), Encoder.Words, {true});
    // The last line break is cut off, so one instruction compares as one line, and a pseudo
    // instruction without words as an empty text.
    return StringRef(OS.str()).rtrim().str();
  }

  ZGPUMachineEncoder Encoder;
  std::optional<std::string> Error;
};

/// The disassembler reads what the encoder wrote: the same instruction.
TEST(Encoder, WordsReadAsTheInstruction) {
  // The last number of most rows holds the modifiers as bits. In 147457 = 131072 + 16384 + 1, the
  // repeat count starts at bit 17 and is 1, and bit 14 lets the first source advance, which reads
  // as (rpt1) and (r). Registers are numbered by component: $ur1_a is 192 + 4 = 196 and prints as
  // sr49.x, and offset 3 from $r3_a gives a0 + 15.
  const std::pair<const char *, const char *> Cases[] = {
      // Moves
      {"$r1_a = FMOVrr $r3_b, 1", "mov.f32f32 r1.x, r3.y;"},
      {"$r1_a = IMOVri 70000, 1", "mov.s32s32 r1.x, 70000;"},
      {"$r1_a = FMOVra $r3_a, $hw_a0, 3, 1", "mov.f32f32 r1.x, r<a0 + 15>;"},
      {"$hr1_a = CVTr $r3_a, 256, 1", "cov.f32f16 hr1.x, r3.x;"},
      {"$hw_a0 = HIMOVAr $hr1_a, 1", "mova.s16 a0, hr1.x;"},
      {"$ur1_a = FMOVSri $r3_a, 5, 1", "movs.f32f32 sr49.x, r3.x, 5;"},
      {"$r1_a, $r1_b, $r1_c, $r1_d = FSCTrr $r3_a, $hw_null0, $hw_null0, $hw_null0, 4, 1",
       "sct.f32f32 r1.x, r1.y, r1.z, r1.w, r3.x;"},
      // Two sources: constants, modifiers, repeats, conditions, conversion of the result
      {"$r1_a = FADDrr $c0_y, $r3_a, 2113", "add.f (clamp)r1.x, c0.y, (neg)r3.x;"},
      {"$hr1_a = FADDrr $r2_a, $r3_a, 1", "add.f hr1.x, r2.x, r3.x;"},
      {"$r1_a = IADDrr $r2_a, $r3_a, 147457", "(rpt1) add.s r1.x, (r)r2.x, r3.x;"},
      {"$r1_a = IADDri $r2_a, -5, 1", "add.s r1.x, r2.x, -5;"},
      {"$p0_b = ICMP32prr $r2_a, $r3_a, 4, 1", "cmps.s.eq p0.y, r2.x, r3.x;"},
      {"$r1_a = BARYi 4, $r2_a, $r2_b, 1", "bary.f r1.x, 4, r2.x;"},
      // Three sources, elementary functions
      {"$r1_a = FMAD32rrr $r2_a, $r3_a, $c0_x, 1", "pfma.f32 r1.x, r2.x, r3.x, c0.x;"},
      {"$r1_a = FRCPr $r2_a, 1", "rcp r1.x, r2.x;"},
      {"$r1_a = ANDG32irr 1539, $r2_a, $r3_a, 1", "andg.b32 r1.x, 1539, r2.x, r3.x;"},
      // Textures
      {"$r1_a, $r1_b, $r1_c, $r1_d = FSAMi $r2_a, $r2_b, $hw_null0, $hw_null0, $hw_null0, "
       "$hw_null0, $hw_null0, $hw_null0, $hw_null0, 2, 3, 0, 0, 0, 0, 5",
       "sam (f32)(xOzO)r1.x, r2.x, s#3, t#2;"},
      {"$r1_a, $r1_b = FDSX2D $r2_a, $r2_b, 0, 3", "dsx (xyOO)r1.x, r2.x;"},
      {"$r1_a = QUADBRCST $r2_a, $r5_a, 0, 1", "quad_shuffle.brcst (u32)(xOOO)r1.x, r2.x, r5.x;"},
      // Memory
      {"$r1_a, $r1_b, $r1_c, $r1_d = VLOADg64 $r3_a, $r3_b, -8, 4, 1",
       "ldg.s32 r1.x, g[r3.x - 8], 4;"},
      {"$r1_a = FLOADl $r2_b, 4000, 1, 1", "ldl.f32 r1.x, l[r2.y + 4000], 1;"},
      {"FSTOREg $r1_a, 8, $r3_a, $r3_b, $r3_c, $r3_d, 2, 1", "stg.f32 g[r1.x + 8], r3.x, 2;"},
      {"$r1_a = AADDgs32 $r3_a, $r3_b, 8, $r5_a, 1, 1",
       "atomic.add.g.soc.s32 r1.x, g[r3.x + 8], r5.x;"},
      {"$r1_a, $r1_b, $r1_c, $r1_d = LDCAii 1, 8, 4, 3, 0, 0, 1",
       "ldc.3.mode0.base0.y r1.x, 8, 4;"},
      {"$r1_a, $r1_b, $r1_c, $r1_d = FLDIBOi $hw_null0, $hw_null1, 0, $r3_a, $r3_b, $hw_null0, 5, "
       "9, 0, 4, 0, 0, 1",
       "ldib.typed.f32.2d.4.unpacked.mode0.base0.offset9 r1.x, r3.x, 5;"},
      {"$r1_a = AADDBAs32i $hw_null0, $hw_null1, $r3_a, $hw_null0, $hw_null0, 5, $r1_b, 1, 1, 0, "
       "0, "
       "1",
       "atomic.b.add.untyped.s32.1d.mode0.base0 r1.x, r3.x, 5;"},
      // Synchronisation
      {"FENCEg 4096", "(sy) fence.g.rw.ack;"},
      {"FENCEl 8192", "(ss) fence.l.rw;"},
      {"$r1_a, $hw_null0, $hw_null1, $hw_null2 = ALIAS $c3_x, $hw_null0, $hw_null1, $hw_null2, 1",
       "alias.tex.f32 r1.x, c3.x;"},
      {"NOP 3, 2097152", "(jp)(rpt3) nop;"},
      {"$r1_a, $r1_b, $r1_c, $r1_d = ICONST 0, 0", ""},
  };
  ASSERT_TRUE(selectChip(QuailChip));
  for (auto [Instr, Text] : Cases) {
    SCOPED_TRACE(Instr);
    MachineCode Code(Instr);
    Encoding Result(Code);
    // Comparing with an empty text instead of testing for an error shows the message when it
    // fails.
    EXPECT_EQ(Result.Error.value_or(""), "");
    EXPECT_EQ(Result.getText(), Text);
    // The validator must not stand in the way of it.
    EXPECT_EQ(runProtected([&] { InstructionChecker(*Code.MF).run(); }).value_or(""), "");
  }
}

TEST(Encoder, RefusesWhatNoWordCanSay) {
  // The rows stay just outside a limit where there is one: 1024 is one above the largest
  // immediate, and 7 nops are one above the maximum. The buffer atomic takes its data from $r4_a,
  // although its result is $r1_a and the data would have to start at $r1_b.
  const struct {
    uint32_t Chip;
    const char *Instr, *Message;
  } Cases[] = {
      {QuailChip, "$r1_a = FADDrr $c0_x, $c0_y, 1",
       "Only one source operand of ALU2 can be located in constant memory"},
      {QuailChip, "$r1_a = IADDri $r1_a, 1024, 1", "out of range of (-1024, 1023)"},
      {QuailChip, "$r1_a = FMAD32rrr $r2_a, $c0_x, $r3_a, 1",
       "source1 operand of ALU3 can not be located in constant memory"},
      {QuailChip, "$r1_a = FRCPr $c0_x, 1", "The source0 operand of EFU can not be const"},
      {QuailChip, "NOP 7, 0", "number of nops exceed max of 6!"},
      {QuailChip,
       "$r1_a = AADDBAs32i $hw_null0, $hw_null1, $r3_a, $hw_null0, $hw_null0, 5, $r4_a, "
       "1, 1, 0, 0, 1",
       "must be in the registers behind its result"},
      {KiteChip, "$r1_a, $r1_b, $hw_null0, $hw_null1 = IALIASi 5, 1",
       "Alias with more than one source not supported."},
      {KiteChip, "$hw_null0, $hw_null1, $hw_null2, $hw_null3 = IALIASi 5, 1",
       "Alias without source??"},
  };
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.Instr);
    // The chip is chosen for each row, because the limits of aliases are tested on another one
    // than the rest.
    ASSERT_TRUE(selectChip(Case.Chip));
    MachineCode Code(Case.Instr);
    // The second encoding runs only if the check fails, to show which message came instead.
    EXPECT_TRUE(StringRef(Encoding(Code).Error.value_or("")).contains(Case.Message))
        << Encoding(Code).Error.value_or("no error");
  }
}

/// The driver reserves as many registers as are counted.
TEST(Encoder, CountsRegisters) {
  // A count is the highest component plus one, not the number of registers in use. $r2_a is
  // component 8 and three repeats reach 11, which makes 12. The texture load names four results,
  // but its mask 5 writes only x and z, so the halves end at hr1.z, component 6, and count 7.
  // Uniform registers are counted in whole vectors: ur0 and ur1 are 2.
  const struct {
    const char *Instr;
    uint32_t Full, Half, UniformVec4;
  } Cases[] = {
      {"$r2_a = FADDrr $r0_a, $r0_a, 393217", 12, 0, 0}, // three repeats
      {"$r1_a, $r1_b, $r1_c, $hw_null0 = VLOADg $r0_a, 8, 3, 1", 7, 0, 0},
      {"$hr1_a, $hr1_b, $hr1_c, $hr1_d = FSAMi $r0_a, $r0_b, $hw_null0, $hw_null0, $hw_null0, "
       "$hw_null0, $hw_null0, $hw_null0, $hw_null0, 2, 3, 0, 0, 0, 0, 5",
       2, 7, 0},
      {"$ur1_a = FMOVrr $c9_x, 1", 0, 0, 2},
      {"$r0_a = FMOVra $r3_a, $hw_a0, 0, 1236950581249", 21, 0, 0}, // a0 reaches 9 registers
  };
  ASSERT_TRUE(selectChip(QuailChip));
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.Instr);
    MachineCode Code(Case.Instr);
    // The footprint is copied, since the encoding it belongs to is gone at the end of this
    // statement.
    const RegisterFootprint Use = Encoding(Code).Encoder.Facts.Registers;
    EXPECT_EQ(Use.Full.Components, Case.Full);
    EXPECT_EQ(Use.Half.Components, Case.Half);
    EXPECT_EQ(Use.UniformVec4, Case.UniformVec4);
  }
}

/// Blocks are as long as their words: pseudo instructions take none, inline assembly several.
TEST(Encoder, BranchesFindTheirBlocks) {
  ASSERT_TRUE(selectChip(QuailChip));
  // The words are numbered from 0: the move is 0, ICONST has none, the inline assembly is 1 and 2,
  // the branch 3, the move in bb.1 is 4, the jump 5 and END 6. So the branch goes 6 - 3 = 3 words
  // ahead and the jump 4 - 5 = -1. A wrong length for any instruction before a target would change
  // these distances.
  MachineCode Code("bb.0:\n"
                   "$r5_d = FMOVrr $c0_x, 1\n"
                   "$r1_a, $r1_b, $r1_c, $r1_d = ICONST 0, 0\n"
                   "INLINEASM &\"nop;\\0A\\09nop\", 0\n"
                   "BRANCH $p0_a, %bb.2, 16\n"
                   "bb.1:\n"
                   "$hr9_a = HFMOVrr $hr1_a, 1\n"
                   "JUMP %bb.1, 0\n"
                   "bb.2:\n"
                   "END 0\n");
  Encoding Result(Code);
  EXPECT_EQ(Result.Error.value_or(""), "");
  EXPECT_EQ(Result.getText(), "mov.f32f32 r5.w, c0.x;\n"
                              "nop;\n"
                              "nop;\n"
                              "br !p0.x, #3;\n"
                              "mov.f16f16 hr9.x, hr1.x;\n"
                              "jump #-1;\n"
                              "end;");
  const CodeFacts &Facts = Result.Encoder.Facts;
  EXPECT_EQ(Facts.Registers.Full.MaxVec4, 5);
  // The highest full register is r5.w, component 4 * 5 + 3 = 23.
  EXPECT_EQ(Facts.Registers.Full.Components, 24u);
  EXPECT_EQ(Facts.Registers.Half.MaxVec4, 9);
  // END is word 6, and the fact counts the words up to and including it.
  EXPECT_EQ(Facts.FirstEnd, 7u);
  EXPECT_TRUE(Facts.HasBackwardBranch);
  EXPECT_EQ(Facts.LargestForwardJump, 3);
}

// Half registers come from the numbering by component: r5.x is component 20 with the halves 40 and
// 41, so .hi gives hr10.y, and r2.x is 8, so .lo gives hr4.x. An ampersand before an operand gives
// the bare component number, here 8. Statements end up on lines of their own, and empty ones
// vanish.
TEST(Encoder, InlineAssembly) {
  // Operands: 0 is r2.x, 1 is r5.x to r5.z, 2 is sr49.y, 3 is the number 7
  const std::pair<const char *, const char *> Texts[] = {
      {"mov.f32f32 $0, $1", "mov.f32f32 r2.x, r5.x;\n"},
      {"a $1.xz; b ${1}.s2;;\\0A\\09c &$0 $$ $2 $3", "a r5.xoz;\nb r5.z;\nc 8 $ sr49.y 7;\n"},
      {"a $1.hi,${0}.lo", "a hr10.y,hr4.x;\n"},
      {"", ""},
      {"$", "error: Bad $ operand number in inline asm string: '$'"},
      {"a $4", "error: Bad $ operand number in inline asm string: 'a $4'"},
      {"a $1.00", "error: Swizzle component 00 is ill-formed"},
      {"a $0.up", "error: Unrecognized trailing reg specifier: '.up'"},
      {"a $0.full", "error: .full is not available on reg R2.X"},
      {"&&$0", "error: Register ID '&' must with a variable. (double &)"},
      {"&a", "error: Register ID '&' must with a variable."},
  };
  ASSERT_TRUE(selectChip(QuailChip));
  for (auto [Text, Expected] : Texts) {
    SCOPED_TRACE(Text);
    // The number before each operand is LLVM's flag word: the kind in the low three bits and the
    // number of registers above them. So 10 is one register that is defined, 25 is three that are
    // read, 9 is one that is read, and 13 announces an immediate.
    MachineCode Code(("INLINEASM &\"" + Twine(Text) +
                      "\", 0, 10, def $r2_a, 25, $r5_a, $r5_b, $r5_c, 9, $ur1_b, 13, 7")
                         .str());
    std::string Result;
    // The substitution is called directly, so the texts needn't be real instructions. Its error
    // takes the place of the result, which lets one table hold both outcomes.
    if (auto Error = runProtected([&] { Result = substituteInlineAsmOperands(Code[0]); }))
      Result = "error: " + *Error;
    EXPECT_EQ(Result, Expected);
  }

  // Here the text goes on to the assembler, which doesn't know the instruction. The message must
  // quote the line with the operands already filled in.
  MachineCode Wrong("INLINEASM &\"frobnicate $0\", 0, 10, def $r2_a");
  EXPECT_TRUE(StringRef(Encoding(Wrong).Error.value_or("")).contains("frobnicate r2.x"));
}

TEST(Encoder, RecordsSourcePositionsAndSubstates) {
  ASSERT_TRUE(selectChip(QuailChip));
  // Only the second of three instructions has a position. The subprogram in the metadata names the
  // file, and the debug location refers to it as its scope.
  MachineCode Code("$r1_a = FMOVrr $r2_a, 1\n"
                   "$r1_a = FMOVrr $r3_a, 1, debug-location !DILocation(line: 7, scope: !0)\n"
                   "END 0\n",
                   "",
                   "define void @main() { ret void }\n"
                   "!keep = !{!0}\n"
                   "!0 = distinct !DISubprogram(name: \"main\", file: !1)\n"
                   "!1 = !DIFile(filename: \"blur.bc\", directory: \"/src\")\n");
  SubstateRecord Record = {};
  // The encoder is set up by hand, because Encoding starts in its constructor and would leave no
  // time to ask for positions or attach the record.
  ZGPUMachineEncoder Encoder(*Code.TM, {uint32_t(ObjectShaderType::Compute), 0, false});
  Encoder.RecordsPositions = true;
  // The encoder gets only a pointer, found by the IR function, so the record must live until the
  // function is encoded.
  Encoder.Substates[&Code.MF->getFunction()] = &Record;
  Encoder.buildLabelMap(*Code.MF);
  Encoder.encodeFunction(*Code.MF);

  // The path is the directory and the name of the module, with .cl in place of .bc.
  EXPECT_EQ(Encoder.Facts.SourcePaths, std::vector<std::string>{"/src/blur.cl"});
  const auto &Map = Encoder.Facts.SourceMap;
  ASSERT_EQ(Map.size(), 2u); // no position before word 1 and none behind it
  EXPECT_EQ(Map.at(1).Line, 7u);
  EXPECT_FALSE(Map.at(2).HasScope);
  EXPECT_EQ(Record.numWords, 3u);
  EXPECT_EQ(Record.fullRegisters, 13u); // up to r3.x
}
