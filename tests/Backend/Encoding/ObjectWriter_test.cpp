// Whole compiles, from IR to the bytes of the object.

#include "../MachineCode.h"
#include "Assembly/Disassembler/ObjectListing.h"
#include "Backend/CodeGen/LlcOptions.h"
#include "Backend/Encoding/Object/ObjectWriter.h"
#include "Backend/Target/CompileOptions.h"
#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "ShaderObject/ShaderObject.h"
#include "zcc/LoadLLC.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Support/SourceMgr.h"
#include "llvm/Support/raw_ostream.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

namespace {

// Gives each test its own compiler options, made and destroyed through the function table that
// LoadLLC fills. What the compiler has to say gathers in Text, so a failed compile can print it.
struct ObjectWriterTest : testing::Test {
  ObjectWriterTest() {
    LoadLLC(&LLC);
    Options = LLC.createCompiler("q100v1");
    set(LlcOption::ChipID, 0x51010000);
    // This option takes the address of a stream rather than of a number, so it can't go through
    // set. The stream is a member and still lives when the destructor's body frees the options.
    LLC.setCompilerOption(Options, LlcOption::MessageStream, &Messages);
  }
  ~ObjectWriterTest() override { LLC.destroyCompiler(Options); }
  // The number goes in by address, and that address is good only until this call returns.
  void set(uint32_t Number, uint32_t Value) { LLC.setCompilerOption(Options, Number, &Value); }

  // Runs the text of a module through the whole compiler and returns the object as a string, which
  // may hold zero bytes. The compiler hands over a buffer that the caller owns, so its bytes are
  // copied before delete[] frees it.
  std::string compile(StringRef IR) {
    char *Object;
    uint32_t Size;
    EXPECT_EQ(LLC.compileIRBuffer(Options, IR.data(), IR.size(), &Object, &Size, nullptr, 0), 0u)
        << Messages.str();
    std::string Bytes(Object, Size);
    delete[] Object;
    return Bytes;
  }

  LlcInterface LLC;
  LlcOptions *Options;
  // Must stay above Messages: members are built in the order of their declaration, and the stream
  // is bound to this string.
  std::string Text;
  raw_string_ostream Messages{Text};
};

// Wraps Body into a module for one type of shader, which is the first number of the language
// constant. Body has to define main. The node at the end is number 99, so that a body can add
// nodes of its own from !0 upward without a clash.
std::string shader(unsigned Type, StringRef Body) {
  return "target triple = \"q100v1-mobile-win32\"\n"
         "@__tessaly_gShaderLang = constant <4 x i32> <i32 " +
         std::to_string(Type) + ", i32 15, i32 0, i32 0>\n" + Body.str() +
         "\n!zgpu.constant_store.limits = !{!99}\n!99 = !{i32 192}\n";
}

} // namespace

TEST_F(ObjectWriterTest, EmptyShaders) {
  for (unsigned Type : {0, 1, 7}) {
    std::string Bytes = compile(shader(Type, "define void @main() { ret void }"));
    ShaderObject Object;
    ASSERT_TRUE(readShaderObject(Bytes, Object));
    // The sum is worked out again from the finished bytes, so anything written to the object after
    // its checksum was taken would show here.
    EXPECT_EQ(Object.header.checksum, computeObjectChecksum(Bytes));
    EXPECT_EQ(Object.sections[SECT_STAGE_META_INFO].bytes.size(), 192u);
    EXPECT_TRUE(StringRef(cantFail(listShaderObject(Bytes))).contains("end;"));
  }
}

// The option's value must arrive unchanged in the record of the compute stage: 0 stays 0 and 1
// stays 1.
TEST_F(ObjectWriterTest, SmallWorkGroupsShareWaves) {
  for (uint32_t MayPack : {0, 1}) {
    set(LlcOption::AllowGroupPacking, MayPack);
    ShaderObject Object;
    // The compiled string is gone after this statement, so the reads below rely on Object having
    // bytes of its own.
    ASSERT_TRUE(readShaderObject(compile(shader(7, "define void @main() { ret void }")), Object));
    EXPECT_EQ(Object.firstRecord<ComputeStageRecord>(SECT_COMPUTE_STAGE).packingMode, MayPack);
  }
}

