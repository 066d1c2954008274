//===- Instructions_test.cpp - What single words do -----------------------===//
//
// The machine is the judge of compiled shaders, so somebody has to judge it. Words
// are written as assembly text, and their results follow from what the hardware
// does, not from what the compiler selects.
//
//===----------------------------------------------------------------------===//

#include "../../tools/executor/Machine.h"
#include "Assembly/Assembler/Assembler.h"
#include "Foundation/MathEmulation.h"
#include "ShaderObject/InstructionWord.h"
#include "llvm/ADT/StringExtras.h"
#include <gtest/gtest.h>
#include <random>

using namespace llvm;

namespace zgpu::execution {

namespace {

//===----------------------------------------------------------------------===//
// Words that the assembler doesn't write
//===----------------------------------------------------------------------===//

std::string raw(isa::Category Class, uint64_t Fields) {
  return "raw_instruction 0x" + utohexstr(isa::CategoryCode.put(unsigned(Class)) | Fields);
}

/// r1.x from three registers: r0.x, r0.y and r0.z, if nothing else is said.
std::string threeSources(unsigned Opcode, uint64_t More = 0,
                         std::array<unsigned, 3> From = {0, 1, 2}) {
  using namespace isa::alu3;
  return raw(isa::Category::Alu3, isa::alu3::Opcode.put(Opcode) | Dst.put(4) | Src0.put(From[0]) |
                                      Src1.put(From[1]) | Src2.put(From[2]) | More);
}

/// r1.x from r0.x.
std::string elementary(unsigned Opcode, uint64_t More = 0) {
  using namespace isa::efu;
  return raw(isa::Category::Efu, isa::efu::Opcode.put(Opcode) | Dst.put(4) | Full.put(1) | More);
}

const uint64_t Waits = isa::Ss.put(1) | isa::Sy.put(1);
const std::string Barrier = raw(isa::Category::Sync, Waits);

//===----------------------------------------------------------------------===//
// Programs
//===----------------------------------------------------------------------===//

ShaderObject assemble(const std::string &Text, const char *Architecture = "Oriole") {
  const std::string Source = std::string("dcl_archtype ") + Architecture + ";\n" + Text;
  assembly::AssemblerOptions Options;
  Options.analyzer.allowRawInstructions = true;
  assembly::AssemblyResult Result = assembly::parseAssembly(Source, Options);
  std::string Messages;
  raw_string_ostream OS(Messages);
  Result.print(OS);
  EXPECT_TRUE(Result.program) << OS.str();
  return Result.program ? assembly::encodeProgram(*Result.program) : ShaderObject();
}

/// Runs words on some lanes. Registers r0.x and so on hold what Lane N is given.
class Words {
public:
  Words(const std::string &Text, std::vector<std::vector<uint32_t>> Inputs,
        const char *Architecture = "Oriole")
      : Object(assemble(Text, Architecture)), P(Object), M(P, Mem), Group(1) {
    Group[0].Lanes.resize(Inputs.size());
    Mem.Local.resize(64);
    P.FullRegisters = 48; // raw words aren't counted
    P.ReadsLocalInPlace = true;
    for (size_t N = 0; N < Inputs.size(); ++N)
      for (size_t C = 0; C < Inputs[N].size(); ++C)
        for (unsigned Half = 0; Half < 2; ++Half) {
          Group[0].Lanes[N].Registers[2 * C + Half] = Inputs[N][C] >> 16 * Half;
          Group[0].Lanes[N].IsSet.set(2 * C + Half);
        }
  }

  /// Component C of a lane; r1.x is 4.
  uint32_t get(unsigned C, unsigned Lane = 0) const {
    const auto &R = Group[0].Lanes[Lane].Registers;
    return R[2 * C] | uint32_t(R[2 * C + 1]) << 16;
  }
  void run() { M.run(Group); }
  std::string faults() const { return M.Faults.empty() ? "" : M.Faults.front().Text; }

