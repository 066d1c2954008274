//===- Assembler_test.cpp - Programs from text to object and back ---------===//

#include "Assembly/Assembler/Assembler.h"
#include "Assembly/Assembler/Tables/InstructionTable.h"
#include "Assembly/Disassembler/Listing.h"
#include "Assembly/Disassembler/ObjectListing.h"
#include "Assembly/Disassembler/TextWriter.h"
#include "ShaderObject/Records.h"
#include "llvm/Support/Endian.h"
#include <gtest/gtest.h>

using namespace llvm;
using namespace zgpu;
using namespace zgpu::assembly;

namespace {

/// All diagnostics of a text, each with the columns that it is about.
std::string getMessages(const std::string &Text, const AssemblerOptions &Options = {}) {
  // Parses with the given options and turns each finding into one line, 'line:first-last message',
  // with its notes below. The last column is inclusive: a finding in column 7 with length 4 reads
  // 7-10, and one of length 1 names the same column twice. An empty string means that nothing was
  // found, not even a warning.
  std::string Messages;
  for (const Diagnostic &Finding : parseAssembly(Text, Options).diagnostics) {
    const SourceLocation &At = Finding.location;
    Messages += formatMessage(At.line, ":", At.column, "-", At.column + At.length - 1, " ",
                              Finding.message, "\n");
    for (const DiagnosticNote &Note : Finding.notes)
      Messages += "note: " + Note.text + "\n";
  }
  return Messages;
}

constexpr char Program[] = R"(
dcl_archtype Oriole;
L0:
  (sy)mov.f32f32 r0.x, c1.y;
  (ss)(rpt2)add.f (clamp)r1.x, (r)(neg)r0.x, (abs)c4.x;
  ldg.f32 r4.x, g[r2.x + 8], 4;
  br !p0.x, L0;
  stg.f32 g[r2.x + 300], r4.x, 2;
  end;
  nop;
)";

// Takes one program the whole way: text, object, bytes, object again, listing, and text once more.
// The words of code must be the same at both ends.
TEST(Assembler, FromTextToObjectAndBack) {
  AssemblyResult Result = parseAssembly(Program, {});
  // The messages come from a second parse, which runs only when the check fails.
  ASSERT_TRUE(Result.program) << getMessages(Program);
  std::string Bytes;
  raw_string_ostream OS(Bytes);
  ASSERT_TRUE(writeShaderObject(OS, encodeProgram(*Result.program)));

  // From here on the object comes from the bytes, so writer and reader are tested along with the
  // encoder.
  ShaderObject Object;
  ASSERT_TRUE(readShaderObject(OS.str(), Object));
  EXPECT_EQ(Object.header.architecture, Oriole);
  // The section is read as records of 32 words, and the constants of shader_info are word numbers
  // in such a record.
  auto Info = Object.records<std::array<uint32_t, 32>>(SECT_SHADER_INFO).front();
  // The load writes four components from r4.x, which has the scalar number 4 * 4 = 16. The last
  // one is 19, so 20 scalars are in use, and these fill 5 registers of four. The other
  // instructions stay below that.
  EXPECT_EQ(Info[shader_info::FullScalarRegs], 20u); // r4.x and three more
  EXPECT_EQ(Info[shader_info::FullVec4Regs], 5u);
  EXPECT_EQ(Info[shader_info::ConstRegCount], 5u); // c4.x
  auto Stage = Object.records<std::array<uint32_t, 48>>(SECT_STAGE_META_INFO).front();
  // Six instructions of 8 bytes, from 'mov' to 'end'. The 'nop' behind 'end' isn't counted, and
  // neither are label and declaration.
  EXPECT_EQ(Stage[2], 6 * 8u); // up to the end

  auto Words = Object.records<uint64_t>(SECT_SHADER_CODE);
  std::string Listing;
  raw_string_ostream ListingOS(Listing);
  printISAListing(ListingOS, Oriole, Words, AssemblySource);
  // The declaration is put in front of the listing, since the default options would have the text
  // assembled for Kite.
  AssemblyResult Again = parseAssembly("dcl_archtype Oriole;" + ListingOS.str(), {});
  ASSERT_TRUE(Again.program) << Listing;
  // Compares encoded words and not text, because one instruction can be spelled in more than one
  // way.
  EXPECT_EQ(encodeProgram(*Again.program).records<uint64_t>(SECT_SHADER_CODE), Words) << Listing;
}