/// What front ends leave in lists reaches the driver's sections.
TEST_F(ObjectWriterTest, ListsOfFrontEnds) {
  // Each case adds metadata to an empty shader and names the section where it must turn up. In the
  // first, a range from 4 of width 2 meets one from 0 of width 4, which gives 0 and 6. In the
  // second, the other range starts at 5, so column 4 parts them and both stay, sorted by their
  // start although the list has them the other way round.
  const struct {
    const char *Lists;
    SectionType Section;
    // The whole section as 32-bit words. Floats appear as their bits, so 1.0 is 0x3F800000, and
    // the parts of a record that the list doesn't fill are zero, as in the ray pipeline's case,
    // where two numbers become eight words.
    std::vector<uint32_t> Words;
  } Cases[] = {
      // Ranges that touch become one.
      {"!zgpu.screen_coord_tex_usage = !{!0, !1}\n!0 = !{<4 x i32> <i32 5, i32 4, i32 2, i32 1>}\n"
       "!1 = !{<4 x i32> <i32 5, i32 0, i32 4, i32 1>}",
       SECT_SCREEN_COORD_TEXTURES,
       {5, 0, 6, 1}},
      {"!zgpu.screen_coord_tex_usage = !{!0, !1}\n!0 = !{<4 x i32> <i32 5, i32 5, i32 2, i32 1>}\n"
       "!1 = !{<4 x i32> <i32 5, i32 0, i32 4, i32 1>}",
       SECT_SCREEN_COORD_TEXTURES,
       {5, 0, 4, 1, 5, 5, 2, 1}},
      {"!zgpu_const_color_output_data = !{!0}\n"
       "!0 = !{i32 3, float 1.0, float 0.0, float 0.5, float 2.0}",
       SECT_CONST_COLOR_OUTPUTS,
       {3, 0x3F800000, 0, 0x3F000000, 0x40000000}},
      {"!zgpu.bad.locality = !{!0, !0}\n!0 = !{i32 2}",
       SECT_MEMORY_PATTERN_HINTS,
       {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 4}},
      {"!zgpu_streamout_ele = !{!0}\n!0 = !{[6 x i32] zeroinitializer}",
       SECT_STREAM_OUTPUT_ELEMENTS,
       {0, 0, 0, 0, 0, 0}},
      // The last node is the usage, the others are buffers; 16 is the driver's own.
      {"!zgpu_binning = !{}\n!zgpu.cb.scs = !{!0, !1, !2}\n!0 = !{i32 3, i32 7, i32 2, i32 5}\n"
       "!1 = !{i32 3, i32 16, i32 2, i32 5}\n!2 = !{i32 8, i32 9}",
       SECT_CONST_BUF_DESCRIPTORS,
       {3, 1, 2, 7, 32, 1, 20, 0, 0, 0, 0, 0}},
      {"!zgpu_binning = !{}\n!zgpu.cb.scs = !{!0}\n!0 = !{i32 8, i32 9}",
       SECT_CONST_BUF_USAGE,
       {8, 9}},
      {"!zgpu.raypipeline.data = !{!0}\n!0 = !{<2 x i32> <i32 1, i32 2>}",
       SECT_RAY_PIPELINE,
       {1, 2, 0, 0, 0, 0, 0, 0}},
  };
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.Lists);
    ShaderObject Object;
    ASSERT_TRUE(readShaderObject(
        compile(shader(1, ("define void @main() { ret void }\n" + Twine(Case.Lists)).str())),
        Object));
    // The whole section is compared, so a record too many fails just as a wrong one does. The
    // bytes are copied into words because a byte vector promises no alignment for uint32_t.
    const std::vector<uint8_t> &Bytes = Object.sections[Case.Section].bytes;
    std::vector<uint32_t> Words(Bytes.size() / 4);
    std::memcpy(Words.data(), Bytes.data(), Words.size() * 4);
    EXPECT_EQ(Words, Case.Words);
  }
}

