//===- Disassembler_test.cpp - Words and the lines that they give ---------===//

#include "Assembly/Disassembler/Decoder.h"
#include "Assembly/Disassembler/TextWriter.h"
#include "Foundation/Architecture.h"
#include "ShaderObject/InstructionWord.h"
#include <gtest/gtest.h>

using namespace zgpu;

namespace {

// Pins the exact text that single instruction words give. Apart from a few hex literals, the words
// are built by OR-ing fields placed with put() onto a base for one category; a field left out
// stays zero, which is why r0.x, hr0.x and f16 turn up so often. The rows go through expectLines,
// which disassembles them one by one and compares whole lines. Many rows repeat a word on another
// architecture, since the same bits can mean something else there or nothing. The last test calls
// decodeISAWord and looks at the opcode instead of the text.
constexpr uint64_t category(isa::Category C) { return isa::CategoryCode.put(uint64_t(C)); }

// One expectation. Text is the full line with its prefixes, its comments and the closing
// semicolon, so a change in spacing alone fails a row.
struct Line {
  uint32_t Arch;
  uint64_t Word;
  const char *Text;
};

// A mismatch doesn't end the loop, so one run shows all rows that differ. They share one source
// line, hence the architecture and the hex word in the message. Mind the order of arguments:
// disassembleISAWord takes the word first, decodeISAWord the architecture. Both are integers, so
// swapped arguments would still compile.
void expectLines(std::initializer_list<Line> Lines) {
  for (const Line &L : Lines)
    EXPECT_EQ(disassembleISAWord(L.Word, L.Arch), L.Text)
        << getArchitectureName(L.Arch) << ' ' << std::hex << L.Word;
}

// Flow words need no category(): their category bits are zero, and the word 0 is a plain nop.
TEST(Disassembler, Flow) {
  using namespace isa::flow;
  // The flow opcode is split over two fields, and both must be set: OpcodeLow 4 alone would be
  // another opcode than getlast. ClusterWidth holds a code and not the width itself: 0 gives w2, 1
  // gives w8 and 3 gives w32.
  constexpr uint64_t GetLast = OpcodeLow.put(4) | OpcodeHigh.put(1);
  // Target is signed, so -4 comes back as #-4. With predt it is printed on Loon only if it isn't
  // zero, and Kite leaves it out altogether.
  constexpr uint64_t Predt = OpcodeLow.put(13) | OpcodeHigh.put(1);
  constexpr uint64_t Branch = OpcodeLow.put(1);
  // An unreadable part doesn't spoil the rest of the line: an unknown opcode still prints its
  // target, and an unknown target still prints the predicates before it.
  expectLines({
      {Kite, 0, "nop;"},
      {Kite, isa::Sy.put(1) | isa::Ss.put(1) | Repeat.put(2) | Eogm.put(1),
       "(sy)(ss)(rpt2)(eogm) nop;"},
      {Kite, ForceMask.put(1), "nop;"},
      {Quail, ForceMask.put(1), "forcemaskon;"},
      {Kite, GetLast | ClusterWidth.put(1) | Target.put(3), "getlast.w8 #3;"},
      {Kite, GetLast | ClusterWidth.put(2), "??? #0;"}, // wider clusters came with Oriole
      {Oriole, GetLast | ClusterWidth.put(3), "getlast.w32 #0;"},
      {Oriole, GetLast | Multi.put(1), "getlast_multi.w2 #0;"},
      {Loon, Predt, "predt;"},
      {Loon, Predt | Target.put(-4), "predt #-4;"},
      {Kite, Predt | Target.put(-4), "predt;"},
      {Oriole,
       Branch | BranchKind.put(1) | Predicate.put(1) | Predicate2.put(2) |
           Predicate2Inverted.put(1) | Tl.put(1) | TargetKind.put(2),
       "(tl) brao p0.y, !p0.z, ???;"},
      {Kite, Branch | BranchKind.put(3) | StateBit.put(0), "brac.0 #0;"},
      {Kite, Branch | BranchKind.put(6) | TargetKind.put(1), "??? PCreg;"},
  });
}

// Registers and constants are counted in components, as 4 * register + component: Dst 5 is r1.y,
// Src 5 as a constant is c1.y, and Dst 192 is sr48.x.
TEST(Disassembler, Moves) {
  using namespace isa::mov;
  constexpr uint64_t Mov = category(isa::Category::Mov);
  // A float immediate is printed as a decimal only where that stands for the exact bits.
  // 0x3F800000 is (1.000000), but 0.333333 wouldn't lead back to 0x3EAAAAAB, so the hex value is
  // printed and the decimal moves into a comment. The same holds for NaNs: only 0x7FFFFFFF is a
  // bare nan.
  constexpr uint64_t Imm = Mov | SrcKind.put(2);
  // Equal types give mov and different ones cov, but (sat) turns even u32 to u32 into cov. The
  // source type also sets how wide an immediate is: 0xFF as s8_16 is sign-extended from eight bits
  // to -1.
  constexpr uint64_t F32 = SrcType.put(1) | DstType.put(1), U32 = SrcType.put(3) | DstType.put(3);
  // With the relative bit, the code of a0 turns into an offset. It is 244, which Loon prints as a0
  // + 244, while Kite reads the eight bits as signed: 244 - 256 = -12.
  constexpr uint64_t ToA0 = Mov | Dst.put(isa::FirstAddress);
  // Src 0xBFF shows three readings of one field. Its low ten bits are all set, which is 1023 on
  // Loon and -1 on Kite, where the offset is signed; Oriole keeps only 255 as the offset and reads
  // from l instead of r. In the swz row, Register2 is the second destination, and Register0 and
  // Register1 are the sources.
  expectLines({
      {Kite, Imm | F32 | Dst.put(5) | Src.put(0x3F800000), "mov.f32f32 r1.y, (1.000000);"},
      {Kite, Imm | F32 | Src.put(0x3EAAAAAB), "mov.f32f32 r0.x, (0x3eaaaaab) /* (0.333333) */;"},
      {Kite, Imm | F32 | Src.put(0x80000000), "mov.f32f32 r0.x, (-0.000000);"},
      {Kite, Imm | F32 | Src.put(0x7FFFFFFF), "mov.f32f32 r0.x, (nan);"},
      {Kite, Imm | F32 | Src.put(0x7FC00000), "mov.f32f32 r0.x, (0x7fc00000) /* (nan) */;"},
      {Kite, Imm | Src.put(1), "mov.f16f16 hr0.x, h(0x1) /* h(0.000000) */;"},
      {Kite, Imm | Src.put(0xFC00), "mov.f16f16 hr0.x, h(-inf);"},
      {Kite, Imm | U32 | Src.put(~0u), "mov.u32u32 r0.x, (0xffffffff);"},
      {Kite, Imm | SrcType.put(6) | DstType.put(4) | Src.put(0xFF), "cov.s8_16s16 hr0.x, h(-1);"},
      {Kite, Mov | SrcKind.put(1) | U32 | Src.put(5), "mov.u32u32 r0.x, c1.y;"},
      {Kite, Mov | SrcKind.put(3) | U32, "mov.u32u32 r0.x, ???;"},
      {Kite, Mov | U32 | Sat.put(1), "cov.u32u32 (sat)r0.x, r0.x;"},
      {Kite, Mov | F32 | SrcRepeat.put(1) | Repeat.put(2) | Src.put(0xBFF),
       "(rpt2) mov.f32f32 r0.x, (r)r<a0 - 1>;"},
      {Loon, Mov | F32 | Src.put(0xBFF), "mov.f32f32 r0.x, r<a0 + 1023>;"},
      {Oriole, Mov | F32 | Src.put(0xBFF), "mov.f32f32 r0.x, l<a0 + 255>;"},
      // Bit 49 with a0: a relative destination, and since Oriole a move with bounds
      {Kite, ToA0 | RelativeDst.put(1), "mov.f16f16 hr<a0 - 12>, hr0.x;"},
      {Loon, ToA0 | RelativeDst.put(1), "mov.f16f16 hr<a0 + 244>, hr0.x;"},
      {Oriole,
       ToA0 | RelativeDst.put(1) | SrcType.put(4) | SrcKind.put(2) | Src.put(0x3FFF) |
           LowerBound.put(2) | UpperBound.put(7),
       "mova.r.s16 a0, h(-1), 2, 7;"},
      {Loon, ToA0 | SrcType.put(4) | SrcRepeat.put(1), "mova.u a0, hr0.x;"},
      {Oriole, ToA0 | SrcType.put(4), "mova.s16 a0, hr0.x;"},
      {Oriole, Mov | U32 | Src.put(isa::CcrCode), "getcycle r0.x;"},
      {Loon, Mov | U32 | Src.put(isa::CcrCode), "mov.u32u32 r0.x, ???;"},
      {Loon, Mov | U32 | Dst.put(192) | HasLane.put(1) | Lane.put(5),
       "movs.u32u32 sr48.x, r0.x, 5;"},
      {Kite,
       Mov | Opcode.put(2) | U32 | Dst.put(246) | Register0.put(1) | Register1.put(2) |
           Register2.put(3),
       "swz.u32u32 up0.z, r0.w, r0.y, r0.z;"},
      {Kite, Mov | Opcode.put(2) | RegisterList.put(3), "???.f16f16;"},
      {Kite, Mov | Opcode.put(3) | MaskWidth.put(3), "movmsk.w128 r0.x;"},
  });
}

TEST(Disassembler, Arithmetic) {
  // Full makes the sources r instead of hr. DstConvert then gives the destination the other width,
  // so Full with DstConvert writes hr0.x; cat.u32 is an exception and keeps r0.x.
  constexpr uint64_t Alu2 = category(isa::Category::Alu2) | isa::alu2::Full.put(1);
  // There is no Full bit in this base, because the opcode decides the width of the sources: opcode
  // 6 reads hr registers, opcode 4 reads r registers.
  constexpr uint64_t Alu3 = category(isa::Category::Alu3);
  {
    using namespace isa::alu2;
    // If Repeat is zero, the two source repeat bits are a count of nops instead: 1 for Src0Repeat
    // plus 2 for Src1Repeat gives (nop3). The immediate in that row has eleven signed bits, so
    // 0x400 is 1024 - 2048 = -1024.
    expectLines({
        {Kite, Alu2 | Src0Modifiers.put(3) | Src1Kind.put(2) | Src1.put(0x802) | Saturate.put(1),
         "add.f (clamp)r0.x, (absneg)r0.x, (1.0);"},
        {Kite,
         Alu2 | Opcode.put(16) | Src0Kind.put(1) | Src0.put(49) | Src1Kind.put(2) |
             Src1.put(0x400) | DstConvert.put(1) | ShrOrEi.put(1) | Src0Repeat.put(1) |
             Src1Repeat.put(1),
         "(nop3) add.u (shr)hr0.x, c12.y, -1024;"},
        {Kite, Alu2 | Opcode.put(5) | Condition.put(3) | Dst.put(248),
         "cmps.f.ge p0.x, r0.x, r0.x;"},
        {Kite, Alu2 | Opcode.put(5) | Condition.put(6), "cmps.f.?? r0.x, r0.x, r0.x;"},
        {Quail, Alu2 | Opcode.put(39), "??? r0.x, r0.x, r0.x;"},
        {Oriole1, Alu2 | Opcode.put(39) | MinMax.put(1), "maxmin.f r0.x, r0.x, r0.x;"},
        {Kite, Alu2 | Opcode.put(63) | DstConvert.put(1) | Src0Modifiers.put(1),
         "cat.u32 r0.x, (high)r0.x, (low)r0.x;"},
        {Oriole, Alu2 | Src0.put(0x107) | Src1.put(0x6FF), "add.f r0.x, l1.w, -1;"},
    });
  }
  {
    using namespace isa::alu3;
    // SecondSet switches to another table of opcodes, so the numbers below don't mean the same as
    // in the rows without it.
    constexpr uint64_t Second = Alu3 | SecondSet.put(1);
    // Opcode 1 has a different outcome on each architecture tried here: none on Kite, mad32 on
    // Loon, and mixed types on Oriole and Quail under different names. MixedTypes 1 makes the
    // third source half, and 3 the second and third. Some operands are plain numbers depending on
    // the opcode: 5 in shlm and 9 in wmm aren't registers.
    expectLines({
        {Kite, Second | Opcode.put(1), "??? r0.x, r0.x, r0.x, r0.x;"},
        {Loon, Second | Opcode.put(1), "mad32.f16 r0.x, hr0.x, hr0.x, r0.x;"},
        {Oriole, Second | Opcode.put(1) | MixedTypes.put(1),
         "mad.m32.f32f32f16 r0.x, r0.x, r0.x, hr0.x;"},
        {Quail, Second | Opcode.put(1) | MixedTypes.put(3),
         "pfma.m32.f32f16f16 r0.x, r0.x, hr0.x, hr0.x;"},
        {Oriole, Alu3 | Opcode.put(6) | DstConvert.put(1), "mad.f16 r0.x, hr0.x, hr0.x, hr0.x;"},
        {Quail, Alu3 | Opcode.put(6) | DstConvert.put(1), "pfma.f16 r0.x, hr0.x, hr0.x, hr0.x;"},
        {Quail, Alu3 | Opcode.put(4) | DstConvert.put(1), "mad.u24 r0.x, r0.x, r0.x, r0.x;"},
        {Oriole1, Alu3 | Opcode.put(4) | DstConvert.put(1), "mad.u32 r0.x, r0.x, r0.x, r0.x;"},
        {Kite,
         Second | Opcode.put(9) | Wide.put(1) | Src0Constant.put(1) | Src0.put(5) | Src1.put(8) |
             Src2Modifier.put(1),
         "shlm.b32 r0.x, 5, r2.x, (not)r0.x;"},
        {Kite, Second | Opcode.put(13) | Src1Modifier.put(1) | Src0Modifier.put(1),
         "dp2acc r0.x, (signed)(high)r0.x, (high)r0.x, r0.x;"},
        {Kite, Second | Opcode.put(14) | WmmSrcFull.put(1) | Src2.put(9),
         "wmm.f32f16 hr0.x, r0.x, r0.x, 9;"},
    });
  }
  {
    using namespace isa::matrix;
    // The matrix instructions share this category with the likes of rcp. Opcode 16 is therefore
    // unknown on Loon and a matrix store on Oriole.
    constexpr uint64_t Efu = category(isa::Category::Efu);
    constexpr uint64_t Wmma = Efu | Opcode.put(18);
    // The third operand of malu_wmma is put together from two fields with four bits in the lower
    // one: 3 * 16 + 10 gives m[58].
    expectLines({
        {Loon, Efu | Opcode.put(16), "??? hr0.x, hr0.x;"},
        {Oriole,
         Efu | Opcode.put(16) | ShapeM.put(3) | ShapeN.put(3) | Folded.put(1) | Type.put(1) |
             Src0.put(200),
         "stm.m16n16.f.u16 m[0], (cmajor)r50.x;"},
        {Oriole, Efu | Opcode.put(17) | RowMajor.put(1) | ShapeN.put(1),
         "ldm.m16n32.l.u8 (rmajor)r0.x, m[0];"},
        {Oriole,
         Wmma | Type.put(3) | Accumulate.put(1) | Src2Low.put(10) | Src2High.put(3) |
             Saturate.put(1),
         "malu_wmma.accu.m16n16.s8s32 (sat)m[0], (cmajor)(linear)r0.x, (rmajor)(linear)r0.x, "
         "m[58];"},
        {Kite, Efu | isa::efu::Full.put(1) | isa::efu::SrcKind.put(1) | isa::efu::DstConvert.put(1),
         "rcp hr0.x, c0.x;"},
    });
  }
}

TEST(Disassembler, Textures) {
  using namespace isa::tex;
  // DstType 1 prints (f32), and the mask 15 has all four components, (xyzw).
  constexpr uint64_t Tex =
      category(isa::Category::Tex) | Full.put(1) | DstType.put(1) | WriteMask.put(15);
  constexpr uint64_t Samb = Tex | Opcode.put(4), Img = Tex | Opcode.put(30),
                     Quad = Tex | Opcode.put(31);
  // Bits change their meaning with Bindless. Without it, Src1Constant makes the second source a
  // constant, and Src1Wide 30 is c7.z (7 * 4 + 2); with it, the same bit counts 1 towards the base
  // and the source stays a register. The sam.fb row needs its mask because OR can't clear the type
  // bit that Tex has set already: 7 without 1 leaves 6.
  expectLines({
      {Kite, Tex | Opcode.put(3) | Dst.put(4) | Src0.put(8) | Sampler.put(1) | Texture.put(2),
       "sam (f32)(xyzw)r1.x, r2.x, s#1, t#2;"},
      {Kite, Tex | Opcode.put(3) | Extension.put(1) | Src1.put(12),
       "sam.clp (f32)(xyzw)r0.x, r0.x, r3.x, s#0, t#0;"},
      {Kite, Samb | Src1Constant.put(1) | Src1Wide.put(30),
       "samb (f32)(xyzw)r0.x, r0.x, c7.z, s#0, t#0;"},
      {Kite,
       Samb | Src1Constant.put(1) | Bindless.put(1) | BindlessMode.put(3) | BindlessSrc.put(4),
       "samb.s2en.mode3.base1 (f32)(xyzw)r0.x, r0.x, r0.x, r1.x;"},
      {Kite, Samb | Bindless.put(1) | BindlessMode.put(4),
       "samb.s2en.mode4 (f32)(xyzw)r0.x, r0.x, r0.x, hr0.x;"},
      {Oriole, Samb | Bindless.put(1) | BindlessMode.put(1) | Base3.put(1),
       "samb.s2en.mode1.base8 (f32)(xyzw)r0.x, r0.x, r0.x, r0.x;"},
      {Kite, Tex | Opcode.put(1) | Variant.put(1), "isaml (f32)(xyzw)r0.x, r0.x, r0.x, s#0, t#0;"},
      {Oriole, Tex | Opcode.put(1) | Variant.put(1), "isam.t.v (f32)(xyzw)r0.x, r0.x, s#0, t#0;"},
      {Oriole, Tex | Opcode.put(5) | Bit53.put(1) | OffsetEnabled.put(1) | Src1.put(3),
       "saml.iloda (f32)(xyzw)r0.x, r0.x, 3, s#0, t#0;"},
      {Kite, Tex | Opcode.put(16) | Extension.put(1) | GatherBit0.put(1) | GatherBit1.put(1),
       "gather4r.vertical2 (f32)(xyzw)r0.x, r0.x, s#0, t#0;"},
      {Kite, Img | ImageBit2.put(1), "img.??? (f32)(xyzw)r0.x, r0.x, s#0, t#0;"},
      {Loon, Img | ImageBit2.put(1) | Weight.put(200),
       "img.conv (f32)(xyzw)r0.x, r0.x, sr50.x, wt#200, s#0, t#0;"},
      {Oriole, Img | ImageBit2.put(1) | ImageLow.put(2),
       "img.macroSAD (f32)(xyzw)r0.x, r0.x, wt#0, s#0, t#0;"},
      {Kite, Quad | WidthHigh.put(1) | WidthLow.put(1), "??? (f32)(xyzw)r0.x, r0.x;"},
      {Kite, Quad | QuadShuffle.put(1), "quad_shuffle.brcst (f32)(xyzw)r0.x, r0.x, r0.x;"},
      {Kite, (Tex | Opcode.put(3) | DstType.put(7)) & ~DstType.put(1),
       "sam.fb.7 r0.x, r0.x, s#0, t#0;"},
      {Kite, Tex | Opcode.put(9), "???;"},
  });
}

TEST(Disassembler, LoadsAndStores) {
  using namespace isa::ldst;
  constexpr uint64_t Ldst = category(isa::Category::Ldst);
  // With both Extended bits set, the opcode is taken from ExtendedOpcode and no longer from
  // Opcode.
  constexpr uint64_t Resource = Ldst | Extended0.put(1) | Extended1.put(1);
  expectLines({
      {Kite, 0xC00600050381C020, "ldg.u32 r1.y, g[16], 3;"},
      {Kite, 0xC002080502C1F612, "ldg.a.f32 r1.y, g[r1.w + (r2.y << 5) + 12], 2;"},
      {Loon, 0xC002080502C1F612, "ldg.a.f32 r1.y, g[c193.w + r2.y + 260], 2;"},
      {Kite, 0xC70003040200040E, "stc.f16 c[a1 + 516], hr1.w, r0.z;"},
      {Kite, 0xC416000509408009, "atomic.add.g.gpu.u32 r1.y, g[r0.z + 4], r2.y;"},
      {Kite, 0xC0C60D0801800028, "stg.u32 g[r1.z + 8], r5.x, 1;"},
      {Kite, 0xC022120408519B3E, "ldib.typed.f32.2d.2.mode4.base7 r1.x, r2.x, 9;"},
      {Loon, 0xC022120408519B3E, "ldib.typed.f32.2d.2.unpacked.mode4.base7 r1.x, r2.x, 9;"},
      {Oriole, 0xC022120408519B3E, "ldib.typed.f32.2d.2.unpacked.mode4.base31 r1.x, hr2.x, 9;"},
      {Kite, Ldst | Opcode.put(2) | CacheMode.put(1), "ldp.f16 hr0.x, p[r0.x], r16.x;"},
      {Oriole, Ldst | Opcode.put(2) | CacheMode.put(1), "ldraystk r0.x, g[r0.x], r16.x;"},
      {Kite, Ldst | Opcode.put(1) | DstImmediate.put(1), "ldl.f16 ???, l[r0.x], r0.x;"},
      {Kite, Ldst | Opcode.put(4) | SrcImmediate.put(1) | Src.put(7), "stl.f16 l[r0.x], 7, r0.x;"},
      {Kite, Ldst | Opcode.put(16) | MemorySpace.put(3), "atomic.add.??.f16 hr0.x, ?[r0.x], r0.x;"},
      {Kite, Ldst | Opcode.put(27), "???;"},
      {Oriole, Ldst | Opcode.put(27) | ShuffleWidth.put(2), "shfl.gen.w8.f16 hr0.x, hr0.x, r0.x;"},
      {Kite, Resource | ExtendedOpcode.put(19) | Variant.put(1) | Type.put(3) | HasLimit.put(1),
       "atomic.b.inc.rg.untyped.u32.1d.mode0.base0 r0.x, r0.x, 0;"},
      {Kite, Resource | ExtendedOpcode.put(16) | Type.put(3) | Packed.put(1),
       "atomic.b.add.n.untyped.u32.1d.mode0.base0 r0.x, r0.x, 0;"},
      {Oriole,
       Resource | ExtendedOpcode.put(19) | Variant.put(1) | Type.put(3) | FullCoordinates.put(1),
       "atomic.b.m.inc.ln.untyped.u32.1d.mode0.base0 r0.x, r0.x, 0;"},
      {Kite,
       Resource | ExtendedOpcode.put(30) | Component.put(2) | Count.put(1) | Descriptor.put(3),
       "ldc.2.mode0.base0.z r0.x, r0.x, 3;"},
  });
}

TEST(Disassembler, Synchronisation) {
  using namespace isa::sync;
  // SrcCount holds the number of sources less one: 3 lists four registers.
  constexpr uint64_t Sync = category(isa::Category::Sync), Alias = Sync | Opcode.put(8);
  expectLines({
      {Kite, Sync | Variant.put(3), "bar.l;"},
      {Oriole, Sync | Variant.put(3), "???;"},
      {Kite, Sync | Opcode.put(1) | Global.put(1), "fence.g.??;"},
      {Kite, Sync | Opcode.put(1) | Variant.put(3) | Ack.put(1), "fence.l.rw.ack;"},
      {Loon, Alias | SrcCount.put(3) | Src1.put(1) | Src2.put(2) | Src3.put(3) | AliasCount.put(9),
       "alias.tex.f16.9 hr0.x, hr0.x, hr0.y, hr0.z, hr0.w;"},
      {Loon, Alias | SrcCount.put(2) | SrcKind.put(2) | Immediate.put(0x3C00),
       "(rpt2) alias.tex.f16 hr0.x, h(1.000000);"},
      {Loon, Alias | SrcCount.put(3) | SrcKind.put(1) | Full.put(1) | Constant1.put(5),
       "alias.tex.f32 r0.x, c0.x, c1.y, ???, ???;"},
      {Loon, Alias | AliasKind.put(2) | Dst.put(4), "alias.rt.f16 rt1.x, hr0.x;"},
      {Quail, Sync | Opcode.put(10) | VgsType.put(3), "uvgs.s.??.0;"},
      {Oriole1, Sync | Opcode.put(10) | VgsType.put(3), "uvgs.s.immtex.0;"},
      {Oriole, Sync | Opcode.put(14) | RawImmediate.put(10), "setq (0xa);"},
  });
}

// Words that aren't ours are read all the same: the caller may not know what it has.
TEST(Disassembler, ForeignArchitecturesReadLikeOriole1) {
  // Opcode 39 suits this check because it depends on the architecture: Oriole1 reads it as min3.f,
  // while Quail has no such instruction.
  uint64_t Word = category(isa::Category::Alu2) | isa::alu2::Opcode.put(39);
  for (uint32_t Arch : {0u, 2u, 8u, ~0u})
    EXPECT_EQ(decodeISAWord(Arch, Word).opcode, assembly::Opcode::MIN3_F) << Arch;
}

} // namespace