// Compares the complete output for each text, so a case also fails when a further message appears.
// A text that has only a warning on an instruction closes with 'end;', as the program would
// otherwise get the warning shown under 'The whole program'. The default architecture is Kite,
// which the messages about missing support name; cases for others declare theirs.
TEST(Assembler, Mistakes) {
  // Numbers in the messages can be worked out. 1024 in 11 signed bits is -1024. 'r47.y' has the
  // index 47 * 4 + 1 = 189, and the 3 further elements reach 192, one past the last register 191.
  // 'r9.x' is index 36, which makes 37 components. 1065353216 is 0x3F800000, the bits of 1.0 as a
  // float.
  struct {
    const char *Text, *Messages;
  } Cases[] = {
      // The next line is still checked; errors stand before warnings.
      {"mova1 a1.y, hr0.x;\nadd.f r1.x, r2.x;\nend; end 5;",
       "2:1-5 error IncorrectOperandCount: add.f expects 1 destination and 2 source operands\n"
       "3:6-10 error IncorrectOperandCount: end has no operands but 1 were given\n"
       "1:10-10 warning AddrRegWithComponentId: Address register a1 should not have a component "
       "ID\n"},
      {"Loop: Loop: jump Missing;",
       "1:7-10 error LabelRedefinition: Label 'Loop' is already defined\n"
       "1:18-24 error UndefinedLabel: Label 'Missing' is undefined\n"},
      // Architectures
      {"min3.f r1.x, r2.x, r3.x;",
       "1:1-6 error UnsupportedOpcode: min3.f is not supported on Kite\n"
       "note: Support for this was added in Oriole1. Consider updating your `dcl_archtype` "
       "declaration.\n"},
      {"dcl_archtype jacana;",
       "1:14-19 error UnsupportedArchitecture: Jacana is not supported by the current assembler "
       "and must be one of: Kite, Loon (Nightjar), Oriole (Merlin), Quail, Oriole1\n"},
      {"add.f r1.x, l4.x, r3.x;",
       "1:13-16 error UnsupportedOperandType: LM-broadcast is not supported on Kite\n"
       "note: Support for this was added in Oriole. Consider updating your `dcl_archtype` "
       "declaration.\n"},
      {"min.f hr1.x, r2.x, r3.x;",
       "1:1-23 error UnsupportedDC: Instruction requires destination convert but does not support "
       "it\n"
       "note: Support for this was added in Loon. Consider updating your `dcl_archtype` "
       "declaration.\n"},
      // Registers
      {"add.f r48.x, r2.x, r3.x;",
       "1:7-11 error IllegalRegisterIndex: GPR vector index must be in range [0,48)\n"},
      {"add.f r1.xy, r2.x, r3.x;",
       "1:7-11 error IllegalRegisterSwizzle: Registers cannot have swizzled components\n"},
      {"mov.f32f32 r<a1 + 3>, r2.x;",
       "1:14-15 error InvalidOperand: Relative addressing requires base register a0\n"},
      {"mov.f32f32 r0.x, c<a0 + 600>;",
       "1:23-27 error IllegalRelativeOffset: Relative addressing offset must be in the range "
       "[-512, 511] on Kite and earlier\n"},
      // Arithmetic
      {"(rpt2)(nop1)add.f r1.x, r2.x, r3.x;",
       "1:7-12 error IllegalMergedNop: Can't have merged nops when rpt flag is used\n"},
      {"add.u r1.x, r2.x, (neg)r3.x;",
       "1:20-22 error IllegalSourceFlag: add.u does not change the sign of source 1\n"},
      {"add.f r1.x, c2.x, c3.x;",
       "1:19-22 error IllformedInstruction: Only one source can be a Constant for ALU2 "
       "instruction\n"},
      {"add.s r1.x, r2.x, 1024;",
       "1:19-22 error OutOfRangeImmediate: ALU signed immediate operand must fit in 11 bits signed "
       "(1024 will be truncated to -1024)\n"},
      {"add.f r1.x, r2.x, 3.0;",
       "1:19-21 error UnsupportedFloatImmediate: ALU instructions only support the following "
       "floating-point values as immediates:\n    0.0, 0.5, 1.0, 2.0, 4.0, pi, e, 1/pi, log2(10), "
       "log2(e), 1/log2(10), 1/log2(e)\n"},
      {"mad.f32 r1.x, r2.x, r3.x;", "1:1-24 error IncorrectOperandCount: mad.f32expects 4 operands "
                                    "(1 destination and 3 sources) "
                                    "but 3 were provided\n"},
      {"mad.f32 r1.x, r2.x, c3.x, r4.x;",
       "1:21-24 error IllegalSource: Source 1 of mad.f32 can only be a GPR or uGPR\n"},
      {"mad.f32 r1.x, r2.x, r3.x, 1.0;",
       "1:27-29 error IllegalSource: mad.f32 does not support immediate sources\n"
       "note: Support for this was added in Oriole. Consider updating your `dcl_archtype` "
       "declaration.\n"},
      {"mad.u16.lo r1.x, hr2.x, hr3.x, hr4.x;",
       "1:1-36 error UnsupportedDC: Instruction requires destination convert but does not support "
       "it\n"},
      {"shrm.b32 r1.x, 4096, r3.x, r4.x;",
       "1:16-19 error OutOfRangeImmediate: ALU3 signed immediate operand must fit in 12 bits "
       "unsigned (4096 will be interpreted as 0)\n"},
      {"shrm.b32 r1.x, c5.x, r3.x, r4.x;",
       "1:16-19 error IllegalSource: shrm.b32 does not support constant registers as sources\n"},
      {"dcl_archtype Oriole; madsh.u16 r1.x, h(5), r3.x, hr4.x;",
       "1:50-54 error SourcePrecisionMismatch: Source 2 of madsh.u16 must be full precision\n"},
      {"dp2acc r1.x, (signed)(low)r2.x, (high)r3.x, r4.x;",
       "1:23-25 error MismatchedHighLowFlag: dp2acc expects source 0 to have (high) or (low) flag "
       "that matches source 1\n"},
      {"mad32.f16 r1.x, hr2.x, hr3.x, r4.x; end;",
       "1:1-9 warning DeprecatedOpcode: mad32.f16 is accepted on Kite for backwards compatibility, "
       "but its encoding is only valid from Loon on\n"},
      {"dcl_archtype Quail; saml (f32)(xyzw)r1.x, r2.x, c128.x, s#1, t#2;",
       "1:49-54 error IllegalSource: saml src1 cannot be this constant register: its number has "
       "bits that are the ilod modifier\n"},
      {"dcl_archtype Quail; quad_shuffle.brcst (u32)(xOOO)r1.x, r2.x, c256.x;",
       "1:63-68 error IllegalSource: quad_shuffle src1 cannot be this constant register: its "
       "number "
       "has bits that are the mode of the shuffle\n"},
      {"dcl_archtype Quail; samb.clp (f32)(xyzw)r1.x, r2.x, 100, s#1, t#2;",
       "1:53-55 error ConflictingModifier: An immediate as src1 cannot be used together with s34, "
       "clp, 1D, lodz, gather4 mode, or img sub-opcode modifiers from conv on\n"},
      {"flat.b r1.x, hr2.x;",
       "1:14-18 error SourcePrecisionMismatch: Source 0 of flat.b must be full precision\n"},
      {"rsqh r1.x, hr2.x;", "1:1-16 error UnsupportedDC: Instruction requires destination convert "
                            "but does not support it\n"},
      {"sin r1.x, (abs)(neg)r2.x;",
       "1:17-19 error OverridingSourceFlag: source flag overrides previous modifier\n"},
      // Moves
      {"mov r0.x, r1.x;", "1:1-14 error MissingDataTypeModifier: mov requires source and "
                          "destination data types to be specified\n"},
      {"mov.f32f16 hr0.x, r1.x;",
       "1:5-10 error UnsupportedConversion: mov does not support type conversions\n"},
      {"cov.u8u32 r0.x, hr1.x;",
       "1:5-9 error UnsupportedConversion: cov does not support type conversions\n"},
      {"mov.s16s16 hr0.x, 7; end;",
       "1:19-19 warning IgnoredOperandPrecision: Source 0 of mov will be interpreted as half "
       "precision\n"},
      {"mov.f32f32 r0.x, p0.x;",
       "1:18-21 error InvalidOperand: MOV source operand must be GPR, uGPR, constant register, "
       "mbreg, or immediate\n"},
      {"mova r0.x, hr1.x;", "1:6-9 error IllegalDestination: Destination of mova must be a0\n"},
      {"cov.s8_32s32 r0.x, 300;",
       "1:20-22 error OutOfRangeImmediate: Source 0 of cov must fit in 8 bits (300 does not)\n"},
      {"dcl_archtype Oriole; mova.r.u32 a0, -1, 0, 9; mova.r.u32 a0, 1.0, 0, 9;",
       "1:37-38 error OutOfRangeImmediate: Source 0 of mova.r must fit in 14 bits (-1 does not)\n"
       "1:62-64 error OutOfRangeImmediate: Source 0 of mova.r must fit in 14 bits (1065353216 does "
       "not)\n"},
      // Flow
      {"br p0.x, -5;", "1:10-11 error DeprecatedBranchTarget: Missing '#' in front of br target "
                       "operand; should be: #-5\n"},
      {"jump PCreg;", "1:6-10 error IllegalTarget: jump does not support using PCReg as target\n"},
      // Memory
      {"ldg r1.x, g[r2.x], 1;",
       "1:1-20 error MissingDataTypeModifier: ldg requires LDST datatype modifier\n"},
      {"ldg.u64 r1.x, g[r2.x], 1;",
       "1:5-7 error UnsupportedDataType: ldg does not support u64 datatype\n"},
      {"ldg.f32 hr1.x, g[r2.x], 1;", "1:9-13 error UnexpectedOperandPrecision: Destination of ldg "
                                     "must be full precision\n"},
      {"stg.f32 l[5], r1.x, 1;",
       "1:9-12 error IllegalSource: Destination of stg must be Global memory\n"},
      {"ldg.f32 r1.x, g[r2.x + 4096], 1;",
       "1:22-27 error OutOfRangeImmediate: Immediate offset must be a 13-bit signed integer\n"},
      {"ldg.f32 r1.x, g[r2.x], 5;", "1:24-24 error OutOfRangeImmediate: Immediate source 1 of ldg "
                                    "must have a value of 1, 2, 3, or 4\n"},
      {"ldg.f32 r47.y, g[r2.x], 4; end;",
       "1:9-13 warning MaxGPRCountExceeded: Maximum number of available full GPRs exceeded (index "
       "189 + element count of 3 > max of 192)\n"},
      // The whole program
      {"dcl_num_full_scalar_regs 3;\nmov.f32f32 r9.x, r0.y;",
       "2:1-3 warning EndOfStream: The program has no 'end'\n"
       "1:1-24 warning FullGPRFootprintExceeded: The program uses 37 components of full registers, "
       "but declares 3\n"},
      // Declarations
      {"dcl_chip_id 1, 2;", "1:1-16 error IncorrectOperandCount: DCL_CHIP_ID expects 1 integer "
                            "operand but 2 were provided\n"},
      {"dcl_chip_id -1;",
       "1:13-14 error IllegalOperand: Operand of DCL_CHIP_ID must be a 32-bit unsigned integer\n"},
      {"dcl_constantRamMode 0x1;",
       "1:21-23 error IllegalOperand: Operand of DCL_CONSTANTRAMMODE must be 0, 1, 2, or 3\n"},
      {"dcl_sm VS; dcl_input_control_point_count 3;",
       "1:12-42 warning DclInstrIgnoredForSM: DCL_INPUT_CONTROL_POINT_COUNT is ignored for the "
       "current shader mode (only supported for HS and DS)\n"},
      {"dcl_sm DS; dcl_tessellator_domain VS;",
       "1:35-36 error IllegalTessellatorDomain: Operand 0 of DCL_TESSELLATOR_DOMAIN must be a "
       "tessellator domain\n"},
      {"dcl_program_start Nowhere;",
       "1:19-25 error UndefinedLabel: Label 'Nowhere' is undefined\n"},
      {"dcl_base_object \"\"\"\nAAAA\nA/\"\"\";",
       "3:2-2 error BadBaseObjectString: Non-base-64 character '/' found in base object "
       "declaration\n"},
      {"dcl_base_object \"AAAAA\";", "1:22-22 error BadBaseObjectString: More characters needed "
                                     "for a valid base-64 encoding\n"},
      {"dcl_base_object \"AAAA\";",
       "1:17-17 error BadBaseObjectString: The base object is damaged or incomplete\n"},
      {"dcl_archtype Loon; ldg.f32 r1.x, g[er0.x], 1; end;",
       "1:36-40 error UnsupportedOperandType: EFU local register is not supported on Loon\n"
       "note: Support for this was added in Oriole. Consider updating your `dcl_archtype` "
       "declaration.\n"},
      {"atomic.cmpxchg.l.u32 r1.x, l[r2.x], r47.w; end;",
       "1:37-41 warning MaxGPRCountExceeded: Maximum number of available full GPRs exceeded (index "
       "191 + additional count of 1 > max of 192)\n"},
      {"dcl_initial_tex_entry 0, 0, 0, 4294967295, 1, 1, 0;",
       "1:32-41 warning MaxGPRCountExceeded: Maximum number of available full GPRs exceeded (index "
       "4294967295 + additional component count of 0 > max of 192)\n"},
      {"dcl_initial_tex_entry 0, 0, 0, 4, 1, 1, 0; dcl_initial_tex_entry 0, 0, 0, 4, 1, 1, 0;\n"
       "dcl_initial_tex_entry 0, 0, 0, 4, 1, 1, 0; dcl_initial_tex_entry 0, 0, 0, 4, 1, 1, 0;\n"
       "dcl_ps_tex_uid 7;",
       "3:1-14 error TooManyInitialTextures: Defining new initial texture would exceed the maximum "
       "number of entries (4)\n"},
      {"dcl_const uint8, c0.x, 1;",
       "1:11-15 error IllegalSymbolDatatype: Datatype operand of DCL_CONST must one of int16, "
       "int32, uint16, uint32, float16, or float32\n"},
      {"dcl_const int32, r0.x, 1;",
       "1:18-21 error IllegalSymbolRegister: Register ID operand of DCL_CONST must be a half or "
       "full constant register\n"},
      {"dcl_resource s#0, UNorm, TEX2D, 0;",
       "1:14-16 error IllegalResource: DCL_RESOURCE can only declare texture (t#) and uav (u#) "
       "resources\n"},
      {"dcl_cb_store_mapping float32, c1.x, [-1], cb[1]+16;",
       "1:37-40 error IllegalBufferNumComp: Operand 2 of DCL_CB_STORE_MAPPING must be an immediate "
       "index (number of components)\n"},
      {"dcl_symbol _a, [0], v1, float32, attribute;",
       "1:12-13 warning TrimmedSymbolName: For compatibility with old assembler, symbol name '_a' "
       "will be trimmed to 'a'\n"
       "1:34-42 warning UnsupportedSymbolType: Attribute symbols are only supported in vertex "
       "shaders (symbol declaration will be ignored)\n"},
      {"dcl_symbol x, [0], r1073741824, float32, input;",
       "1:20-30 warning MaxGPRCountExceeded: Maximum number of available full GPRs exceeded (index "
       "4294967295 +  of 3 > max of 192)\n"},
      {"dcl_stream_output x, r0, v1, float32;",
       "1:22-23 error IllegalArraySize: Operand 1 of DCL_STREAM_OUTPUT must be of the form  m0, "
       "m1, etc.\n"},
      {"dcl_stream_output x, m0, v99999999999, float32;",
       "1:26-37 error IllegalSymbolRegister: Operand 2 of DCL_STREAM_OUTPUT must be a half or full "
       "GPR, half or full constant register, or an identifier with an optional swizzle\n"},
      // Resources
      {"ldib.untyped.u32.1d.1.unpacked.base0 r1.x, r2.x, 3;",
       "1:32-36 error IllegalModifier: Base modifier must be specified after src2 mode\n"},
      {"ldib.untyped.s32.1d.1.unpacked r1.x, r2.x, 3;",
       "1:14-16 error UnsupportedDataType: ldib without .typed only supports u16 and u32 "
       "datatypes\n"},
      {"ldib.untyped.u32.1d.1.unpacked hr1.x, r2.x, 3;",
       "1:32-36 error IllegalDestination: Destination of ldib must be a full precision GPR\n"},
      {"ldc.x r1.x, 256, 0;",
       "1:13-15 error IllegalSource: Source 1 of ldc must be a GPR, uGPR, or an 8-bit unsigned "
       "integer immediate\n"
       "1:1-18 warning MissingLengthModifier: ldc requires length modifier (will default to .1)\n"},
      // Atomics
      {"atomic.add.u32 r1.x, g[r2.x], r3.x;",
       "1:1-34 error MissingMemTypeModifier: atomic.add require a memory type modifier (one of l, "
       "g, or gen)\n"},
      {"atomic.add.g.soc.u32 dr63.x, g[r2.x], r3.x;",
       "1:22-27 error IllegalDestination: atomic.add destination must be a GPR\n"},
      {"dcl_attributes_addr 64; atomic.add.g.gpu.u32 r1.x, g[r47.w], r3.x; end;",
       "1:54-58 warning MaxGPRCountExceeded: Maximum number of available full GPRs exceeded (index "
       "191 + additional count of 1 > max of 192)\n"},
      {"resinfo.typed.u32.1d.mode0 r47.z, 3; end;",
       "1:28-32 warning MaxGPRCountExceeded: Maximum number of available full GPRs exceeded (index "
       "190 + additional count of 2 > max of 192)\n"},
      {"atomic.b.add.untyped.1d r1.x, r2.x, 1;",
       "1:1-37 error MissingDataTypeModifier: atomic.b.add requires a datatype modifier\n"},
      // Words
      {"raw_instruction 0x1;", "1:1-19 error IllegalPseudoInstruction: Use of raw instructions is "
                               "not supported by the current configuration\n"}};
  for (auto &Case : Cases)
    EXPECT_EQ(getMessages(Case.Text), Case.Messages) << Case.Text;
}