/// A group that waits for all its members runs in double waves when single ones would be too many.
/// The shader learns the size that the driver is told.
TEST_F(ObjectWriterTest, ShadersKnowTheSizeOfTheirWaves) {
  // With 64 members the group keeps mode 1 and waves of 64. With 1024 it would need 16 such waves,
  // so mode 2 is expected, where 8 waves of 128 are enough.
  const struct {
    const char *GroupSize;
    uint32_t Mode;
    // The size as it ends a line of the listing. The space and the semicolon keep a longer number,
    // such as 164, from matching.
    const char *Code;
  } Cases[] = {{"64", 1, " 64;"}, {"1024", 2, " 128;"}};
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.GroupSize);
    // The barrier is what makes the group wait for its members. The size is stored to a buffer
    // because a value that nobody uses would be removed, and the listing would then have no
    // constant to look for.
    const std::string Bytes = compile(shader(
        7,
        ("declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) nounwind\n"
         "declare void @llvm.tessaly.barrier(i32) nounwind\n"
         "declare i32 @llvm.zgpu.get.subgroup.size.i32() nounwind\n"
         "declare void @llvm.zgpu.store.uav.i32.v1i32(i32, i32, i32, i32, <1 x i32>) nounwind\n"
         "define void @main() {\n"
         "  call void @llvm.opencl.reqd.work.group.size(i32 " +
         Twine(Case.GroupSize) +
         ", i32 1, i32 1)\n"
         "  call void @llvm.tessaly.barrier(i32 3)\n"
         "  %s = call i32 @llvm.zgpu.get.subgroup.size.i32()\n"
         "  %v = insertelement <1 x i32> undef, i32 %s, i32 0\n"
         "  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 0, i32 0, <1 x i32> %v)\n"
         "  ret void\n}")
            .str()));
    ShaderObject Object;
    ASSERT_TRUE(readShaderObject(Bytes, Object));
    const auto &Info = Object.records<ZGPUShaderInfo>(SECT_SHADER_INFO).front();
    // The mode is in the upper 16 bits. This is the driver's side of the matter, and the listing
    // below is the shader's; if only one of them changed, the shader would count with a size that
    // the hardware doesn't use.
    EXPECT_EQ(Info.waveSize >> 16, Case.Mode);
    const std::string Listing = cantFail(listShaderObject(Bytes));
    EXPECT_TRUE(StringRef(Listing).contains(Case.Code)) << Listing;
  }
}

namespace {

/// Two kernels that the front end numbered the other way round, and variables of which one points
/// into the other.
constexpr char Kernels[] = R"(
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>
@tab = addrspace(1) global [4 x i32] [i32 1, i32 2, i32 3, i32 4]
@ptr = addrspace(1) global i32 addrspace(1)* getelementptr ([4 x i32], [4 x i32] addrspace(1)* @tab, i32 0, i32 2)
define void @first(i32 addrspace(1)* %out, i32 %n) #0 !dbg !4 {
  %q = load i32 addrspace(1)*, i32 addrspace(1)* addrspace(1)* @ptr, !dbg !6
  %v = load i32, i32 addrspace(1)* %q, !dbg !6
  %w = add i32 %v, %n, !dbg !6
  store i32 %w, i32 addrspace(1)* %out, !dbg !7
  store i32 7, i32 addrspace(1)* getelementptr ([4 x i32], [4 x i32] addrspace(1)* @tab, i32 0, i32 1)
  ret void
}
define void @second(float addrspace(1)* noalias %data) #0 {
  store float 2.0, float addrspace(1)* %data
  ret void
}
attributes #0 = { "kernel" }
!opencl.kernels = !{!0, !1}
!0 = !{void (i32 addrspace(1)*, i32)* @first, !{!"kernel_index", i32 1}, !{!"arg_name_type", !"int*", !"int"}}
!1 = !{void (float addrspace(1)*)* @second, !{!"kernel_index", i32 0}}
!llvm.module.flags = !{!2}
!2 = !{i32 2, !"Debug Info Version", i32 3}
!llvm.dbg.cu = !{!3}
!3 = distinct !DICompileUnit(language: DW_LANG_OpenCL, file: !5, emissionKind: LineTablesOnly)
!4 = distinct !DISubprogram(name: "first", file: !5, unit: !3, spFlags: DISPFlagDefinition)
!5 = !DIFile(filename: "a.cl", directory: "/src")
!6 = !DILocation(line: 4, scope: !4)
!7 = !DILocation(line: 5, scope: !4)
)";

