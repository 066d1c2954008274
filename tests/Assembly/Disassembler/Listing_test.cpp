//===- Listing_test.cpp - Listings of code and of whole objects -----------===//

#include "Assembly/Disassembler/Decoder.h"
#include "Assembly/Disassembler/Listing.h"
#include "Assembly/Disassembler/ObjectListing.h"
#include "Foundation/Architecture.h"
#include "ShaderObject/InstructionWord.h"
#include "llvm/Support/Endian.h"
#include <gtest/gtest.h>

using namespace llvm;
using namespace zgpu;

namespace {

// Checks what is built on top of single words: listings with labels and columns, repeated
// instructions split into steps, reasons for question marks, and whole shader objects. The tests
// of code go through list, which collects a listing in a string. The tests of objects start from
// makeObject, which serializes a small fragment shader in memory; its bytes are then printed, cut
// short or patched to see which error comes back. Expected texts are compared down to the spaces,
// so a new column width changes many of them.
constexpr uint64_t category(isa::Category C) { return isa::CategoryCode.put(uint64_t(C)); }

// Offset counts words from the jump itself, so jump(-1) goes to the word before it. As uint32_t,
// -1 is 0xffffffff, the lower half of the word in Shapes.
constexpr uint64_t jump(int32_t Offset) {
  return isa::flow::OpcodeLow.put(2) | isa::flow::Target.put(uint32_t(Offset));
}
// The predicate field stays zero, so this prints as br p0.x.
constexpr uint64_t branch(int32_t Offset) {
  return isa::flow::OpcodeLow.put(1) | isa::flow::Target.put(uint32_t(Offset));
}
constexpr uint64_t Nop = 0, End = isa::flow::OpcodeLow.put(6);
// Reads c2.x (8 = 2 * 4 + 0), the constant for which makeObject supplies a value.
constexpr uint64_t AddConst = category(isa::Category::Alu2) | isa::alu2::Full.put(1) |
                              isa::alu2::Src1Kind.put(1) | isa::alu2::Src1.put(8);

// ArrayRef also accepts a single word, which is how Expansion passes its cases.
std::string list(uint32_t Arch, ArrayRef<uint64_t> Words, const ISAListingOptions &Options) {
  std::string Text;
  raw_string_ostream OS(Text);
  printISAListing(OS, Arch, Words, Options);
  return Text;
}

// Labels are numbered by the position of their target, not by the order of the jumps: word 0 jumps
// to word 2, which is L1, because word 1 is a target too and comes first. The last jump goes to 3
// + 9 = 12, behind the four words; the dump still gives it a label, L2, which no line carries.
TEST(Listing, Shapes) {
  const uint64_t Words[] = {jump(2), Nop, jump(-1), jump(9)};
  EXPECT_EQ(list(Kite, Words, DumpColumns), "     0[01000000_00000002]     jump L1;\n"
                                            "     1[00000000_00000000] L0: nop;\n"
                                            "     2[01000000_ffffffff] L1: jump L0;\n"
                                            "     3[01000000_00000009]     jump L2;\n");
  // Nothing stands behind the last jump, so the assembler gets its distance.
  EXPECT_EQ(list(Kite, Words, AssemblySource), "jump L1;\nL0:\nnop;\nL1:\njump L0;\njump #9;\n");
  // Without options the address column is blank but keeps its width, so the words stay in the same
  // place.
  EXPECT_EQ(list(Kite, {Nop, End}, {}), "      [00000000_00000000] nop;\n"
                                        "      [03000000_00000000] end;\n");
  EXPECT_EQ(list(Kite, {}, DumpColumns), "");
}

TEST(Listing, Expansion) {
  // These options are filled by position, so a new or moved field in ISAListingOptions changes
  // what this line means.
  ISAListingOptions Steps = {true, false, false, true};
  using namespace isa;
  // Repeat 2 means three steps. The destination moves on by one component in each, as does the
  // first source because of Src0Repeat; the second source stays. (sy) belongs to the first step
  // and (ul) to the last.
  constexpr uint64_t Add = category(Category::Alu2) | alu2::Full.put(1) | alu2::Opcode.put(17) |
                           Sy.put(1) | alu2::Repeat.put(2) | Ul.put(1) | alu2::Src0Repeat.put(1);
  constexpr uint64_t Move =
      category(Category::Mov) | mov::Opcode.put(2) | mov::SrcType.put(3) | mov::DstType.put(3);
  // Register1 is left open for the cases. With 8 the steps are independent. With 0 the second step
  // would read r0.x after the first has overwritten it, so the gat must stay whole.
  constexpr uint64_t Gather = Move | mov::RegisterList.put(1) | mov::Register0.put(8) |
                              mov::Register2.put(9) | mov::Register3.put(10);
  // In the case without Repeat, the repeat bits stand for 1 + 2 = 3 nops, which follow as one nop
  // with (rpt2), since that runs three times.
  struct {
    uint64_t Word;
    const char *Text;
  } Cases[] = {
      {Add | alu2::Dst.put(4) | alu2::Src0.put(8) | alu2::Src1.put(12),
       "(sy) add.s r1.x, r2.x, r3.x;add.s r1.y, r2.y, r3.x;(ul) add.s r1.z, r2.z, r3.x;\n"},
      // The third step would read what the first one wrote.
      {Add | alu2::Src0.put(8) | alu2::Src1.put(0), "(sy)(ul)(rpt2) add.s r0.x, (r)r2.x, r0.x;\n"},
      {(Add & ~alu2::Repeat.mask()) | alu2::Src1Repeat.put(1),
       "(sy)(ul) add.s r0.x, r0.x, r0.x;(rpt2) nop;\n"},
      {flow::Repeat.put(3), "(rpt3) nop;\n"},
      {Gather | mov::Register1.put(8), "mov.u32u32 r0.x, r2.x;mov.u32u32 r0.y, r2.x;mov.u32u32 "
                                       "r0.z, r2.y;mov.u32u32 r0.w, r2.z;\n"},
      {Gather | mov::Register1.put(0), "gat.u32u32 r0.x, r2.x, r0.x, r2.y, r2.z;\n"},
      {Move | mov::Register0.put(5) | mov::Register1.put(6) | mov::Register2.put(1) |
           mov::Sat.put(1),
       "cov.u32u32 (sat)r0.x, r1.y;mov.u32u32 r0.y, r1.z;\n"},
      {Move | mov::RegisterList.put(2) | mov::Register0.put(20) | mov::Register1.put(1) |
           mov::Register2.put(2) | mov::Register3.put(3),
       "mov.u32u32 r0.x, r5.x;mov.u32u32 r0.y, r5.y;mov.u32u32 r0.z, r5.z;mov.u32u32 r0.w, "
       "r5.w;\n"},
  };
  for (const auto &C : Cases)
    EXPECT_EQ(list(Kite, C.Word, Steps), C.Text);
  // Forcing splits even the gat that was kept whole above. Only the number of steps is checked,
  // one for each of its four registers.
  Steps.forceExpand = true;
  EXPECT_EQ(StringRef(list(Kite, Gather | mov::Register1.put(0), Steps)).count(';'), 4u);
}

TEST(Listing, QuestionMarksHaveAReason) {
  using namespace isa;
  // An empty reason means that the whole word could be read. Operands are counted from 1 in the
  // sentences.
  struct {
    uint32_t Arch;
    uint64_t Word;
    const char *Reason;
  } Cases[] = {
      {Kite, Nop, ""},
      {Quail, category(Category::Alu2) | alu2::Opcode.put(39),
       "min3.f exists on Oriole1, not on Quail"},
      {Quail, category(Category::Sync) | sync::Opcode.put(15),
       "no synchronisation instruction has opcode 15 with these bits"},
      {Kite, category(Category::Alu2) | alu2::Dst.put(230),
       "destination 1: no register has code 230"},
      {Kite, jump(0) | flow::TargetKind.put(2), "source 1 is missing in the word"},
      {Kite, category(Category::Sync) | sync::Opcode.put(1), "a suffix has bits without a meaning"},
  };
  for (const auto &C : Cases)
    EXPECT_EQ(explainUnreadable(decodeISAWord(C.Arch, C.Word)), C.Reason);
}

//===----------------------------------------------------------------------===//
// Whole objects
//===----------------------------------------------------------------------===//

std::string makeObject(ArrayRef<uint64_t> Words) {
  ShaderObject Object;
  // The header is filled by position with four-byte fields, which is what the offsets in
  // SaysWhatIsWrong rely on: the architecture is at byte 16, the number of sections at 24 and the
  // checksum at 44, here zero.
  Object.header = {ObjectFormatVersion, ObjectMagic, 1, 6,      Oriole, SectionTableOffset,
                   NumSections,         1,           1, 0x4F1A, 0,      0};
  // AssemblySource expects 12, 7 and 3 back as the counts of constant, full and half registers.
  std::array<uint8_t, 128> Info = {};
  Info[24] = 12;
  Info[35] = 4;
  Info[36] = 7;
  Info[40] = 3;
  Object.appendRecord(SECT_SHADER_INFO, Info);
  // 0x3F000000 is 0.5 as a float, the value that the listing shows beside c2.x.
  std::array<uint32_t, 10> Constant = {0x3F000000, 0, 5, 0, 8};
  Object.appendRecord(SECT_CONST_TAB, Constant);
  Object.setCode(Words);
  std::string Bytes;
  raw_string_ostream OS(Bytes);
  writeShaderObject(OS, Object);
  return Bytes;
}

TEST(ObjectListing, AssemblySource) {
  std::string Bytes = makeObject({Nop, jump(-1)}), Text;
  raw_string_ostream OS(Text);
  ASSERT_EQ(printShaderObjectAsAssembly(OS, ShaderObjectReader(Bytes)), 0u);
  // Only the start and the end are compared; the dump of the base object between the triple quotes
  // isn't pinned.
  StringRef Expected = "// header\ndcl_archtype Oriole;\ndcl_sm FS;\ndcl_chip_id 0x4f1a;\n"
                       "dcl_attributes_addr 64;\ndcl_attributes_uav BYTE;\n\n"
                       "// metadata\ndcl_num_full_scalar_regs 7;\ndcl_num_half_scalar_regs 3;\n"
                       "dcl_constant_reg_count 12;\ndcl_wa_errata_loon174_oriole87;\n\n"
                       "L0:\nnop;\njump L0;\n\ndcl_base_object \"\"\"\n";
  EXPECT_EQ(StringRef(Text).take_front(Expected.size()), Expected);
  EXPECT_TRUE(StringRef(Text).endswith("\n\"\"\";\n"));

  // OS still writes to Text, so clearing it here lets the check for an empty string below prove
  // that a refused object prints nothing. The results 1 to 3 tell how far reading got: no header,
  // an object that ends at 1600 before its code begins, and code that lacks its last byte.
  Text.clear();
  EXPECT_EQ(printShaderObjectAsAssembly(OS, ShaderObjectReader("")), 1u);
  EXPECT_EQ(printShaderObjectAsAssembly(OS, ShaderObjectReader(StringRef(Bytes).take_front(1600))),
            2u);
  EXPECT_EQ(printShaderObjectAsAssembly(OS, ShaderObjectReader(StringRef(Bytes).drop_back())), 3u);
  EXPECT_EQ(Text, "");
  EXPECT_STREQ(getISAShaderKindName(1, KernelMode), "CL");
  EXPECT_STREQ(getISAShaderKindName(7, 0), "UNKNOWN");
}

TEST(ObjectListing, ShowsLoopsAndConstants) {
  // The branch at 3 goes back to 2 and the one at 4 back to 1, so the arrows must show one loop
  // inside another. The word with all bits set can't be read and has to appear with its raw value
  // and the reason.
  const uint64_t Words[] = {Nop, Nop, AddConst, branch(-1), branch(-3), ~0ull, End};
  Expected<std::string> Text = listShaderObject(makeObject(Words));
  ASSERT_TRUE(bool(Text));
  EXPECT_EQ(*Text,
            "// fragment shader for Oriole, chip 0x00004f1a, 7 instructions\n"
            "     0         nop;\n"
            "     1 L0: .-> nop;\n"
            "     2 L1: |.> add.f r0.x, r0.x, c2.x;                          // c2.x = 0.5\n"
            "     3     |`- br p0.x, L1;\n"
            "     4     `-- br p0.x, L0;\n"
            "     5         (sy)(ss)(jp) ???;                                // "
            "0xffffffffffffffff: no synchronisation instruction has opcode 15 with these bits\n"
            "     6         end;\n");
}

TEST(ObjectListing, SaysWhatIsWrong) {
  std::string Good = makeObject({Nop, End});
  // Patches four bytes in a copy, so Good stays intact and each case differs from it in one place.
  auto With = [&](size_t Offset, uint32_t Value) {
    std::string Bytes = Good;
    support::endian::write32le(&Bytes[Offset], Value);
    return Bytes;
  };
  // The table starts at byte 48 and its rows have 20 bytes, so row 10 is at 48 + 10 * 20 = 248.
  constexpr size_t CodeRow = SectionTableOffset + SECT_SHADER_CODE * sizeof(SectionEntry);
  // The size of the table must be computed in more than 32 bits: 4294967295 rows of 20 bytes plus
  // 48 end at 85899345948. The 77 fails as a size because instructions take eight bytes each.
  struct {
    std::string Bytes;
    const char *Sentence;
  } Cases[] = {
      {"ZGO", "This is no shader object: it has 3 bytes, fewer than its header would need."},
      {With(4, 0), "This is no shader object: its bytes 4 to 7 aren't ZGO and E7."},
      {With(0, 40), "The object has format version 40; only version 41 can be read."},
      {With(16, 2),
       "The object says that it is for architecture 2, which has no instructions of this kind."},
      {With(24, ~0u),
       "The object's section table should end at byte 85899345948, but there are only 1752 bytes."},
      {Good.substr(0, Good.size() - 1),
       "Section 10 should have 16 bytes from byte 1736 on, but the object ends at byte 1751."},
      {With(CodeRow, 77),
       "Section 10 with the instructions is missing or has a size that isn't possible."},
  };
  for (const auto &C : Cases) {
    Expected<std::string> Text = listShaderObject(C.Bytes);
    ASSERT_FALSE(bool(Text)) << C.Sentence;
    EXPECT_EQ(toString(Text.takeError()), C.Sentence);
  }
  // A checksum is there when the compiler wrote the object.
  EXPECT_EQ(StringRef(*listShaderObject(With(44, computeObjectChecksum(Good)))).find("checksum"),
            StringRef::npos);
  // A checksum that doesn't match is only remarked on, and the object is listed all the same.
  // Zero, as makeObject leaves it, brings no remark.
  EXPECT_NE(StringRef(*listShaderObject(With(44, 1))).find("checksum"), StringRef::npos);
}

} // namespace