// A statement without its last semicolon, and a part of the message that it must cause.
struct StatementCase {
  const char *Statement, *Message; ///< no message: it is accepted
};

void expectMessages(ArrayRef<StatementCase> Cases) {
  // Puts the statement between 'dcl_archtype Oriole; ' and '; end;', so an accepted statement
  // causes no warning about a missing 'end'. A given message only has to occur somewhere in the
  // output; other findings may stand beside it. With an empty message the output has to be empty,
  // so there a warning fails the case as well.
  for (const StatementCase &Case : Cases) {
    std::string Text = formatMessage("dcl_archtype Oriole; ", Case.Statement, "; end;");
    std::string Messages = getMessages(Text);
    // *Case.Message is the first character, which is zero for an empty string.
    EXPECT_TRUE(*Case.Message ? StringRef(Messages).contains(Case.Message) : Messages.empty())
        << Case.Statement << ": " << Messages;
  }
}

TEST(Assembler, Textures) {
  // A few limits by example: 300 cut to 8 bits is 44, s#16 is the first sampler beyond 4 bits, and
  // feedback index 8 the first beyond [0, 7]. Modifiers change the count of operands: '.o' asks
  // for a src1, so 'sam.o' with four operands misses one, while plain 'sam' is complete with four.
  // Where a message is empty, the case shows an accepted neighbour of a rejected form, as
  // 'sam.fb.7' does for 'sam.fb.8'.
  expectMessages({
      {"sam (f32)(xyzw)r1.x, r2.x, s#0, t#0", ""},
      {"sam.s.s (f32)(xyzw)r1.x, r2.x, s#0, t#0",
       "Shadow map modifier should only be specified once"},
      {"gather4r.s.l (f32)(xyzw)r1.x, r2.x, s#0, t#0",
       "Linear modifier cannot be used together with shadow map or 3D modifiers"},
      {"gather4r.s.clp (f32)(xyzw)r1.x, r2.x, r3.x, s#0, t#0",
       "CLP modifier cannot be used together with shadow map or 3D modifiers"},
      {"isam.so.clp (f32)(xyzw)r1.x, r2.x, r3.x, s#0, t#0",
       "CLP modifier cannot be used together with source optimization modifier"},
      {"sam.rck.fb (xyzw)r1.x, r2.x, s#0, t#0", "Residence check (rck) cannot be used in"},
      {"sam.fb.7 r1.x, r2.x, s#0, t#0", ""},
      {"sam.fb.8 r1.x, r2.x, s#0, t#0", "Index of sampler feedback must be in the range [0, 7]"},
      {"sam.1 (f32)(xyzw)r1.x, r2.x, s#0, t#0", "sam ignores an index without sampler feedback"},
      {"dsx.fb (xyzw)r1.x, r2.x", "dsx ignores sampler feedback"},
      {"tcinv.fb", "tcinv ignores sampler feedback"},
      {"sam.base3 (f32)(xyzw)r1.x, r2.x, r3.x", "requires src2 to be enabled (s2en)"},
      {"sam.s2en.mode2.base9 (f32)(xyzw)r1.x, r2.x, r3.x",
       "Only src2 modes 1, 3, and 7 can have a bindless base ID >= 8"},
      {"sam.s34.3d (f32)(xyzw)r1.x, r2.x, s#0, t#0", "arrays (missing .s)(missing .a)\n"},
      {"dsxpp.0 (xyzw)r1.x, r2.x", "dsxpp only supports pair ID until Loon"},
      {"img (f32)(xyzw)r1.x, r2.x, s#0, t#0", ".ssd, .mn, .conv, .macroSAD, .macroSSD, .pack4SAD"},
      {"img.pcmn.s2en.mode1 (f32)(xyzw)r1.x, r2.x, r3.x", "img only supports src2 modes 0 and 4"},
      // Destinations
      {"sam (xyzw)r1.x, r2.x, s#0, t#0", "sam requires destination to have datatype modifier"},
      {"sam (f32)r1.x, r2.x, s#0, t#0", "sam requires destination to have mask modifier"},
      {"sam (f32)r1.xyzw, r2.x, s#0, t#0", "warning SwizzleUsedAsMask"},
      {"brcst.active.w4 (f32)r1.x, r2.x", "(will default to 1 for backwards compatibility)"},
      {"sam (u8)(xyzw)hr1.x, r2.x, s#0, t#0", "sam does not support u8 destination type"},
      {"sam (f32)(xyzw)hr1.x, r2.x, s#0, t#0", "must be a full register"},
      {"sam (f32)(xyzw)sr48.x, r2.x, s#0, t#0", "must be a GPR or the dummy register"},
      // Sources
      {"sam (f32)(xyzw)r1.x, r2.x, s#0", "expects 4 operands (dst, src0, s#, t#) but 3 were"},
      {"sam.o (f32)(xyzw)r1.x, r2.x, s#0, t#0", "Src1 was omitted but is required"},
      {"sam.o (f32)(xyzw)r1.x, r2.x, s#0, s#0", "expects 5 operands (dst, src0, src1, s#, t#)"},
      {"saml (f32)(xyzw)r1.x, r2.x, hr3.x, s#0, t#0", "saml must have the same precision"},
      {"saml (f32)(xyzw)r1.x, r2.x, 5, s#0, t#0", "saml does not support immediate src1"},
      {"saml.ilod (f32)(xyzw)r1.x, r2.x, 300, s#0, t#0", "8-bit range (will be truncated to 44)"},
      {"sam.clp (f32)(xyzw)r1.x, r2.x, c5.x, s#0, t#0", "A constant register as src1 cannot be"},
      {"sam (f32)(xyzw)r1.x, r2.x, s#16, t#0", "in the range of a 4-bit unsigned integer"},
      {"sam (f32)(xyzw)r1.x, r2.x, t#0, s#0", "IncorrectDescriptor: Expecting sampler ID"},
      {"tcinv r1.x", "tcinv expects no operands but 1 were provided"},
  });
}