/// Reads the records of a raw section, whose lengths differ.
template <typename T> T readAt(const RawSection &Section, size_t Place) {
  // Copies the record out, since its place in the bytes need not be aligned for T; T must
  // therefore be trivially copyable. If the record would reach past the end, the test fails but
  // goes on with a record of zeros instead of reading foreign memory.
  T Record = {};
  const bool IsThere = Place + sizeof(T) <= Section.bytes.size();
  EXPECT_TRUE(IsThere);
  if (IsThere)
    std::memcpy(&Record, &Section.bytes[Place], sizeof(T));
  return Record;
}
// Takes exactly Length bytes and doesn't stop at a zero, as the length of a name comes from its
// record. The range has to lie within the section.
std::string textAt(const RawSection &Section, size_t Place, size_t Length) {
  return {Section.bytes.begin() + Place, Section.bytes.begin() + Place + Length};
}

} // namespace

TEST_F(ObjectWriterTest, KernelsAndTheirVariables) {
  ShaderObject Object;
  ASSERT_TRUE(readShaderObject(compile(Kernels), Object));

  const RawSection &Section = Object.sections[SECT_KERNELS];
  // After the header, the kernels' records follow one another. Each tells its own length, name and
  // arguments included, so the next begins at the place of this one plus its length.
  EXPECT_EQ(readAt<KernelSectionHeader>(Section, 0).numKernels, 2u);
  const size_t Second = sizeof(KernelSectionHeader);
  const auto K0 = readAt<ZGPUObjKernelSymbol>(Section, Second);
  const size_t First = Second + K0.length;
  const auto K1 = readAt<ZGPUObjKernelSymbol>(Section, First);
  // The order follows kernel_index and not the text of the module: second has index 0 and comes
  // first, both here and in the code, where its entry is 0.
  EXPECT_EQ(textAt(Section, Second + sizeof(K0), K0.nameLength), "second");
  EXPECT_EQ(textAt(Section, First + sizeof(K1), K1.nameLength), "first");
  EXPECT_EQ(K0.entry, 0u);
  EXPECT_GT(K1.entry, 0u);
  EXPECT_GT(K0.MaxConcurrentSubgroups, 0u);
  ASSERT_EQ(K1.numArguments, 2u);
  // The offset of the arguments counts from the start of the kernel's own record, so First has to
  // be added.
  const auto Out = readAt<ZGPUObjKernelArgSymbol>(Section, First + K1.argumentOffset);
  // The type's name follows the argument's name with nothing between them. The 4 is the length of
  // "int*".
  EXPECT_EQ(textAt(Section, First + K1.argumentOffset + sizeof(Out), Out.nameLength + 4),
            "outint*");
  EXPECT_EQ(Out.addressQualifier, 3u); // global memory

  // ptr holds the address of tab plus 8.
  const RawSection &Variables = Object.sections[SECT_PROGRAM_VARIABLES];
  ASSERT_EQ(Variables.count, 2u);
  const auto Tab = readAt<ProgramVariableRecord>(Variables, 0);
  // Variables are chained like the kernels, by the length of the record before.
  const auto Ptr = readAt<ProgramVariableRecord>(Variables, Tab.length);
  EXPECT_EQ(textAt(Variables, sizeof(Tab), Tab.nameLength), "tab");
  EXPECT_EQ(Tab.dataOffset, 104u);
  const std::array<uint32_t, 4> Values = {1, 2, 3, 4};
  // Tab stands at place 0 of the section, so its offset needs nothing added. The extra parentheses
  // keep the macro from splitting the template's arguments at the comma.
  EXPECT_EQ((readAt<std::array<uint32_t, 4>>(Variables, Tab.dataOffset)), Values);
  ASSERT_EQ(Ptr.numFixups, 1u);
  // Here the record doesn't start the section, so its own place, Tab.length, is added to the
  // offset.
  const auto Fixup = readAt<ProgramVariableFixup>(Variables, Tab.length + Ptr.fixupOffset);
  EXPECT_EQ(Fixup.target, 0u);
  // The initializer of ptr takes element 2 of an array of i32, which is 2 * 4 = 8 bytes in.
  EXPECT_EQ(Fixup.offsetInTarget, 8u);
}

