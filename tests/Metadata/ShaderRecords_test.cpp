// What a driver learns about compiled shaders. The executor (tools/executor) proves that the
// records are right; here are those that it doesn't need, and what only damaged objects do.

#include "../Clone.h"
#include "FakeDriver.h"
#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/Recovery.h"
#include "Interface/CompileLog.h"
#include "Metadata/Dump/ObjectDump.h"
#include "Metadata/Records/StructureTrees.h"
#include "Metadata/Statistics/ShaderStatistics.h"
#include "Request/CompileData.h"
#include "ShaderObject/ShaderObject.h"
#include "ShaderObject/StageRecords.h"
#include "zcc/LoadLLC.h"
#include "llvm/AsmParser/Parser.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"
#include <gtest/gtest.h>
#include <map>

using namespace zcc;
using namespace zgpu;
using llvm::SmallVector;
using llvm::StringRef;

namespace {

// Runs one example through the whole compiler: parse the module, restore what its intrinsics need,
// set the target, compile through the loaded library, and hand back the object as bytes. Failed
// checks here use EXPECT, so they are reported against the test that called.
std::string compileExample(const std::string &Name) {
  llvm::LLVMContext Context;
  ext(Context);
  llvm::SMDiagnostic Problem;
  auto M = llvm::parseAssemblyFile(inClone("examples/" + Name), Problem, Context);
  EXPECT_TRUE(M) << Problem.getMessage().str();
  restoreIntrinsicAttributes(*M);
  setTargetTriple(Context, M->getTargetTriple());
  LlcInterface LLC;
  // LLC is a table of functions that LoadLLC fills in, so this has to come before the first call
  // through it.
  LoadLLC(&LLC);
  LlcOptions *Options = LLC.createCompiler(M->getTargetTriple().c_str());
  // The chip is looked up from the same triple that created the options, so both name the same
  // target. Chip and Level are variables because setCompilerOption takes the address of a value.
  uint32_t Chip = findChip(M->getTargetTriple())->getChipId(), Level = 2;
  LLC.setCompilerOption(Options, LlcOption::ChipID, &Chip);
  LLC.setCompilerOption(Options, LlcOption::OptLevel, &Level);
  char *Object = nullptr;
  uint32_t Size = 0;
  EXPECT_EQ(LLC.compileModule(Options, M.get(), nullptr, &Object, &Size, nullptr, 0), 0u);
  LLC.destroyCompiler(Options);
  // The library hands over the buffer, and Owner frees it with delete[]. The returned string is
  // built before Owner is destroyed, so the bytes are still there to be copied. Size is passed
  // along because an object may contain zero bytes.
  std::unique_ptr<char[]> Owner(Object);
  return {Object, Size};
}

// Finds the descriptor tree by T::StructureId, checks the result code and returns the filled
// record by reference, without copying it. Tests that expect an error still read the record, so a
// request has to set Answer in those cases too.
template <typename T> const T &ask(MetadataContext &Metadata, uint32_t Expected = 0) {
  void *Answer = nullptr;
  EXPECT_EQ(Metadata.fillMetadataRequest(getStructureTree(T::StructureId), &Answer), Expected)
      << T::StructureId;
  return *static_cast<const T *>(Answer);
}

/// All structures, in turn. A failed check ends a request, as it ends a compile.
void askForAll(MetadataContext &Metadata) {
  // Ids have gaps: getStructureTree returns null for a number without a structure, and such
  // numbers are skipped.
  for (uint32_t Id = 0; Id != metadata::NumStructureIds; ++Id)
    if (const MetadataDescriptor *Tree = getStructureTree(Id)) {
      void *Answer;
      // The result code is dropped, since with damaged input any code will do. runProtected
      // confines a failed check to this one request, so the loop goes on with the next structure.
      runProtected([&] { Metadata.fillMetadataRequest(Tree, &Answer); });
    }
}

TEST(ShaderRecords, OfAComputeShader) {
  std::string Object = compileExample("01-saxpy.ll");
  FakeDriver Driver;
  MetadataContext Metadata(Object);
  Driver.attachTo(Metadata);

  auto &Compute = ask<metadata::PAVONA_CS_DESC>(Metadata);
  EXPECT_EQ(Compute.localSizeX, 4u);
  EXPECT_EQ(Compute.localSizeZ, 1u);
  EXPECT_EQ(Compute.kernelDim, 1u);
  auto &Buffers = ask<metadata::PAVONA_SHADER_UAV_USAGE>(Metadata);
  // This is an ASSERT because the lines below read through the word pointers. In the masks bit N
  // stands for buffer N: 3 is binary 11, so buffers 0 and 1 are used and read; 2 is binary 10, so
  // only buffer 1 is written.
  ASSERT_EQ(Buffers.uavUsageMask.numWords, 1u);
  EXPECT_EQ(*Buffers.uavUsageMask.words, 3u);
  EXPECT_EQ(*Buffers.uavReadMask.words, 3u);
  EXPECT_EQ(*Buffers.uavWriteMask.words, 2u);
  // An absent mask is a null pointer, not a pointer to a zero word, so a reader has to test it
  // first.
  EXPECT_EQ(Buffers.nonBufferUavReadMask.words, nullptr);
  EXPECT_EQ(ask<metadata::PAVONA_SHADER_CBUFFER_USAGE>(Metadata).constantBufferUsageMask.word, 1u);
  EXPECT_EQ(ask<metadata::PAVONA_SHADER_BEHAVIOR>(Metadata).usesKillInstruction, 0u);
  EXPECT_EQ(ask<metadata::PAVONA_BINDLESS_DATA>(Metadata).numBindlessTypes, 0u);

  auto &First = ask<metadata::PAVONA_NAMED_SHADER_HANDLES>(Metadata);
  // The same structure is requested twice from one context. Both references are read below, so the
  // second request must leave the first answer intact, and it must report the allocation made for
  // the first instead of making another.
  auto &Second = ask<metadata::PAVONA_NAMED_SHADER_HANDLES>(Metadata);
  EXPECT_NE(First.hwShader.allocationSize, 0u);
  EXPECT_EQ(First.hwShader.allocationSize % 128, 0u);
  EXPECT_EQ(First.hwShader.allocationHandle, Second.hwShader.allocationHandle);
  EXPECT_EQ(Driver.Messages, "");
}

TEST(ShaderRecords, OfVerticesAndFragments) {
  std::string Vertex = compileExample("08-vertex.ll"), Fragment = compileExample("09-fragment.ll");
  FakeDriver Driver;
  MetadataContext Metadata;
  Driver.attachTo(Metadata);
  // The object added last is the one that requests refer to. That is why the same
  // PAVONA_INPUT_SYMBOLS request gives two attributes here and one varying after the fragment
  // object is added.
  Metadata.addObject(StageSlot::Vertex, Vertex, 0);
  auto &Attributes = ask<metadata::PAVONA_INPUT_SYMBOLS>(Metadata);
  ASSERT_EQ(Attributes.numSymbols, 2u);
  // Component masks have one bit for each component: 15 is binary 1111, a vector of four, and 3 is
  // binary 11, a vector of two.
  EXPECT_EQ(Attributes.symbols[0].compMask.word, 15u);
  EXPECT_EQ(Attributes.symbols[1].compMask.word, 3u);
  EXPECT_EQ(ask<metadata::PAVONA_OUTPUT_SYMBOLS>(Metadata).numSymbols, 2u);
  EXPECT_EQ(ask<metadata::PAVONA_VSDSGS_OUTPUTS>(Metadata).outputsPosition, 1u);

  Metadata.addObject(StageSlot::Fragment, Fragment, 0);
  auto &Varyings = ask<metadata::PAVONA_INPUT_SYMBOLS>(Metadata);
  ASSERT_EQ(Varyings.numSymbols, 1u);
  EXPECT_EQ(Varyings.symbols[0].compMask.word, 3u);
  EXPECT_EQ(ask<metadata::PAVONA_OUTPUT_SYMBOLS>(Metadata).symbols[0].numRegs, 4u);
  auto &Targets = ask<metadata::PAVONA_RT_DESC>(Metadata);
  ASSERT_EQ(Targets.numRenderTargets, 1u);
  EXPECT_EQ(Targets.formats[0], 0u);
  EXPECT_EQ(ask<metadata::PAVONA_PS_BARY_INPUTS>(Metadata).numIjRegIDs, 1u);
  EXPECT_EQ(Driver.Messages, "");
}

/// A driver has one record for all stages, and asks each for everything.
TEST(ShaderRecords, WhatAStageLacksIsZero) {
  const std::pair<uint32_t, const char *> Shaders[] = {{StageSlot::Vertex, "08-vertex.ll"},
                                                       {StageSlot::Fragment, "09-fragment.ll"},
                                                       {StageSlot::Compute, "01-saxpy.ll"}};
  for (auto [Slot, Name] : Shaders) {
    const std::string Object = compileExample(Name);
    // Driver and context are made anew for each shader, so no record or message of one stage can
    // show up in the answers of the next.
    FakeDriver Driver;
    MetadataContext Metadata;
    Driver.attachTo(Metadata);
    ZGPUCompiler::Context Context;
    CompileData Data(&Context);
    // The loop also reaches structures that draw on the compile data, such as SHADER_STATS, so it
    // is attached before the requests.
    Metadata.Compile = &Data;
    Metadata.addObject(Slot, Object, 0);
    for (uint32_t Id = 0; Id != metadata::NumStructureIds; ++Id) {
      const MetadataDescriptor *Tree = getStructureTree(Id);
      // These say what they are for: mesh shaders, and elements of lists.
      if (!Tree || Id == metadata::PAVONA_MESH_PAYLOAD_DESC::StructureId ||
          Id == metadata::PAVONA_BINDLESS_MAPPING_DATA::StructureId ||
          Id == metadata::PAVONA_BINDLESS_GROUP_EMULATION_DATA::StructureId)
        continue;
      void *Answer;
      // The check is for failed() and not for 0, so a nonzero code that doesn't count as a failure
      // is accepted here.
      EXPECT_FALSE(MetadataResult::failed(Metadata.fillMetadataRequest(Tree, &Answer)))
          << Name << " asked for structure " << Id << ": " << Driver.Messages;
    }
    // The request succeeds for a stage that has no workgroup, and the field is then 0; the compute
    // example has 4 in the same place.
    if (Slot != StageSlot::Compute)
      EXPECT_EQ(ask<metadata::PAVONA_CS_DESC>(Metadata).localSizeX, 0u);
    if (Slot != StageSlot::Fragment)
      EXPECT_EQ(ask<metadata::PAVONA_PS_GENERATED_INPUTS>(Metadata).needsFragCoord, 0u);
  }
}

// Turns the two lines of the statistics, names and values, into a map by pairing columns at the
// same position. If a name occurred twice, the later value would win.
std::map<std::string, std::string> readStatistics(StringRef Text) {
  SmallVector<StringRef, 0> Lines, Names, Values;
  Text.split(Lines, '\n');
  // Both lines end with a newline, so the split gives three pieces, the last of them empty.
  EXPECT_EQ(Lines.size(), 3u);
  Lines[0].split(Names, ',');
  Lines[1].split(Values, ',');
  EXPECT_EQ(Names.size(), 348u);
  EXPECT_EQ(Values.size(), 348u);
  std::map<std::string, std::string> Statistics;
  for (auto [Name, Value] : llvm::zip(Names, Values))
    Statistics[Name.str()] = Value.str();
  return Statistics;
}

TEST(ShaderRecords, StatisticsAreText) {
  FakeDriver Driver;
  std::string Object = compileExample("01-saxpy.ll");
  CompileData Data;
  MetadataContext Metadata(Object);
  Driver.attachTo(Metadata);
  Metadata.Compile = &Data;
  // As long as slot 0 has no destination for statistics, the request succeeds with a text of
  // length 0.
  EXPECT_EQ(ask<metadata::SHADER_STATS>(Metadata).csvStats.length, 0u) << "nobody asked";

  ShaderStatistics Destination;
  // Setting the destination is what turns the statistics on. The same context is asked again, so
  // the empty answer from above must not be kept and returned a second time.
  Data.slots[0].instructionStatistics = &Destination;
  auto &Text = ask<metadata::SHADER_STATS>(Metadata).csvStats;
  ASSERT_NE(Text.string, nullptr);
  // The view takes its length from the record and doesn't rely on a 0 behind the text.
  StringRef Lines(reinterpret_cast<const char *>(Text.string), Text.length);
  // This is the length of the line of names. Together with the 348 columns it catches a column
  // that is lost, or renamed to something longer or shorter.
  EXPECT_EQ(Lines.find('\n'), 4392u);
  std::map<std::string, std::string> Statistics = readStatistics(Lines);
  // The numbers fit together: 2 alu, 2 nop, 3 memory and 1 flow make 8 instructions. With repeats
  // the 2 nops count 12 and the other 6 once each, which makes 18. The memory count is 2 ldib plus
  // 1 stib. ei_pos is -1 as an unsigned 32-bit number.
  const std::pair<const char *, const char *> Expected[] = {{"name", "N/A"},
                                                            {"all", "8"},
                                                            {"all_rpt", "18"},
                                                            {"alu", "2"},
                                                            {"nop", "2"},
                                                            {"nop_rpt", "12"},
                                                            {"post_nop_rpt", "0"},
                                                            {"mem.ldib", "2"},
                                                            {"mem.stib", "1"},
                                                            {"memory", "3"},
                                                            {"flow", "1"},
                                                            {"loop", "0"},
                                                            {"ei_pos", "4294967295"},
                                                            {"reg_footprint", "1"},
                                                            {"num_runs", "1"}};
  for (auto [Name, Value] : Expected)
    EXPECT_EQ(Statistics[Name], Value) << Name;
}

TEST(ShaderRecords, OfWholePrograms) {
  // The members of a record stand side by side.
  static constexpr struct {
    StandardRecord Record;
    // The size in bytes that the .def file states for the record; the loop below holds the
    // descriptor tree against it.
    uint64_t Size;
  } Records[] = {
#define RECORD(Name, Size) {StandardRecord::Name, Size},
#include "Metadata/Records/StandardRecords.def"
  };
  for (const auto &[Record, Size] : Records) {
    uint64_t End = 0;
    // A record tree is an array that ends with an element whose m_Type is 0. End is the first byte
    // behind the members seen so far.
    for (const MetadataDescriptor *D = getRecordTree(Record); D->m_Type; ++D) {
      EXPECT_GE(D->m_Offset, End) << D->m_Name;
      // A member of type DescriptorObjects takes up just a pointer in the record, however large
      // the thing it leads to, so m_ElementSize must not be used for it.
      End = D->m_Offset + (D->m_Type == DescriptorObjects ? sizeof(void *) : D->m_ElementSize);
    }
    EXPECT_LE(End, Size);
    // At most 7 bytes of padding may follow the last member. If it ends at 60, a size of 64
    // passes, while 68 fails because 60 + 8 is not greater than 68.
    EXPECT_GT(End + 8, Size);
  }

  FakeDriver Driver;
  ZGPUCompiler::Context Context;
  Driver.attachTo(Context);
  CompileData Data(&Context);
  Data.CompilePipeline = true;
  Context.compile = &Data;
  const std::string Vertex = compileExample("08-vertex.ll"),
                    Fragment = compileExample("09-fragment.ll");
  Data.slots[StageSlot::Vertex].referToObject(Vertex);
  Data.slots[StageSlot::Fragment].referToObject(Fragment);

  // The test's own view of the GraphicsPipeline record. The answer is cast to it, so order and
  // sizes must match the descriptor tree; the first 56 bytes are not looked at.
  struct Pipeline {
    char Memory[56];
    const void *Fragment, *Captures, *Geometry, *TessEval, *TessControl, *Vertex, *Binning[5];
  } *Answer = nullptr;
  metadata::VERSIONED_STRUCTURE_INFO *Catalogue = nullptr;
  MetadataContext Metadata;
  Metadata.attach(Context);
  // The context takes its objects from the slots of the compile data here, so the slots are filled
  // and the context attached beforehand.
  ASSERT_EQ(Metadata.loadObjects(), 0u);
  EXPECT_EQ(Metadata.fillMetadataRequest(getRecordTree(StandardRecord::GraphicsPipeline),
                                         reinterpret_cast<void **>(&Answer)),
            0u)
      << Driver.Messages;
  ASSERT_TRUE(Answer);
  EXPECT_TRUE(Answer->Vertex && Answer->Fragment);
  // Stages whose slots were left empty give null pointers in the record.
  EXPECT_FALSE(Answer->Geometry || Answer->TessEval || Answer->TessControl || Answer->Captures);

  EXPECT_EQ(Metadata.fillMetadataRequest(getRecordTree(StandardRecord::Catalogue),
                                         reinterpret_cast<void **>(&Catalogue)),
            0u);
  ASSERT_TRUE(Catalogue);
  // The catalogue is an array in which position and id are different things: entry 18 has id 18,
  // but entry 19 has 154 and entry 56 has 54. Look for the id, don't use it as an index.
  EXPECT_EQ(Catalogue[18].id, 18u);
  EXPECT_EQ(Catalogue[19].id, 154u);
  EXPECT_EQ(Catalogue[56].id, 54u);
  // Data was declared after Context and is therefore destroyed before it. Without this line
  // Context would hold the address of a dead object while it is destroyed itself.
  Context.compile = nullptr;
}

/// Shaders of rays have no stage of their own, but a kind and a number.
TEST(ShaderRecords, DumpsOfSingleShaders) {
  FakeDriver Driver;
  ZGPUCompiler::Context Context;
  Driver.attachTo(Context);
  CompileData Data(&Context);
  Data.ShaderDumpFlags = 0x40008; // code and checksums
  const std::string Object = compileExample("01-saxpy.ll");
  // The kind and the number go into the title of each part. The checksum comes first and the code
  // behind it.
  dumpShaderCode("RayGen", 2, Object, Data);
  // Text is a view of Driver.Messages, so it must not be used after the clear() below.
  const StringRef Text = Driver.Messages;
  EXPECT_TRUE(Text.startswith("============ CRC RayGen (2) ============\n")) << Driver.Messages;
  EXPECT_TRUE(Text.contains("\n============ HW RayGen (2) ============\n"));
  EXPECT_TRUE(Text.contains("end;"));
  Driver.Messages.clear();
  // An empty object gives a plain message without a title.
  dumpShaderCode("RayGen", 3, "", Data);
  EXPECT_EQ(Driver.Messages, "Unable to load shader code");
}

TEST(ShaderRecords, StatisticsForPeople) {
  auto print = [](const ShaderStatistics &Statistics) {
    std::string Text;
    llvm::raw_string_ostream OS(Text);
    printShaderStatisticsReport(Statistics, OS);
    return OS.str();
  };
  ShaderStatistics Statistics;
  // Statistics of the preamble alone are not enough for a report: with all still 0, it says that
  // there are none.
  Statistics.preamble_all = 1;
  EXPECT_EQ(print(Statistics), "\n- Instruction stats\n    - None\n");
  Statistics.all = 10;
  Statistics.all_rpt = 12;
  Statistics.preamble_half_move = 1;
  // A position of 0 gets no line in the report. The EI position keeps its default and is printed
  // as -1.
  Statistics.eolm_pos = Statistics.eogm_pos = Statistics.eostsc_pos = 0;
  // The ratio is the count with repeats divided by the count without: 12 / 10 is 1.20 for the main
  // body, and 0 / 1 is 0.00 for the preamble.
  EXPECT_EQ(print(Statistics), "\n- Instruction stats\n"
                               "\n  - Preamble stats\n"
                               "    - All Instructions:        1,       0 (rpt), ratio  0.00\n"
                               "        - HalfMOVs    :        1,       0 (rpt), ratio  0.00\n"
                               "\n  - Main Body stats\n"
                               "    - All Instructions:       10,      12 (rpt), ratio  1.20\n"
                               "      - EI Position   :       -1\n"
                               "    - Full Registers  :        0\n");

  // The compile log has it for each object, if the driver asks for that.
  std::string Log;
  ZGPUCompiler::Context Context;
  Context.CallbackHandle = reinterpret_cast<uint64_t>(&Log);
  // The lambda captures nothing and reaches Log only through the handle, which carries its
  // address. Text arrives in pieces with explicit lengths, so each piece is appended.
  Context.InstrumentationCallback = [](uint64_t Handle, uint64_t, uint32_t, uint8_t,
                                       const void *Text, uint64_t Length) {
    reinterpret_cast<std::string *>(Handle)->append(static_cast<const char *>(Text), Length);
    return 0u;
  };
  CompileData Data(&Context);
  // The report needs both settings: entry 1 of actions, and bit 1 of categories, since 2 is 1 <<
  // 1.
  Data.instrumentation.actions[1] = 1;
  Data.instrumentation.categories = 2;
  const std::string Vertex = compileExample("08-vertex.ll");
  Data.slots[StageSlot::Vertex].referToObject(Vertex);
  logCompileEnd(0, Data, nullptr);
  EXPECT_NE(Log.find("<OBJStats name=VertexShader>\n\n- Instruction stats\n"), std::string::npos)
      << Log;
  EXPECT_NE(Log.find("\n</OBJStats>\n</Compile"), std::string::npos) << Log;
}

TEST(ShaderRecords, SameRequestGivesSameBytes) {
  std::string Object = compileExample("09-fragment.ll");
  std::string Answers[2];
  for (std::string &Bytes : Answers) {
    // The index of the round fills the buffer: 0 bytes in the first round, 1 bytes in the second.
    // A byte that a request forgets to write therefore differs between the two answers.
    std::vector<char> Buffer(4096, char(&Bytes - Answers));
    for (uint32_t Id : {12u, 17u, 18u, 35u, 38u}) {
      // Each request gets a new context on the same buffer, so its structure begins at the start
      // of the buffer, from where the bytes are taken below.
      MetadataContext Metadata(Object, llvm::makeMutableArrayRef(Buffer.data(), Buffer.size()));
      void *Answer;
      Metadata.fillMetadataRequest(getStructureTree(Id), &Answer);
      Bytes.append(Buffer.data(), getStructureTree(Id)->m_ElementSize);
    }
  }
  // But for the addresses of the two buffers.
  EXPECT_EQ(Answers[0].size(), Answers[1].size());
  EXPECT_EQ(Answers[0].substr(0, 56), Answers[1].substr(0, 56));
}

TEST(ShaderRecords, DamagedObjectsAreHarmless) {
  for (const char *Name : {"01-saxpy.ll", "08-vertex.ll", "09-fragment.ll"}) {
    std::string Object = compileExample(Name);
    // The seed is fixed, so every run damages the same bytes and a failure can be repeated.
    uint32_t Random = 1;
    for (unsigned Round = 0; Round != 60; ++Round) {
      std::string Damaged = Object;
      for (unsigned I = 0; I != 8; ++I) {
        // The product wraps around at 32 bits, which is well defined for unsigned numbers. Below,
        // the position leaves out the low 8 bits, the least random ones of such a generator, and
        // the new byte comes from the top 8.
        Random = Random * 1664525 + 1013904223;
        // Most of the damage goes to the section table.
        size_t Size = I < 4 ? FirstSectionOffset : Damaged.size();
        Damaged[Random / 256 % Size] = char(Random >> 24);
      }
      // Every fourth round, 15 of the 60, also cuts the object off. The new length lies between 0
      // and one less than the old one, so an empty object is possible.
      if (Round % 4 == 0)
        Damaged.resize(Random % Damaged.size());
      MetadataContext Metadata;
      // The same bytes are tried as a vertex shader and then as a mesh shader. No answer is
      // checked: the test passes if each request returns or is ended by a check.
      Metadata.addObject(StageSlot::Vertex, Damaged, 0);
      askForAll(Metadata);
      Metadata.addObject(StageSlot::Mesh, Damaged, 1);
      askForAll(Metadata);
    }
  }
}

/// An object of records that no compiler has made.
struct MadeObject {
  ShaderObject Object;
  // Holds the bytes that the view returned by write() points into.
  std::string Bytes;