TEST(Assembler, MatricesRaysAndBlocks) {
  // Several rules can meet in one instruction. The address of 'ldl.blk' is either a register or an
  // immediate, so 'l[sr48.x + 4]' is refused, and with an immediate one more operand is expected.
  // 'ldib.k' accepts only 'c[a1]' as its destination. 'm[256]' is one above the range [0, 255].
  // Where a default is taken, as u32 for 'resinfo', a finding is still expected.
  expectMessages({
      {"ldm (rmajor)r1.x, m[0]", "ldm requires a matrix shape modifier"},
      {"ldm.m16n16.l (rmajor)r1.x, m[0]", "ldm requires a matrix memory datatype modifier"},
      {"stm.m48n48.l.u8 m[0], (rmajor)r1.x", "M component of matrix shape modifier must be one of"},
      {"stm.m16n16.l.s8 m[0], (rmajor)r1.x", "Only u8, u16, and u32 are allowed"},
      {"stm.m16n16.l.u8 m[256], (rmajor)r1.x", "must be in the range [0, 255]"},
      {"stm.m16n16.l.u8 m[0], (rmajor)(linear)r1.x", "doesn't support layout flags"},
      {"malu_wmma.m16n16.f8E4M3F16 m[0], (rmajor)(linear)r1.x, (rmajor)(linear)r2.x",
       "note: Support for this was added in Quail"},
      {"malu_wmma.m16n16.f16f32 (sat)m[0], (rmajor)(linear)r1.x, (rmajor)(linear)r2.x",
       "only supports (sat) destination flag when the WMMA datatype is u8u32 or s8s32"},
      {"malu_wmma.m16n16.f16f32 m[0], (rmajor)r1.x, (rmajor)(linear)r2.x",
       "Source 0 of malu_wmma requires a matrix layout flag"},
      {"ldl.blk.f32 r1.x, l[sr48.x], sr49.x", ""},
      {"ldl.blk.f32 r1.x, l[sr48.x + 4], sr49.x", "must either have a base register or immediate"},
      {"ldl.blk.f32 r1.x, l[4], sr49.x", "expects 4 operands when source 0 is an immediate but 3"},
      {"ldl.blk.f32 r1.x, l[r2.x], sr49.x",
       "Source 0 base register of ldl.blk must be a full uGPR"},
      {"stsc c[5], 160, 1", "Source 0 of stsc must be in the range [0, 159] since Oriole"},
      {"stsc c[5], 5, 0", "Source 1 of stsc must be in the range [1, 160] since Oriole"},
      {"prefetch g[r2.x], 129", "Immediate source 1 of prefetch must be in the range [1,128]"},
      {"ldraystk r1.x, g[r2.x], 2", "Source 1 of ldraystk must be 3"},
      {"ldlv.f32 r1.x, l[r2.x], 2", "Source 1 of ldlv must be either 1 or 3"},
      {"ray_intersection r1.x, [r4.x], r6.x, r8.x", "expects 5 operands but 4 were provided"},
      {"ray_intersection r1.x, [r4.x + 4], r6.x, r8.x, r10.x", "a register without an offset"},
      {"tree_traversal.u32 r1.x, r4.x, r5.x, r8.x", "does not support any modifiers"},
      {"tree_traversal dr63.x, r4.x, r5.x, r8.x",
       "Destination 0 of tree_traversal must be a GPR\n"},
      {"tree_traversal r1.x, r4.x, r5.x, sr48.x", "Source 1 of tree_traversal must be a GPR"},
      {"ldib.k.u32.typed.1d.4.mode0 c[a1], r2.x, 3", ""},
      {"ldib.k.u32.typed.1d.4.mode0 c[a0], r2.x, 3", "Destination of ldib.k must be c[a1]"},
      {"ldib.u32.typed.1d.4.mode0.k c[a1], r2.x, 3", "use ldib.k instead (e.g. ldib.k.1)"},
      {"ldc.k.2d.4.mode0 c[a1], 0, 3", "ldc.k does not support dimension modifiers and will"},
      {"ldc.k.257.mode0 c[a1], 0, 3", "Length modifier must fit in the range [1, 256]"},
      {"ldib.blk.gpr.u32.1d.1.mode2 sr50.x, sr48.x, r2.x", "only supports src2 modes 0, 1, 4, and"},
      {"stib.blk.2d.1.mode0 r1.x, sr48.x, 3", "stib.blk requires a datatype modifier"},
      {"stib.blk.u32.2d.1.mode0 r1.x, sr48.x, 3", ""},
      {"ldib.m.typed.u32.1.unpacked.mode0 r1.x, r2.x, 3", "ldib.m requires a dimension modifier"},
      {"resinfo.typed.1d.mode0 r1.x, 3", "is missing (will default to u32)"},
      {"resinfo.u32.1d.mode0 r1.x, 3", ""},
  });
}