// A kernel that calls a function must count that function's registers too, wherever it stands in
// the module. The same two functions are compiled in both orders, and the number of waves that fit
// must not differ.
TEST_F(ObjectWriterTest, KernelsHaveRoomForFunctionsBehindThem) {
  std::string Loads, Stores;
  // All loads come before all stores, and volatile keeps them so. Hence 64 floats are alive at
  // once, which takes 64 / 4 = 16 full registers.
  for (int I = 0; I != 64; ++I) {
    const std::string N = std::to_string(I);
    Loads += "%a" + N + " = getelementptr float, float addrspace(1)* %p, i32 " + N + "\n%v" + N +
             " = load volatile float, float addrspace(1)* %a" + N + "\n";
    Stores += "store volatile float %v" + N + ", float addrspace(1)* %a" + N + "\n";
  }
  const std::string Kernel =
      "define void @k(float addrspace(1)* %p) #0 {\ncall void @work(float addrspace(1)* %p)\n"
      "ret void\n}\n";
  const std::string Work =
      "define void @work(float addrspace(1)* %p) #1 {\n" + Loads + Stores + "ret void\n}\n";
  // Indexed by IsBehind: element 0 is for the callee in front of the kernel, element 1 for the
  // callee behind it.
  uint32_t Waves[2];
  // The callee is noinline; were it merged into the kernel, the order of the two would no longer
  // matter and the test would prove nothing.
  for (bool IsBehind : {false, true}) {
    const std::string Text = "target triple = \"q100v1-mobile-win32\"\n"
                             "@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, "
                             "i32 0>\n" +
                             (IsBehind ? Kernel + Work : Work + Kernel) +
                             "attributes #0 = { \"kernel\" }\nattributes #1 = { noinline }\n"
                             "!opencl.kernels = !{!0}\n"
                             "!0 = !{void (float addrspace(1)*)* @k}\n";
    ShaderObject Object;
    ASSERT_TRUE(readShaderObject(compile(Text.c_str()), Object));
    const auto K =
        readAt<ZGPUObjKernelSymbol>(Object.sections[SECT_KERNELS], sizeof(KernelSectionHeader));
    // The kernel's own body needs next to nothing, so 16 registers or more can only come from
    // work. Without this check, both orders could agree on a count that leaves the callee out.
    EXPECT_GT(K.fullRegs, 15u);
    Waves[IsBehind] = K.MaxConcurrentSubgroups;
  }
  EXPECT_EQ(Waves[true], Waves[false]);
}

/// Bit 0 of the emission state asks for the lines that the words come from.
TEST_F(ObjectWriterTest, SourceLines) {
  // Declared before the module, because a module must be destroyed before its context.
  LLVMContext Context;
  SMDiagnostic Problem;
  std::unique_ptr<Module> M = parseAssemblyString(Kernels, Problem, Context);
  setTargetTriple(Context, M->getTargetTriple());
  char *Bytes;
  uint32_t Size;
  // The parameter has the type of a pointer but is read as bits, so this address of 1 is just bit
  // 0 and must never be followed.
  void *const WithPositions = reinterpret_cast<void *>(1);
  // Takes a module that is already parsed, unlike the other compiles here, which start from text.
  // The buffer that comes back is again the caller's to free.
  ASSERT_EQ(LLC.compileModule(Options, M.get(), nullptr, &Bytes, &Size, WithPositions, 0), 0u)
      << Messages.str();
  ShaderObject Object;
  EXPECT_TRUE(readShaderObject({Bytes, Size}, Object));
  delete[] Bytes;

  const RawSection &Lines = Object.sections[SECT_SRC_CODE_INTERLEAVE];
  // The section starts with two counts, 8 bytes in all. The entries follow, and the files' paths
  // stand behind the last entry, so their place depends on NumEntries.
  const auto [NumFiles, NumEntries] = readAt<std::array<uint32_t, 2>>(Lines, 0);
  ASSERT_EQ(NumFiles, 1u);
  const size_t File = 8 + NumEntries * sizeof(ZGPUSrcCodeMapEntry);
  // The path joins the directory and the name of the DIFile.
  EXPECT_STREQ(readAt<ZGPUSrcCodeFilePath>(Lines, File).path, "/src/a.cl");
  std::set<uint32_t> Found;
  for (unsigned I = 0; I < NumEntries; ++I)
    Found.insert(readAt<ZGPUSrcCodeMapEntry>(Lines, 8 + I * sizeof(ZGPUSrcCodeMapEntry)).line);
  EXPECT_EQ(Found, (std::set<uint32_t>{0, 4, 5}));
}