  ShaderObject Object;
  Program P;
  Memory Mem;
  Machine M;
  std::vector<Wave> Group;
};

uint32_t bits(float Value) { return FloatToBits(Value); }

} // namespace

/// r1.x from r0.x, r0.y and r0.z.
TEST(Instructions, Results) {
  const uint32_t NaN = 0x7FC00000, Denormal = 1;
  using namespace isa::alu3;
  const uint64_t Converts = DstConvert.put(1), IsWide = Wide.put(1), Second = SecondSet.put(1);
  const struct {
    std::string Text;
    uint32_t A, B, C, Result;
  } Cases[] = {
      // Floats
      {"add.f r1.x, r0.x, (neg)r0.y", bits(1), bits(3), 0, bits(-2)},
      {"add.f (clamp)r1.x, r0.x, r0.y", bits(1), bits(3), 0, bits(1)},
      {"add.f (clamp)r1.x, r0.x, r0.y", NaN, bits(3), 0, 0},
      {"add.f r1.x, r0.x, r0.y", Denormal, Denormal, 0, 0},
      {"mul.f r1.x, (absneg)r0.x, r0.y", bits(-1.5f), bits(2), 0, bits(-3)},
      {"min.f r1.x, r0.x, r0.y", NaN, bits(3), 0, bits(3)},
      {"max.f r1.x, r0.x, r0.y", bits(-2), NaN, 0, bits(-2)},
      {"rndne.f r1.x, r0.x", bits(2.5f), 0, 0, bits(2)},
      {"rndaz.f r1.x, r0.x", bits(2.5f), 0, 0, bits(3)},
      {"sign.f r1.x, r0.x", bits(-7), 0, 0, bits(-1)},
      {threeSources(7, Src2Modifier.put(1)), bits(2), bits(3), bits(1), bits(5)},
      {threeSources(13), bits(1), 0x80000000, bits(2), bits(1)},
      {threeSources(13), bits(1), NaN, bits(2), bits(2)},

      // Integers
      {"add.u (sat)r1.x, r0.x, r0.y", 0xFFFFFFFF, 2, 0, 0xFFFFFFFF},
      {"add.s (sat)r1.x, r0.x, r0.y", 0x7FFFFFFF, 1, 0, 0x7FFFFFFF},
      {"add.u (shr)r1.x, r0.x, r0.y", 0xFFFFFFFF, 1, 0, 0x80000000},
      {"sub.u r1.x, r0.x, r0.y", 1, 2, 0, 0xFFFFFFFF},
      {"min.s r1.x, r0.x, r0.y", 0xFFFFFFFF, 1, 0, 0xFFFFFFFF},
      {"mul.u r1.x, r0.x, r0.y", 0x01000003, 5, 0, 15},
      {"mul.s r1.x, r0.x, r0.y", 0x00FFFFFF, 5, 0, uint32_t(-5)},
      {"mull.u r1.x, r0.x, r0.y", 0x10003, 0x20005, 0, 15},
      {threeSources(1), 3, 0x50000, 7, 15 * 65536 + 7},
      {threeSources(2, Converts), 0xFFFF, 3, 1, uint32_t(-2)},
      {threeSources(4), 0x1000002, 3, 1, 7},
      {threeSources(15, Src0Modifier.put(1) | Src1Modifier.put(1)), 3, 5, 10, 12},

      // Bits
      {"and.b r1.x, r0.x, (not)r0.y", 0xFF, 0x0F, 0, 0xF0},
      {"shl.b r1.x, r0.x, r0.y", 3, 33, 0, 6},
      {"ashr.b r1.x, r0.x, r0.y", 0x80000000, 31, 0, 0xFFFFFFFF},
      {"clz.b r1.x, r0.x", 1, 0, 0, 31},
      {"clz.b r1.x, r0.x", 0, 0, 0, 0xFFFFFFFF},
      {"clz.s r1.x, r0.x", 0xFFFFFFFE, 0, 0, 31},
      {"ctz.b r1.x, r0.x", 8, 0, 0, 3},
      {"cbits.b r1.x, r0.x", 0xFF00FF, 0, 0, 8},
      {"bfrev.b r1.x, r0.x", 1, 0, 0, 0x80000000},
      {"mgen.b r1.x, r0.x, r0.y", 4, 8, 0, 0xF00},
      {threeSources(10, Second | IsWide), 4, 0x120, 1, 0x13},
      {threeSources(12, Second | IsWide), 6, 3, 8, 10},
      {threeSources(9), 1, 0, 2, 2},
      {"cmps.u.lt r1.x, r0.x, r0.y", 1, 2, 0, 1},
      {"cmpv.s.lt r1.x, r0.x, r0.y", 0xFFFFFFFF, 0, 0, 0xFFFFFFFF},
      {"cmps.f.ne r1.x, r0.x, r0.y", NaN, NaN, 0, 1},
      {"cmps.f.le r1.x, r0.x, r0.y", NaN, NaN, 0, 0},

      // Conversions
      {"cov.f32s32 r1.x, r0.x", bits(-2.7f), 0, 0, uint32_t(-2)},
      {"cov.f32u32 r1.x, r0.x", bits(-2.7f), 0, 0, 0},
      {"cov.f32s32 r1.x, r0.x", NaN, 0, 0, 0},
      {"cov.f32s32 r1.x, r0.x", bits(1e20f), 0, 0, 0x7FFFFFFF},
      {"cov.f32s32 (even)r1.x, r0.x", bits(2.5f), 0, 0, 2},
      {"cov.u32f32 r1.x, r0.x", 0x01000003, 0, 0, 0x4B800001}, // cut
      {"cov.u32f32 (even)r1.x, r0.x", 0x01000003, 0, 0, 0x4B800002},

      // Elementary functions
      {elementary(0), bits(4), 0, 0, bits(0.25f)},
      {elementary(1), bits(16), 0, 0, bits(0.25f)},
      {elementary(2), bits(8), 0, 0, bits(3)},
      {elementary(3, isa::efu::SrcModifiers.put(1)), bits(3), 0, 0, bits(0.125f)},
  };
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.Text);
    Words W(Case.Text + ";\nend;", {{Case.A, Case.B, Case.C}});
    W.run();
    EXPECT_EQ(W.get(4), Case.Result);
    EXPECT_EQ(W.faults(), "");
  }
}