TEST(Assembler, LanesAndAliases) {
  // The last group depends on counting registers. With 'dcl_num_full_scalar_regs 5' a real use of
  // r40.x is reported, as its index 40 * 4 = 160 makes 161 components. An alias replaces the
  // register only for the instruction right behind it: a 'nop' in between ends it, and a write to
  // r40.x still counts. With (rpt1) the alias covers r40.x and r40.y. Further above, 40000 in 16
  // signed bits is 40000 - 65536 = -25536.
  expectMessages({
      {"shfl.xor.u32 r1.x, r2.x, 255", ""},
      {"shfl.xor.u32 r1.x, r2.x, 256", "must fit in 8 bits unsigned (will be interpreted as 0)"},
      {"shfl.xor.u32 r1.x, r2.x, 0x5",
       "Source 1 of shfl.xor must be a full precision GPR, uGPR, or unsigned 8-bit integer"},
      {"shfl.up.u16 r1.x, hr2.x, 1", "Destination of shfl.up must be a half GPR"},
      {"shfl.up.u32 r1.x, r63.x, 1", "Source 0 of shfl.up must be a full GPR"},
      {"shfl.up.w4.w8.u32 r1.x, r2.x, 1", "Shuffle width modifier should only be specified once"},
      {"shfl.up r1.x, r2.x", "shfl.up requires a datatype modifier"},
      {"getwid.u32 sr48.x", ""},
      {"getfiberid.u32 sr48.x", "Destination of getfiberid must be a full GPR"},
      {"getspid r1.x, r2.x", "getspid requires LDST datatype modifier"},
      {"pipr.r r1.x, r2.x, r3.x", "UnsupportedOpcode"},
      {"alias.tex.f32 r1.x, r2.x, c3.x",
       "Register source 1 must be uGPR or GPR (all sources of alias.tex must be the same type)"},
      {"alias.tex.f32 r1.x, c2.x, c3.x, c4.x, c5.x",
       "Register source of alias.tex cannot be constant register with 4 sources"},
      {"alias.tex.b16 hr1.x, 40000", "16 signed bits (will be truncated to -25536)"},
      {"alias.tex.f32 r1.x, inf", ""},
      {"alias.tex.f32 r1.x, pi", "Special immediate cannot be used with alias.tex"},
      {"alias.tex.f32 r1.x, 0x5", "Immediate source 0 of alias.tex must be an integer or float"},
      {"alias.tex.16.f32 r1.x, r2.x", "Alias count must be in the range [0, 15]"},
      {"alias.tex.nohelper.f32 r1.x, r2.x", "does not support no helper pixel modifier"},
      {"alias.mem.nohelper.f32 r1.x, r2.x", ""},
      {"(rpt2)alias.tex.f32 r1.x, 1.5", ""},
      {"(rpt2)alias.tex.f32 r1.x, r2.x", "alias.tex cannot use rpt2 flag with a register source."},
      {"(rpt2)alias.rt.f32 rt0.x, 1.5", "alias.rt does not support (rpt*)"},
      {"alias.rt.f32 r1.x, r2.x", "Destination of alias.rt must be a render target (e.g. rt0.x)"},
      {"alias.tex r1.x, r2.x", "alias.tex requires a datatype modifier"},
      // The next instruction reads no real register where an alias gives the value.
      {"dcl_num_full_scalar_regs 5; (rpt1)alias.mem.s32 r40.x, 0; ldc.1.mode1.base0.x r1.x, 0, "
       "r40.y",
       ""},
      {"dcl_num_full_scalar_regs 5; alias.mem.f32 r40.x, r1.x; stg.f32 g[r40.x], r1.x, 1", ""},
      {"dcl_num_full_scalar_regs 5; alias.mem.s32 r40.x, 0; ldc.1.mode1.base0.x r40.x, 0, r40.x",
       "uses 161 components of full registers"},
      {"dcl_num_full_scalar_regs 5; alias.mem.s32 r40.x, 0; nop; ldc.1.mode1.base0.x r1.x, 0, "
       "r40.x",
       "uses 161 components of full registers"},
  });

  // Two components of one target are one output.
  AssemblyResult Result = parseAssembly("dcl_archtype Oriole; alias.rt.f32 rt2.y, c2.x;"
                                        "alias.rt.f32 rt2.w, c2.y; alias.rt.f32 rt0.x, c2.z; end;",
                                        {});
  ASSERT_TRUE(Result.program);
  ShaderObject Object = encodeProgram(*Result.program);
  auto Outputs = Object.records<ZGPUObjSymbol>(SECT_OUTPUT_SYMBOLS);
  ASSERT_EQ(Outputs.size(), 2u);
  // Outputs come in the order of first use, so rt2 stands before rt0. The components y and w of
  // rt2 are bits 1 and 3, which gives 2 + 8 = 10 in one record.
  EXPECT_EQ(Outputs[0].location, 2u);
  EXPECT_EQ(Outputs[0].componentMask, 10u);
  // Both components get their value from an alias, so this mask equals the mask of components.
  EXPECT_EQ(Outputs[0].aliasMask, 10u);
  EXPECT_EQ(Outputs[1].componentMask, 1u);
  EXPECT_EQ(Outputs[1].aliasMask, 1u);

  // A listing brings them along in its base object, behind the code.
  std::string Bytes, Text;
  raw_string_ostream BytesOS(Bytes), TextOS(Text);
  ASSERT_TRUE(writeShaderObject(BytesOS, Object));
  ASSERT_EQ(printShaderObjectAsAssembly(TextOS, ShaderObjectReader(BytesOS.str())), 0u);
  // Nothing is put in front this time: the listing of a whole object has to be a complete source,
  // unlike the instruction listing in the first test.
  Result = parseAssembly(TextOS.str(), {});
  ASSERT_TRUE(Result.program) << Text;
  EXPECT_EQ(encodeProgram(*Result.program).records<ZGPUObjSymbol>(SECT_OUTPUT_SYMBOLS).size(), 2u);
}