/// Fetches that start before the shader become records, in the order of their coordinates.
TEST(ObjectWriter, InitialTextures) {
  using Entry = ZGPU_PS_INITIAL_TEXTURE_ENTRY;
  // Looks for a chip by what it can do, so the test isn't tied to one model. Both flags are
  // needed: one for having such fetches at all, the other for their sorting.
  const GpuCapabilities *Chip = find_if(getAllChips(), [](const GpuCapabilities &Chip) {
    return Chip.getFlag(ChipFlag::ZF_SUPPORTS_INITIAL_INSTRUCTIONS) &&
           Chip.getFlag(ChipFlag::ZF_SORTS_INITIAL_TEXTURES);
  });
  ASSERT_NE(Chip, getAllChips().end());
  ASSERT_TRUE(selectChip(Chip->getChipId()));
  // The fetches stand in the wrong order on purpose, coordinates 6 before 4. The first writes only
  // its third component, so its mask is 4, while the second writes all four and has 15.
  MachineCode Code(
      "$hw_null0, $hw_null1, $r2_c, $hw_null3 = ITEX $r0_a, $r0_b, $hw_null0, 6, 3, 2, "
      "0, 0, 0, 0, 1, 4\n"
      "$r0_a, $r0_b, $r0_c, $r0_d = ITEX $r0_a, $r0_b, $hw_null0, 4, 1, 1, 0, 0, 0, 0, 1, "
      "15\n"
      "END 0\n",
      "", shader(1, "define void @main() { ret void }"));
  Code.TM->MMI = &Code.MMI;
  // Set by hand, as no earlier pass has run over this code; it has to match the two ITEX above.
  Code.TM->Initial.ITexCount = 2;
  Code.TM->getCompileOptions().EnableInitialTexture = true;
  ShaderObject Object;
  ASSERT_TRUE(readShaderObject(ZGPUMachineObjWriter(*Code.TM, *Code.M, {}).write(), Object));
  // Only END is left as a word of code, since the fetches have moved to their own section.
  EXPECT_EQ(Object.records<uint64_t>(SECT_SHADER_CODE).size(), 1u);

  ArrayRef<Entry> Entries = Object.records<Entry>(SECT_INITIAL_TEXTURES);
  ASSERT_EQ(Entries.size(), 2u);
  // Sorted by coordinate, so the fetch that was written second comes first, and the checks of
  // entry 1 look at the one from the top of the text.
  EXPECT_EQ(Entries[0].uvRegister, 4u);
  EXPECT_EQ(Entries[1].uvRegister, 6u);
  EXPECT_EQ(Entries[1].textureID, 3u);
  EXPECT_EQ(Entries[1].samplerID, 2u);
  // Registers are numbered by component, four to a register: r2.x is 2 * 4 + 0 = 8.
  EXPECT_EQ(Entries[1].destRegID, 8u); // r2.x, though only z is written
  // The first fetch writes where the hardware would put the coordinates.
  const auto &Common =
      Object.records<ZGPU_PS_INITIAL_TEXTURE_DATA>(SECT_INITIAL_TEXTURE_DATA).front();
  EXPECT_TRUE(Common.flags & InitialIJNotWritten);
  // The highest register written is r2, which makes three, counting r0. The fetches count here
  // although they are no longer in the code.
  EXPECT_EQ(Object.records<ZGPUShaderInfo>(SECT_SHADER_INFO).front().fullRegs, 3u);
}