/// Three words make a product of 32 bits.
TEST(Instructions, Products) {
  const unsigned MadSh = 1;
  const std::string Pause = "; (rpt2)nop; ";
  const std::string Text = "mull.u r1.x, r0.x, r0.y" + Pause + threeSources(MadSh, 0, {0, 1, 4}) +
                           Pause + threeSources(MadSh, 0, {1, 0, 4}) + "; end;";
  Words W(Text, std::vector<std::vector<uint32_t>>(64, {0, 0}));
  std::mt19937 Random(1);
  for (Lane &L : W.Group[0].Lanes)
    for (unsigned Half = 0; Half < 4; ++Half)
      L.Registers[Half] = Random();
  W.run();
  EXPECT_EQ(W.faults(), "");
  for (unsigned N = 0; N < 64; ++N)
    EXPECT_EQ(W.get(4, N), W.get(0, N) * W.get(1, N));
}

/// Lanes go different ways and meet again; the barrier holds all of them.
TEST(Instructions, Flow) {
  Words W(R"(
  mov.s32s32 r1.x, 0;
  mov.s32s32 r1.y, 0;
  (rpt2)nop;
loop:
  (jp)(ss)add.s r1.x, r1.x, r0.x;
  add.s r0.x, r0.x, -1;
  (rpt5)nop;
  stl.s32 l[r0.y], r1.x, 1;
  cmps.s.gt p0.x, r0.x, 0;
  (rpt5)nop;
  br p0.x, loop;
  (jp)nop;
)" + Barrier + R"(;
  ldl.s32 r1.y, l[r0.z], 1;
  (ss)nop;
  getone last;
  add.s r1.y, r1.y, 100;
last:
  (jp)end;
)",
          {{1, 0, 4}, {2, 4, 8}, {3, 8, 0}});
  W.run();
  EXPECT_EQ(W.faults(), "");
  const uint32_t Sums[] = {1, 3, 6}, Neighbours[] = {103, 6, 1};
  for (unsigned N = 0; N < 3; ++N) {
    EXPECT_EQ(W.get(4, N), Sums[N]);
    EXPECT_EQ(W.get(5, N), Neighbours[N]);
  }
}