/// Each declaration of a value, and the word of the object that it sets.
TEST(Assembler, Declarations) {
  // Word counts 32-bit words from the start of the section. Some values are computed: 5 scalar
  // registers round up to 2 registers of four; a label stands for the number of the instruction
  // behind it, so 'Here' after two 'nop' is 2; c5.x as highest constant makes a count of 6, and so
  // does c4.w with two values, as the second goes to c5.x. 64.0 is 0x42800000 as a float.
  struct {
    const char *Text;
    SectionType Section;
    // The case 'end;' shows the value 2 that the word of 'dcl_constantRamMode' has without a
    // declaration.
    uint32_t Word, Value;
  } Cases[] = {
      {"dcl_metadata_flags 0x10;", SECT_SHADER_INFO, 8, 16},
      {"dcl_wa_errata_loon174_oriole87;", SECT_SHADER_INFO, 8, 1 << 26},
      {"dcl_num_full_scalar_regs 5;", SECT_SHADER_INFO, 3, 2},
      {"end;", SECT_SHADER_INFO, 16, 2},
      {"dcl_constantRamMode 3;", SECT_SHADER_INFO, 16, 3},
      {"dcl_program_start Here; nop; nop; Here: end;", SECT_SHADER_INFO, 1, 2},
      {"dcl_archtype Loon; alias.rt.f32 rt0.x, c5.x; end;", SECT_SHADER_INFO, 6, 6},
      {"dcl_const float32, c4.w, 1.0, 2.0;", SECT_SHADER_INFO, 6, 6},
      {"dcl_program_start 0x100;", SECT_SHADER_INFO, 1, 256},
      {"dcl_ps_tex_opcode 7; dcl_ps_tex_dstdatatype 5;", SECT_INITIAL_TEXTURES, 5, 5},
      {"dcl_vertex_size 4294967295;", SECT_STAGE_META_INFO, 1, 4294967295},
      {"dcl_sm CS;", SECT_COMPUTE_STAGE, 14, 252},
      {"dcl_sm CS; dcl_cs_threadlocalidreg 8;", SECT_COMPUTE_STAGE, 13, 1},
      {"dcl_cs_threadlocalidreg 252;", SECT_COMPUTE_STAGE, 13, 0},
      {"dcl_cs_threadgrouplocaldimnum LocalSizeDim_2D;", SECT_COMPUTE_STAGE, 18, 2},
      {"dcl_cs_offsetyield Here; nop; Here: end;", SECT_COMPUTE_STAGE, 12, 1},
      {"dcl_sm HS; dcl_hs_max_tessfactor 64.0;", SECT_HULL_STAGE, 0, 0x42800000},
      {"dcl_sm HS; dcl_input_control_point_count 3;", SECT_HULL_STAGE, 1, 3},
      {"dcl_sm DS; dcl_input_control_point_count 3;", SECT_DOMAIN_STAGE, 0, 3},
      {"dcl_output_control_point_count 3; dcl_sm HS;", SECT_HULL_STAGE, 2, 3},
      {"dcl_sm GS; dcl_input_primitive PATCH3;", SECT_GEOMETRY_STAGE, 2, 8},
      {"dcl_icb {{1, 2} {3, -1}};", SECT_IMM_CONST_BUF_TAB, 5, UINT32_MAX},
  };
  // The shader mode may be declared after what depends on it: 'dcl_output_control_point_count 3;
  // dcl_sm HS;' still sets the word of the hull stage.
  for (auto &Case : Cases) {
    AssemblyResult Result = parseAssembly(Case.Text, {});
    ASSERT_TRUE(Result.program) << getMessages(Case.Text);
    ShaderObject Object = encodeProgram(*Result.program);
    ArrayRef<uint8_t> Bytes = Object.sections[Case.Section].bytes;
    // The section has to reach beyond the start of the word before it is read. An empty section
    // fails here and not in the access below.
    ASSERT_GT(Bytes.size(), Case.Word * 4) << Case.Text;
    // The object stores words in little-endian order; reading them this way doesn't depend on the
    // host or on the alignment of the bytes.
    EXPECT_EQ(support::endian::read32le(&Bytes[Case.Word * 4]), Case.Value) << Case.Text;
  }
}

/// Each declaration that adds a record, and the record's first words.
TEST(Assembler, ListDeclarations) {
  // Two cases on symbols compare from this byte on and so leave out the first 88 bytes of the
  // record.
  constexpr size_t BehindName = 88;
  // Constant registers appear as scalar numbers: c4.y is 4 * 4 + 1 = 17, c3.z is 14 and c10.x is
  // 40. Swizzles become component numbers, so 'zwxy' is 2, 3, 0, 1. float16 values depend on the
  // mode: without 'dcl_sm CL' 1.5 is stored as the float 0x3FC00000, with it as the half 0x3E00,
  // two to a word. hc4.y is then the upper half of its word, 0x3E000000, and the integer -2 goes
  // into the next one as 0xFFFE.
  struct {
    const char *Text;
    SectionType Section;
    // Counts bytes, unlike Word in the test above, which counts words.
    size_t Offset;
    std::vector<uint32_t> Words;
  } Cases[] = {
      {"dcl_const int32, c4.y, -1, 2, 3, 4;", SECT_CONST_TAB, 0, {~0u, 2, 3, 4, 17, 5, 1}},
      {"dcl_const float32, c4.y, 1.0, 2;", SECT_DEF_CONST_BUF_TAB, 0, {0, 0x3F800000, 2, 0}},
      {"dcl_const float32, c4.y, 1.0;", SECT_CONST_BUF_DESCRIPTORS, 0, {16, 0, 0, 16, 0, 1, 16}},
      {"dcl_const float16, hc4.y, 1.5, 2;", SECT_DEF_CONST_BUF_TAB, 0, {0, 0x3FC00000, 2, 0}},
      {"dcl_sm CL; dcl_const float16, hc4.y, 1.5, -2;",
       SECT_DEF_CONST_BUF_TAB,
       32,
       {0x3E000000, 0xFFFE}},
      {"dcl_sm CL; dcl_const float16, hc4.y, 1.5;", SECT_CONST_TAB, 0, {0x3E00, 0, 0, 0, 17, 0, 0}},
      {"dcl_dx_uav 5, c3.z;", SECT_50, 0, {5, 14}},
      {"dcl_dx_uav 5, c3.z;", SECT_CONST_TAB, 16, {14, 3, 1}},
      {"dcl_resource t#0, UNorm, TEX2D, 0;", SECT_TEXTURE_RESOURCES, 0, {0, 1, 3, 0}},
      {"dcl_resource u#3, Float, STRUCT_BUF, 16;", SECT_UAV_RESOURCES, 0, {3, 5, 12, 16}},
      {"dcl_desc_group u#1, 10, 20, 30, 40;", SECT_RESOURCE_USAGE, 0, {3, 1, 10, 20, 30, 40}},
      {"dcl_initial_tex_entry 1, 0, 2, 4, 15, 1, 6, 1, 2, 3;",
       SECT_INITIAL_TEXTURES,
       0,
       {1, 0, 2, 4, 15, 1, 6, 0, 0, 1, 2, 3}},
      {"dcl_initial_tex_entry 1, 0, 0, 4, 15, 1, 0;", SECT_SHADER_INFO, 36, {8}},
      {"dcl_initial_tex_entry 1, 0, 0, 4, 15, 1, 0; dcl_ps_tex_uid 7;",
       SECT_INITIAL_TEXTURES,
       0,
       {7}},
      {"dcl_cb_store_mapping float32, c10.x, [4], cb[1]+16;",
       SECT_CONST_BUF_DESCRIPTORS,
       0,
       {40, 1, 1, 1, 16, 1, 4}},
      // register class and number, datatype, array size, components, interpolation
      {"dcl_symbol color, [0], r2.zwxy, float32, input, FLAT;",
       SECT_INPUT_SYMBOLS,
       BehindName,
       {0, 2, 1, 0, 2, 3, 0, 1, 1}},
      {"dcl_symbol color, [0], r2.zwxy, float32, input;", SECT_SHADER_INFO, 36, {13}},
      {"dcl_sm VS; dcl_symbol uv, [3], v5.xy, image, varying;",
       SECT_OUTPUT_SYMBOLS,
       BehindName,
       {4, 5, 9, 3, 0, 1, 4, 4, 2, 0, 12}},
      {"dcl_symbol id, [0], memid1, uint32, builtin;", SECT_INPUT_SYMBOLS, 140, {1}},
      {"dcl_stream_output out12.xw, m7, hr3.zw, float16, builtout;",
       SECT_OUTPUT_SYMBOLS,
       80,
       {12, 0, 1, 3, 0, 7, 2, 3, 4, 4, 2, 0, 0, 0, 9, 1}},
  };
  for (auto &Case : Cases) {
    AssemblyResult Result = parseAssembly(Case.Text, {});
    ASSERT_TRUE(Result.program) << Case.Text << getMessages(Case.Text);
    ShaderObject Object = encodeProgram(*Result.program);
    ArrayRef<uint8_t> Bytes = Object.sections[Case.Section].bytes;
    // Covers the whole range that memcpy reads below.
    ASSERT_GE(Bytes.size(), Case.Offset + Case.Words.size() * 4) << Case.Text;
    std::vector<uint32_t> Words(Case.Words.size());
    // Copied and not cast, since an array of bytes doesn't promise the alignment of uint32_t.
    std::memcpy(Words.data(), &Bytes[Case.Offset], Words.size() * 4);
    EXPECT_EQ(Words, Case.Words) << Case.Text;
  }
}