/// A text of assembly can name registers that no constraint mentions.
TEST_F(ObjectWriterTest, CountsRegistersOfAssembly) {
  ASSERT_TRUE(selectChip(0x51010000));
  // None of the operands names r5; it occurs only within the text, so the writer has to find it
  // there.
  MachineCode Code("INLINEASM &\"add.s r5.y, r0.x, 1;\", 1\nEND 0\n", "",
                   shader(1, "define void @main() { ret void }"));
  Code.TM->MMI = &Code.MMI;
  ShaderObject Object;
  ASSERT_TRUE(readShaderObject(ZGPUMachineObjWriter(*Code.TM, *Code.M, {}).write(), Object));
  // The count is the highest number plus one, so r5 gives 6.
  EXPECT_EQ(Object.records<ZGPUShaderInfo>(SECT_SHADER_INFO).front().fullRegs, 6u);
}

/// No selector makes a kernel yield; whoever does sets its attribute and brings the two handlers.
/// They stand first.
TEST(ObjectWriter, YieldingKernels) {
  ChipSelectionScope Saved;
  selectChip(0x51010000);
  constexpr StringLiteral Switch = "enable-jacana-yield-tamsin-hack";
  // Finds the option by its name in LLVM's registry. The static_cast checks nothing, so the option
  // must really be a cl::opt<bool>. The reference changes the option itself, for the whole
  // process.
  auto &SaveRunsOn = *static_cast<cl::opt<bool> *>(cl::getRegisteredOptions()[Switch]);
  for (bool RunsOn : {false, true}) {
    SaveRunsOn = RunsOn;
    MachineCode Code("$r0_a = IMOVri 7, 1\nEND 1", "",
                     "target triple = \"q100v1-mobile-win32\"\n"
                     "@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>\n"
                     "define void @main() #0 { ret void }\n"
                     "define void @__tessaly_internal_yield_save() { ret void }\n"
                     "define void @__tessaly_internal_yield_restore() { ret void }\n"
                     "attributes #0 = { \"kernel\" }\n"
                     "!opencl.kernels = !{!0}\n!0 = !{void ()* @main}");
    // Gives the two handlers bodies by hand, as only main gets one from the text. Each has a
    // single block with one instruction, so each takes one word, and the entries below depend on
    // that.
    for (auto [Name, Opcode] : {std::make_pair("__tessaly_internal_yield_save", ZGPU::END),
                                std::make_pair("__tessaly_internal_yield_restore", ZGPU::NOP)}) {
      MachineFunction &MF = Code.MMI.getOrCreateMachineFunction(*Code.M->getFunction(Name));
      MF.push_back(MF.CreateMachineBasicBlock());
      auto MI = BuildMI(&MF.front(), DebugLoc(), Code.TII().get(Opcode)).addImm(0);
      // NOP has two operands where END has one.
      if (Opcode == ZGPU::NOP)
        MI.addImm(4097);
    }
    Code.TM->MMI = &Code.MMI;
    const Function &Kernel = Code.MF->getFunction();
    Code.TM->Functions.registerFunction(Kernel, nullptr);
    Code.TM->Functions.setFunctionAttribute(&Kernel, FuncHasYield, 1);

    const std::string Bytes = ZGPUMachineObjWriter(*Code.TM, *Code.M, {}).write();
    ShaderObject Object;
    ASSERT_TRUE(readShaderObject(Bytes, Object));
    const RawSection &Section = Object.sections[SECT_KERNELS];
    const auto Record = readAt<ZGPUObjKernelSymbol>(Section, sizeof(KernelSectionHeader));
    EXPECT_TRUE(Record.hasYield);
    // Entries count words: the save handler is at 0, restore at 1 and the kernel at 2.
    EXPECT_EQ(Record.yieldRestoreEntry, 1u);
    EXPECT_EQ(Record.entry, 2u);
    const std::string Text = cantFail(listShaderObject(Bytes));
    // With the option on, one end is missing from the listing, yet the entries checked above are
    // the same in both rounds.
    EXPECT_EQ(StringRef(Text).count("end;"), RunsOn ? 1u : 2u) << Text;

    ZGPUMachineEncoder Encoder(*Code.TM, {uint32_t(ObjectShaderType::Compute), 2, false});
    Encoder.buildLabelMap(*Code.MF);
    // Labels count from the start of the function and leave the handlers out: IMOVri is word 0,
    // and the END that the label marks is word 1.
    EXPECT_EQ(Encoder.getLabels().at("YieldKernelEndAddr"), 1u);
  }
  // The option outlives this test, and later ones in the same process would otherwise compile with
  // it on.
  SaveRunsOn = false;
}