  explicit MadeObject(ObjectShaderType Type, uint32_t Mode = 6) {
    Object.header = {ObjectFormatVersion,
                     ObjectMagic,
                     uint32_t(Type),
                     Mode,
                     0,
                     SectionTableOffset,
                     NumSections,
                     0,
                     0,
                     0,
                     0,
                     0};
    // Each made object starts with default records for these two sections, and a test appends just
    // what it is about.
    Object.appendRecord(SECT_SHADER_INFO, ZGPUShaderInfo());
    Object.appendRecord(SECT_STAGE_META_INFO, StageSummary());
  }
  // The result is a view of Bytes and ends with this object, so callers that use a temporary copy
  // it with str() in the same expression. The stream appends to Bytes, so call this once per
  // object.
  StringRef write() {
    llvm::raw_string_ostream Stream(Bytes);
    writeShaderObject(Stream, Object);
    return Stream.str();
  }
};

TEST(ShaderRecords, ConstantsThatCollideAreRefused) {
  // The first descriptor starts at 0 and covers 8, which is 2 vec4 registers. A second one at 8
  // follows it directly, while one at 4 would land inside it.
  for (uint32_t Second : {8u, 4u}) {
    MadeObject Made(ObjectShaderType::Compute);
    Made.Object.appendRecord(SECT_CONST_BUF_DESCRIPTORS,
                             ConstBufferDescriptor{0, 1, 2, 2, 32, 1, 8, {}});
    Made.Object.appendRecord(SECT_CONST_BUF_DESCRIPTORS,
                             ConstBufferDescriptor{Second, 1, 2, 3, 0, 1, 4, {}});
    MetadataContext Metadata(Made.write());
    bool Collides = Second == 4;
    // A collision gives result 5 and a record without entries, not a list with one of the two left
    // out.
    auto &Cache = ask<metadata::PAVONA_CBCACHE>(Metadata, Collides ? 5 : 0);
    ASSERT_EQ(Cache.numConstantBufferCacheEntries, Collides ? 0u : 2u);
    if (!Collides) {
      EXPECT_EQ(Cache.constantBufferCacheEntries[0].numVec4Regs, 2u);
      EXPECT_EQ(Cache.constantBufferCacheEntries[0].sourceVec4Offset, 2u);
    }
  }
}

TEST(ShaderRecords, CapturedOutputsThatFollowEachOtherAreOneRun) {
  using Words = std::array<uint32_t, 6>;
  struct {
    // The first element is the same in each case: 2 components from 0, at byte 0, so it ends at
    // component 2 and byte 8. A second from 2 at byte 8 continues it and they become one. At byte
    // 12 there is a gap, and another first word also keeps them apart. One that starts at
    // component 1 overlaps and is refused.
    Words Second;
    uint32_t Result, NumElements;
  } Cases[] = {{{0, 1, 2, 2, 8, 0}, 0, 1},
               {{0, 1, 2, 2, 12, 0}, 0, 2},
               {{1, 1, 0, 2, 8, 0}, 0, 2},
               {{0, 1, 1, 1, 8, 0}, 0x20000005, 0},
               {{4, 1, 2, 2, 8, 0}, 257, 0}};
  for (auto &Case : Cases) {
    MadeObject Made(ObjectShaderType::Vertex);
    Made.Object.appendRecord(SECT_STREAM_OUTPUT_ELEMENTS, Words{0, 1, 0, 2, 0, 0});
    Made.Object.appendRecord(SECT_STREAM_OUTPUT_ELEMENTS, Case.Second);
    Made.Object.appendRecord(SECT_STREAM_OUTPUT_BUFFERS, std::array<uint32_t, 2>{16, 0});
    Made.Object.appendRecord(SECT_STREAM_OUTPUT_DATA, uint32_t(0));
    MetadataContext Metadata(Made.write());
    auto &Data = ask<metadata::PAVONA_SO_DATA>(Metadata, Case.Result);
    EXPECT_EQ(Data.numElements, Case.NumElements);
  }
}

TEST(ShaderRecords, SingleDescriptorsCutRanges) {
  using Words = std::array<uint32_t, 7>; // type, set, offset, count, mask, element type, stride
  MadeObject Made(ObjectShaderType::Vertex);
  // The range covers offsets 3 to 6 with mask 1. The single descriptor at 5 cuts it into 3 to 4,
  // 5, and 6. At 5 the masks are joined, 1 | 2 = 3, and the repeated record adds no further group.
  Made.Object.appendRecord(SECT_RESOURCE_USAGE, Words{3, 0, 3, 4, 1, 4, 1});
  Made.Object.appendRecord(SECT_RESOURCE_USAGE, Words{3, 0, 5, 1, 2, 4, 1});
  Made.Object.appendRecord(SECT_RESOURCE_USAGE, Words{3, 0, 5, 1, 2, 4, 1});
  MetadataContext Metadata;
  Metadata.addObject(StageSlot::Vertex, Made.write(), 0);
  auto &Usage = ask<metadata::PAVONA_DESCRIPTOR_USAGE_INFO>(Metadata);
  ASSERT_EQ(Usage.numDescriptorGroupsInRendering, 3u);
  EXPECT_EQ(Usage.numDescriptorGroupsInBinning, 0u);
  struct {
    uint32_t Offset, Count, Mask;
  } Expected[] = {{3, 2, 1}, {5, 1, 3}, {6, 1, 1}};
  for (unsigned I = 0; I != 3; ++I) {
    auto &Group = Usage.renderingDescriptorGroups[I];
    EXPECT_EQ(Group.descriptorSetOffset, Expected[I].Offset);
    EXPECT_EQ(Group.descriptorCount, Expected[I].Count);
    EXPECT_EQ(Group.readwriteMask, Expected[I].Mask);
  }
}

/// Sections that our objects never have: Words of entries with Width words.
void addSection(std::string &Bytes, uint32_t Type, uint32_t Width,
                const std::vector<uint32_t> &Words) {
  const uint32_t Size = Words.size() * sizeof(uint32_t);
  // The offset is the present end of Bytes, so the entry is made before the data is appended.
  // Writing it over the slot for Type replaces an earlier section of that type; the old bytes stay
  // but the table no longer leads to them.
  const SectionEntry Entry = {Type, uint32_t(Bytes.size()), Size, uint32_t(Words.size() / Width),
                              Width * uint32_t(sizeof(uint32_t))};
  std::memcpy(&Bytes[SectionTableOffset + Type * sizeof(Entry)], &Entry, sizeof(Entry));
  Bytes.append(reinterpret_cast<const char *>(Words.data()), Size);
}

TEST(ShaderRecords, ProfiledInstructionsHaveACounterInEachSegment) {
  std::string Object = MadeObject(ObjectShaderType::Compute).write().str();
  addSection(Object, SECT_PROFILE_SEGMENTS, 3, {0, 4, 8, 1, 2, 8});
  // The order matters: Object keeps the section once it is added, so the round without
  // instructions has to come first.
  for (bool HasInstructions : {false, true}) {
    if (HasInstructions)
      addSection(Object, SECT_PROFILED_INSTRUCTIONS, 4, {0, 1, 5, 6, 10, 2, 7, 8, 20, 3, 9, 11});
    MetadataContext Metadata(Object);
    auto &Profile = ask<metadata::PAVONA_SHADER_PROFILE_INFO>(Metadata);
    ASSERT_EQ(Profile.numProfileDataSegments, 2u);
    EXPECT_EQ(Profile.profileDataSegmentMetadata[1].profileDataType, 2u);
    ASSERT_EQ(Profile.numVariableLatencyHWInstrProfileInfos, HasInstructions ? 3u : 0u);
    if (!HasInstructions)
      continue;
    // The third entry is {20, 3, 9, 11}: the index of the instruction, one more word, and then one
    // counter for each of the two segments. Counter 1 is therefore 11.
    auto &Last = Profile.variableLatencyHWInstrProfileInfos[2];
    EXPECT_EQ(Last.instructionIndex, 20u);
    ASSERT_EQ(Last.numProfileCounterInfos, 2u);
    EXPECT_EQ(Last.profileCounterInfos[1].counterElementIndexWithinProfileSegment, 11u);
  }
}

TEST(ShaderRecords, LongSymbolsAreCutIntoVectors) {
  ZGPUObjSymbol Symbol = {};
  Symbol.numComponents = 10;
  Symbol.componentMask = 15;
  for (uint32_t I = 0; I != 4; ++I)
    Symbol.swizzle[I] = I;
  MadeObject Made(ObjectShaderType::Vertex);
  Made.Object.appendRecord(SECT_OUTPUT_SYMBOLS, Symbol);
  MetadataContext Metadata(Made.write());
  auto &Outputs = ask<metadata::PAVONA_OUTPUT_SYMBOLS>(Metadata);
  // Ten components are cut into vectors of 4, 4 and 2. The last has 2 registers, its mask shrinks
  // from 15 to 3, and it starts at physical register 2 * 4 = 8.
  ASSERT_EQ(Outputs.numSymbols, 3u);
  EXPECT_EQ(Outputs.symbols[2].numRegs, 2u);
  EXPECT_EQ(Outputs.symbols[2].compMask.word, 3u);
  EXPECT_EQ(Outputs.symbols[2].virtualRegisterIndex, 2u);
  EXPECT_EQ(Outputs.symbols[2].physicalRegisterIndex, 8u);
}

/// Two matrices that the hardware interpolates: neither has a register.
TEST(ShaderRecords, LongVaryingsHaveNoRegisters) {
  MadeObject Made(ObjectShaderType::Fragment);
  Made.Object.appendRecord(SECT_PIXEL_STAGE, PixelStageRecord{PixelReadsVaryings, 16, {}});
  // Eight components fill two locations, so the second matrix starts at 2. Together they give four
  // vectors, at vpcIndex 0, 4, 8 and 12.
  for (uint64_t Location : {0, 2}) {
    ZGPUObjSymbol Symbol = {};
    Symbol.location = Location;
    Symbol.registerClass = SymbolIsInterpolated;
    Symbol.numComponents = 8;
    Symbol.componentMask = 15;
    Made.Object.appendRecord(SECT_INPUT_SYMBOLS, Symbol);
  }
  MetadataContext Metadata(Made.write());
  auto &Inputs = ask<metadata::PAVONA_INPUT_SYMBOLS>(Metadata);
  ASSERT_EQ(Inputs.numSymbols, 4u);
  for (uint32_t I = 0; I != 4; ++I) {
    EXPECT_EQ(Inputs.symbols[I].vpcIndex, 4 * I);
    // All bits set means that there is no register; 0 would be a valid one.
    EXPECT_EQ(Inputs.symbols[I].physicalRegisterIndex, ~0u);
  }
}

TEST(ShaderRecords, ConstantsAreSharedWhoeverIsAskedForFirst) {
  std::string Rendering = MadeObject(ObjectShaderType::Vertex).write().str();
  addSection(Rendering, SECT_DEF_CONST_BUF_TAB, 4, {1, 2, 3, 4});
  MadeObject Binning(ObjectShaderType::Vertex);
  // The binning shader has the flag but no table of its own. It was added last and is asked first,
  // so the 16 bytes it reports, 4 words, must come from the rendering shader.
  Binning.Object.header.flags = ObjectHasConstantBufferStates;
  FakeDriver Driver;
  MetadataContext Metadata;
  Driver.attachTo(Metadata);
  Metadata.IsProgram = true;
  Metadata.addObject(StageSlot::Vertex, Rendering, 0);
  Metadata.addObject(StageSlot::Vertex + 1, Binning.write(), 0);
  // A copy of the handle is kept, since the other stage is asked next.
  auto First = ask<metadata::PAVONA_NAMED_SHADER_HANDLES>(Metadata).dcb;
  EXPECT_EQ(First.allocationSize, 16u);
  Metadata.selectStage(StageSlot::Vertex);
  auto Second = ask<metadata::PAVONA_NAMED_SHADER_HANDLES>(Metadata).dcb;
  EXPECT_EQ(First.allocationHandle, Second.allocationHandle);
}

TEST(ShaderRecords, MemoryThatAnObjectNamesIsNotMadeAgain) {
  std::string Object = MadeObject(ObjectShaderType::Compute).write().str();
  StageSummary Stage = {};
  Stage.defaultConstants.handleLow = 77;
  Stage.defaultConstants.size = 64;
  // This replaces the default summary that MadeObject wrote. The width is the whole structure in
  // words, so the section has exactly one entry.
  addSection(Object, SECT_STAGE_META_INFO, sizeof(Stage) / 4, getMetaWords(Stage).vec());
  // No driver is attached, so handle 77 can only come from the object itself.
  MetadataContext Metadata(Object);
  auto &Allocations = ask<metadata::PAVONA_SHADER_DEVICE_ALLOCATIONS>(Metadata);
  ASSERT_EQ(Allocations.numAllocations, 1u);
  EXPECT_EQ(Allocations.deviceAllocations[0].allocationHandle, 77u);
  EXPECT_EQ(Allocations.deviceAllocations[0].allocationSize, 64u);
}

TEST(ShaderRecords, ListsOfAProgramLeaveTheStageAlone) {
  MadeObject Vertex(ObjectShaderType::Vertex), Geometry(ObjectShaderType::Geometry);
  Vertex.Object.header.flags = ObjectHasDummyGeometryStage;
  MetadataContext Metadata;
  Metadata.IsProgram = true;
  Metadata.addObject(StageSlot::Vertex, Vertex.write(), 0);
  Metadata.addObject(StageSlot::Geometry, Geometry.write(), 0);
  Metadata.selectStage(StageSlot::Geometry);
  // A request for a whole program may visit several stages on its way. The selected object is
  // remembered here, and both requests must leave it selected.
  const MetadataObject *View = Metadata.getObject();
  ask<metadata::PAVONA_SHADER_DEVICE_ALLOCATIONS>(Metadata);
  EXPECT_EQ(Metadata.getObject(), View);
  ask<metadata::PAVONA_BINNING_INFO>(Metadata);
  EXPECT_EQ(Metadata.getObject(), View);
}

TEST(ShaderRecords, MeshProgramsHaveNoVertexShader) {
  MadeObject Mesh(ObjectShaderType::Compute);
  MetadataContext Metadata;
  Metadata.IsProgram = true;
  Metadata.addObject(StageSlot::Mesh, Mesh.write(), 0);
  // Stands for the ProgramSymbols record in the way that Pipeline does for GraphicsPipeline in
  // OfWholePrograms: the members must keep the order of the descriptor tree.
  struct {
    char Allocation[40];
    const void *Fragment, *Geometry, *TessEval, *TessControl, *Vertex, *Binning[4], *Others[2],
        *Mesh;
  } *Answer = nullptr;
  ASSERT_EQ(Metadata.fillMetadataRequest(getRecordTree(StandardRecord::ProgramSymbols),
                                         reinterpret_cast<void **>(&Answer)),
            0u);
  EXPECT_TRUE(Answer->Mesh);
  EXPECT_FALSE(Answer->Vertex);
}

} // namespace