/// The listing of an object is a source that gives the same object, also for kernels, which have
/// fewer records.
TEST(Assembler, ListingAssemblesToTheSameObject) {
  // A failed parse is reported here, and an empty object goes on in place of the program, so the
  // optional isn't read without a value.
  auto Assemble = [](const std::string &Source) {
    AssemblyResult Result = parseAssembly(Source, {});
    EXPECT_TRUE(Result.program) << getMessages(Source);
    return Result.program ? encodeProgram(*Result.program) : ShaderObject();
  };
  // Gives the bytes of the file, in which two objects can be compared as a whole.
  auto Store = [](const ShaderObject &Object) {
    std::string Bytes;
    raw_string_ostream OS(Bytes);
    EXPECT_TRUE(writeShaderObject(OS, Object));
    return OS.str();
  };
  // Both rounds take the same declarations and differ in 'CS' and 'CL'.
  for (bool IsKernel : {false, true}) {
    ShaderObject Object =
        Assemble("dcl_archtype Quail; dcl_sm " + std::string(IsKernel ? "CL" : "CS") +
                 "; dcl_chip_id 0x51010000; dcl_attributes_addr 64; dcl_attributes_uav pixel;"
                 "dcl_constantRamMode 1; dcl_cs_threadgrouplocalx 64; dcl_ps_tex_uid 1;"
                 "add.f r1.x, r2.x, r3.x; end;");
    // An object with these two sections emptied has to come back without them, so they must not be
    // filled again when the listing is assembled.
    if (IsKernel)
      for (SectionType Type : {SECT_STAGE_META_INFO, SECT_27})
        Object.sections[Type].bytes.clear();
    std::string Bytes = Store(Object), Listing;
    raw_string_ostream OS(Listing);
    ASSERT_EQ(printShaderObjectAsAssembly(OS, ShaderObjectReader(Bytes)), 0u);
    // Compares the whole file and not only the code, so a declaration that the listing forgets
    // shows up as a difference.
    EXPECT_EQ(Store(Assemble(OS.str())), Bytes) << OS.str();
  }
}

/// The driver tells the GPU where a kernel begins, and where a preamble ends.
TEST(Assembler, EditedListingMovesWhatStandsBehind) {
  using Record = std::array<uint32_t, 32>;
  // Instruction numbers are 0 for 'nop', 1 for 'ret', 2 for 'shps', 3 for 'shpe' and 4 for 'end'.
  // The test sets the end of the preamble to 3 and the kernel's entry to 2, so both point behind
  // the place where code is added later.
  AssemblyResult Given = parseAssembly("nop; ret; shps L; shpe; L: end;", {});
  ASSERT_TRUE(Given.program);
  ShaderObject Object = encodeProgram(*Given.program);
  // The value is written straight into the encoded object and not taken from the text.
  Object.firstRecord<Record>(SECT_SHADER_INFO)[shader_info::PreambleEnd] = 3;
  // Header and symbol lie behind each other as in the section, so one copy of the struct makes the
  // section's bytes, and one memcpy reads them back.
  struct {
    KernelSectionHeader Header = {};
    ZGPUObjKernelSymbol Kernel = {};
  } Kernels;
  Kernels.Header.numKernels = 1;
  Kernels.Kernel.length = sizeof(Kernels.Kernel);
  Kernels.Kernel.entry = 2;
  const auto *First = reinterpret_cast<const uint8_t *>(&Kernels);
  Object.sections[SECT_KERNELS].bytes.assign(First, First + sizeof(Kernels));
  // The number of records is kept beside the bytes and has to be set by hand.
  Object.sections[SECT_KERNELS].count = 1;
  std::string Bytes, Listing;
  raw_string_ostream BytesOS(Bytes), OS(Listing);
  ASSERT_TRUE(writeShaderObject(BytesOS, Object));
  ASSERT_EQ(printShaderObjectAsAssembly(OS, ShaderObjectReader(BytesOS.str())), 0u);
  // 0 checks that an unedited listing keeps both numbers; 1 and 3 check that they move by as many
  // instructions as were added.
  for (uint32_t NumAdded : {0, 1, 3}) {
    std::string Text = OS.str();
    // find gives the first 'nop;', which is the first instruction of the code, so each new one
    // goes in front of what the two numbers point to.
    for (uint32_t I = 0; I < NumAdded; ++I)
      Text.insert(Text.find("nop;"), "nop;\n");
    AssemblyResult Edited = parseAssembly(Text, {});
    ASSERT_TRUE(Edited.program) << getMessages(Text);
    const ShaderObject Result = encodeProgram(*Edited.program);
    // With 3 added instructions the end of the preamble moves from 3 to 6, and the entry below
    // from 2 to 5.
    EXPECT_EQ(Result.records<Record>(SECT_SHADER_INFO).front()[shader_info::PreambleEnd],
              3 + NumAdded);
    // Overwrites the struct that served as input. The next round doesn't need the old content,
    // because the listing was made before the loop and the expected values are written out.
    std::memcpy(&Kernels, Result.sections[SECT_KERNELS].bytes.data(), sizeof(Kernels));
    EXPECT_EQ(Kernels.Kernel.entry, 2 + NumAdded);
  }
}

/// As the compiler writes them, so that nothing of an operand can be lost on the way.
TEST(Assembler, InstructionsComeBackAsTheyWere) {
  // Each text is one instruction in exactly the spelling of the disassembler, with its spaces, its
  // order of prefixes and its semicolon, since the result is compared character by character. Some
  // values stand at a limit, such as 0x3fff, the largest that 14 bits hold.
  const char *Cases[] = {"(ss)(rpt1) mad.f32 (clamp)r1.x, (neg)(r)r2.x, r3.y, (neg)c4.z;",
                         "shrm.b32 r1.x, 3000, r3.y, (not)r4.z;",
                         "(rpt2) rcp hr1.x, (absneg)(r)r2.x;",
                         "cov.s16u32 (sat)sr48.x, hr5.w;",
                         "mova.r.u32 a0, (0x3fff), 0, 9;",
                         "ldib.untyped.u32.1d.3.unpacked.mode0.base0.offset101 r1.w, r2.y, 7;",
                         "stib.untyped.u32.2d.1.unpacked.mode0.base2 r1.w, r2.y, 200;",
                         "stib.blk.untyped.u32.2d.4.packed.mode0.base0.rck r1.x, sr48.x, 3;",
                         "samMul.a.clp (f32)(xyzw)r1.x, r2.x, r3.x, s#1, t#2;",
                         "ldc.4.mode0.base0.y r1.z, 9, 3;",
                         "atomic.add.g.gpu.u32 r1.y, g[r2.y + 4], r3.z;",
                         "atomic.inc.ln.l.u32 r1.y, l[r2.y];",
                         "atomic.b.add.n.untyped.u32.1d.mode0.base0 r1.x, r2.y, 3;",
                         "atomic.b.add.untyped.s64.1d.mode0.base0 r1.x, r2.y, 3;",
                         "stc.f16 c[12], hr1.x, 3;",
                         "stc c[12], r1.x, 3;",
                         "stsc.f32 c[12], 5, 3;",
                         "dsxpp.1 (xyOO)r1.x, r2.x;",
                         "(ss) bar.l;"};
  // The texts declare no architecture, so the options set it. It has to be the one passed to
  // disassembleISAWord.
  AssemblerOptions Options;
  Options.analyzer.architecture = Oriole;
  for (const char *Text : Cases) {
    AssemblyResult Result = parseAssembly(Text, Options);
    ASSERT_TRUE(Result.program) << getMessages(Text, Options);
    // A missing 'end' is only a warning, so the program exists, and its first word is the
    // instruction under test.
    uint64_t Word = encodeProgram(*Result.program).records<uint64_t>(SECT_SHADER_CODE).front();
    EXPECT_EQ(disassembleISAWord(Word, Oriole), Text);
  }
}