/// Whatever the hardware would do wrong without a word, the machine names.
TEST(Instructions, Faults) {
  const std::string Rcp = elementary(0);
  const struct {
    std::string Text;
    const char *Fault;
  } Cases[] = {
      {"add.s r1.x, r0.x, 1; add.s r1.y, r1.x, 1; end;",
       "word 1 reads r1.x 1 cycles after word 0 wrote it, needs 4"},
      {"(nop3)add.s r1.x, r0.x, 1; add.s r1.y, r1.x, 1; end;", ""},
      {"(nop3)add.s r0.x, r0.x, 1; stl.s32 l[r0.x], r0.y, 1; end;",
       "word 1 reads r0.x 4 cycles after word 0 wrote it, needs 7"},
      {"add.s r1.x, r0.x, 1; (ss)add.s r1.y, r1.x, 1; end;", // a wait isn't for the ALU
       "word 1 reads r1.x 1 cycles after word 0 wrote it, needs 4"},
      {"(nop3)add.s r1.x, r0.x, 1; " + Rcp + "; end;",
       "word 1 writes r1.x 4 cycles after word 0 wrote it, needs 7"},
      {Rcp + "; add.f r1.y, r1.x, r0.x; end;",
       "word 1 reads r1.x without (ss) after word 0 wrote it"},
      {Rcp + "; (ss)add.f r1.y, r1.x, r0.x; end;", ""},
      {Rcp + "; add.f r0.x, r0.y, r0.y; end;",
       "word 1 writes r0.x without (ss), while word 0 still reads it"},
      {"add.s r1.x, r2.x, 1; end;", "word 0 reads r2.x, which nobody has set"},
      {"ldl.s32 r1.x, l[r0.x], 1; end;",
       "word 0 reads byte 0 of local memory, which nobody has set"},
      {"stl.s32 l[r0.x + 64], r0.x, 1; end;",
       "word 0 accesses 4 bytes at 64 of local memory, which don't belong to the shader"},
      {"mov.f32f32 r1.x, r0.x; stp.f32 p[r0.x], r0.y, 1; end;",
       "word 1 accesses 4 bytes at 0 of private memory, which don't belong to the shader"},
      {"nop; " + raw(isa::Category::Sync, 0) + "; end;",
       "word 1 is a barrier without (ss) and (sy)"},
      {"(ss)(sy)nop; " + raw(isa::Category::Sync, 0) + "; end;", ""},
      {"stc c[0], r0.x, 1; mov.f32f32 r1.x, c0.x; end;",
       "word 1 reads c0.x without (ss) after word 0 wrote it"},
      {"stc c[0], r0.x, 1; (ss)mov.f32f32 r1.x, c0.x; end;", ""},
      {"stl.s32 l[r0.x], r0.x, 1; " +
           threeSources(9, 0, {unsigned(isa::source::Local.put(1)), 0, 1}) + "; end;",
       "word 1 reads local memory without (ss) after word 0 stored there"},
      {"movs.f32f32 sr49.x, r0.x; (rpt5)nop; mov.f32f32 r1.x, sr49.x; end;",
       "word 2 reads sr49.x without (ss) after word 0 wrote it"},
      {"add.s r0.x, r0.x, 1;", "word 0 isn't the end of the program, but nothing stands behind it"},
      {"loop: jump loop; (jp)end;",
       "word 0 still runs after 1000 steps: the loop from word 0 to 0 doesn't end"},
      {"jump last; nop; last: end;",
       "word 0 parts the invocations, but word 2, where they meet, has no (jp)"},
  };
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.Text);
    Words W(Case.Text, {{0, 4}});
    W.M.StepLimit = 1000;
    W.run();
    EXPECT_EQ(W.faults(), Case.Fault);
  }
}