/// The disassembler doesn't print all bits of a word. They must be those of the compiler.
TEST(Assembler, WordsAreThoseOfTheCompiler) {
  // A round trip through text can't show a wrong bit that the listing leaves out, so the whole
  // 64-bit word is compared with a fixed value.
  AssemblyResult Result = parseAssembly("dcl_archtype Quail; priorityreset; end;", {});
  ASSERT_TRUE(Result.program);
  EXPECT_EQ(encodeProgram(*Result.program).records<uint64_t>(SECT_SHADER_CODE).front(),
            0xE658000000000000u);
}

TEST(Assembler, CallerDecides) {
  // The options are changed step by step, and each change stays in force for the lines below it.
  AssemblerOptions Options;
  // Index 189 and three more registers go one beyond the end, as in the Mistakes test.
  const char *TooManyRegisters = "ldg.f32 r47.y, g[r2.x], 4;";
  EXPECT_TRUE(parseAssembly(TooManyRegisters, Options).program);
  // false turns the kind from a warning into an error, and an error means that there is no
  // program.
  Options.analyzer.setWarning(DiagnosticKind::MaxGPRCountExceeded, false);
  EXPECT_FALSE(parseAssembly(TooManyRegisters, Options).program);

  // Raw words are accepted only with this option, and even then not behind a prefix.
  Options.analyzer.allowRawInstructions = true;
  EXPECT_FALSE(parseAssembly("(sy)raw_instruction 0x1;", Options).program);
  AssemblyResult Raw = parseAssembly("raw_instruction 0x123456789abcdef0;", Options);
  ASSERT_TRUE(Raw.program);
  // The word must arrive bit for bit as it was given.
  EXPECT_EQ(encodeProgram(*Raw.program).records<uint64_t>(SECT_SHADER_CODE).front(),
            0x123456789abcdef0u);
}

/// What doesn't fit loses bits, but never changes another field.
TEST(Assembler, ImmediatesAreCutWhenTheCallerWants) {
  // The second text is what the first must shrink to when the upper bits are dropped: 2049 - 2048
  // = 1 in 11 bits, 4294967297 - 4294967296 = 1 in 32 bits, 33 - 32 = 1, 8193 - 8192 = 1 in 13
  // bits, 258 - 256 = 2 in 8 bits and 4097 - 4096 = 1. A bit that spilled over would change a
  // neighbouring field and so the word.
  struct {
    const char *TooLarge, *Cut;
  } Cases[] = {{"add.s r1.x, r2.x, 2049;", "add.s r1.x, r2.x, 1;"},
               {"(nop1)(nop3)add.s r1.x, r2.x, r3.x;", "(nop3)add.s r1.x, r2.x, r3.x;"},
               {"jump #4294967297;", "jump #1;"},
               {"brac.33 #4;", "brac.1 #4;"},
               {"ldg.f32 r1.x, g[r2.x + 8193], 258;", "ldg.f32 r1.x, g[r2.x + 1], 2;"},
               {"stg.f32 g[r2.x], 257, 4;", "stg.f32 g[r2.x], 1, 4;"},
               {"ldl.f32 r1.x, l[8193], 257;", "ldl.f32 r1.x, l[1], 1;"},
               {"stc c[4097], 1, 1;", "stc c[1], 1, 1;"}};
  AssemblerOptions Options;
  // Makes each kind of diagnostic a warning. By default an immediate out of range is an error, and
  // there would be no program to compare.
  Options.analyzer.warningKinds.set();
  Options.analyzer.architecture = Oriole;
  for (auto &Case : Cases) {
    AssemblyResult TooLarge = parseAssembly(Case.TooLarge, Options);
    AssemblyResult Cut = parseAssembly(Case.Cut, Options);
    ASSERT_TRUE(TooLarge.program && Cut.program) << getMessages(Case.TooLarge, Options);
    EXPECT_FALSE(TooLarge.diagnostics.empty()) << Case.TooLarge;
    EXPECT_EQ(encodeProgram(*TooLarge.program).records<uint64_t>(SECT_SHADER_CODE),
              encodeProgram(*Cut.program).records<uint64_t>(SECT_SHADER_CODE))
        << Case.TooLarge;
  }
}

/// Cuts and mixes a program at all places. It must never end the process, and never give an object
/// after an error.
TEST(Assembler, AnyTextIsSafe) {
  // The text joins the small program with a wide choice of declarations and instructions, so that
  // a cut can fall inside a string, a set in braces, a swizzle, a descriptor or a matrix operand.
  const std::string Text = std::string(Program) + R"(
dcl_sm HS; dcl_hs_max_tessfactor 64.0; dcl_program_start L0; dcl_icb {{1, 2.5} {0x10}};
dcl_const int32, c4.y, -1, 2; dcl_cb_store_mapping float32, c10.x, [4], cb[1]+16;
dcl_symbol uv.xy, [3], r2.zwxy, float32, input, FLAT; dcl_stream_output out, m7, v3.x, int32;
dcl_initial_tex_entry 1, 0, 2, 4, 15, 1, 6, 1, 2, 3; dcl_resource t#0, UNorm, TEX2D, 0;
dcl_base_object "";
sam.o.s2en.mode1.base3 (f32)(xyzw)r1.x, r2.x, 200, r3.x; img.hof (f32)(xyzw)r1.x, r2.x, wt#2, s#1, t#2;
malu_wmma.m16n32.u8u32 (sat)m[5], (rmajor)(linear)r1.x, (cmajor)(folded)r2.x; ldc.k.2 c[a1], 2, 3;
ray_intersection r1.x, [r2.x], r3.x, r4.x, r8.x; ldl.blk.u16 hr1.x, l[80], sr48.x, hsr49.x;)";
  // The undamaged text has to be accepted. Otherwise the damaged ones could stop at the error that
  // it has already, and test little.
  ASSERT_TRUE(parseAssembly(Text, {}).program) << getMessages(Text);
  // Each position costs several parses of up to the whole text, so the time grows with the square
  // of the length. Keep that in mind when adding to the text.
  for (size_t At = 0; At < Text.size(); ++At) {
    // Among the variants of a position are the part before it, the part from it on, and the text
    // without the three characters that start there. substr throws when it starts beyond the end,
    // which std::min prevents for the last two positions.
    for (const std::string &Damaged :
         {Text.substr(0, At), Text.substr(At),
          Text.substr(0, At) + Text.substr(std::min(At + 3, Text.size())),
          Text.substr(0, At) + "\xff\0(" + Text.substr(At)}) {
      AssemblyResult Result = parseAssembly(Damaged, {});
      // Warnings alone don't count, as they leave the program in place.
      bool HasError = llvm::any_of(Result.diagnostics, [](const Diagnostic &Finding) {
        // Written with its namespace because LLVM has a DiagnosticSeverity too.
        return Finding.severity == assembly::DiagnosticSeverity::Error;
      });
      // Holds in both directions: no program after an error, and no missing program without an
      // error that explains it.
      EXPECT_EQ(Result.program.has_value(), !HasError);
      // The output is thrown away. What counts is that printing copes with locations in a damaged
      // text, for instance at its very end.
      Result.print(nulls());
      // Encoding runs only on accepted programs; it has to come to an end, and its result isn't
      // looked at.
      if (Result.program)
        encodeProgram(*Result.program);
    }
  }
}

} // namespace