/// A register without a value may be saved, but still has none when it comes back.
TEST(Instructions, SavedWithoutValue) {
  const std::string Save = "stp.s32 p[r0.x], r2.x, 1; (ss)(sy)nop; ldp.s32 r1.x, p[r0.x], 1; ";
  for (const bool IsRead : {false, true}) {
    Words W(Save + "(ss)(sy)nop; " + (IsRead ? "stl.s32 l[r0.x], r1.x, 1; " : "") + "end;", {{0}});
    W.P.StackSize = 64;
    W.run();
    EXPECT_EQ(W.faults(), IsRead ? "word 4 reads r1.x, which nobody has set" : "");
  }
}

/// The size of a buffer is one number, but takes the registers of three, as that of an image does.
TEST(Instructions, BufferSizes) {
  Words W("resinfo.untyped.u32.1d.mode0.base0 r1.x, 0; (sy)add.u r2.x, r1.y, r1.z; end;",
          {{0, 0, 0, 0, 7, 7, 7}});
  W.Mem.Buffers[0].resize(5);
  W.run();
  EXPECT_EQ(W.faults(), "");
  EXPECT_EQ(W.get(4), 5u);
  EXPECT_EQ(W.get(8), 0u);
}

/// What the scalar ALU writes for all lanes, each of them has seen.
TEST(Instructions, SharedResults) {
  Words W("mov.s32s32 sr48.x, 5; nop; (nop1)add.u sr48.x, sr48.x, 2; "
          "cov.u32u16 hsr48.x, sr48.x; nop; add.u hsr48.y, hsr48.x, h(2); end;",
          {{0}, {1}}, "Quail");
  W.P.Chip = findChip("q100v1");
  W.run();
  EXPECT_EQ(W.faults(), "");
}

/// A colour that needs no register goes to its output by itself.
TEST(Instructions, Targets) {
  Words W("alias.rt.f32 rt1.y, r0.x; alias.rt.f32 rt1.z, r0.y; end;", {{7, 9}}, "Quail");
  W.run();
  EXPECT_EQ(W.faults(), "");
  EXPECT_EQ(W.Mem.Targets, (std::map<unsigned, uint32_t>{{5, 7}, {6, 9}}));
}

/// Two waves may write the same to one place.
TEST(Instructions, EqualStores) {
  for (const unsigned Other : {4, 5}) {
    Words W("stl.s32 l[r0.x], r0.y, 1; end;", {{0, 4}});
    W.Group.push_back(std::move(Words("end;", {{0, Other}}).Group[0]));
    W.run();
    EXPECT_EQ(W.M.Faults.empty(), Other == 4);
  }
}

/// Waves run one after the other here, so only the rule shows that a barrier is missing.
TEST(Instructions, Races) {
  for (const bool HasBarrier : {false, true}) {
    Words W("stl.s32 l[r0.x], r0.x, 1; " + (HasBarrier ? Barrier + "; " : "") +
                "ldl.s32 r1.x, l[r0.y], 1; end;",
            {{0, 4}});
    W.Group.push_back(std::move(Words("end;", {{4, 0}}).Group[0]));
    W.run();
    EXPECT_EQ(W.M.Faults.empty(), HasBarrier);
    if (!HasBarrier)
      EXPECT_EQ(W.M.Faults.back().Text, "word 1 reads memory that word 0 of another wave writes, "
                                        "without a barrier in between");
  }
}

} // namespace zgpu::execution
