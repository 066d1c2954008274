// What a driver learns about the shaders of a ray pipeline, and whether it can keep them.

#include "../../tools/zcc/Programs.h"
#include "../../tools/zcc/RayPrograms.h"
#include "../Clone.h"
#include "Foundation/RayStages.h"
#include "Foundation/StageRecords.h"
#include "Metadata/Containers/ObjectBinary.h"
#include "Metadata/Records/StructureTrees.h"
#include "Metadata/Statistics/ShaderStatistics.h"
#include "ShaderObject/ShaderObject.h"
#include <gtest/gtest.h>

using namespace llvm;
using namespace zcc;
using namespace zgpu;

namespace {

/// The standard record of collections.
struct Collection {
  metadata::ALLOCATION allocation;
  metadata::PAVONA_SHADER_DEVICE_TYPED_ALLOCATIONS allocations;
  metadata::PAVONA_SHADER_COLLECTION_SHADER_LIST shaders;
  metadata::PAVONA_SHADER_COLLECTION_DATA data;
  metadata::PAVONA_CS_INPUTS_V2 inputs;
  metadata::PAVONA_REGISTER_USAGE_PER_FIBER registers;
  metadata::PAVONA_COLLECTION_HIT_GROUP_LIST hitGroups;
  // One pointer for each shader, at the same index as in the list of shaders. It is null for a
  // shader that doesn't hold the whole pipeline.
  const void *const *wholePipelines;
};
// The compiler fills this record through an untyped pointer, so the members must lie where the
// record tree puts them. A changed size or order in front of this one would make the tests read
// the wrong bytes.
static_assert(offsetof(Collection, wholePipelines) == 200);

// A driver with the places that it writes its answers to. Question holds the address of Answer,
// and the entries hold the addresses of Question, Note and Binary, so each compilation through
// build() or load() overwrites what the one before has answered. A test that wants to compare two
// of them has to copy the first.
struct Collections : testing::Test {
  ShaderDriver Driver{findChip("q100v1")->getChipId(), 2, "", Recording::Kept};
  Collection *Answer = nullptr;
  OutputRecord Binary = {};
  const CSizedBuf Note = {"note", 4};
  const MetadataRequest Question = {getRecordTree(StandardRecord::Collection),
                                    reinterpret_cast<void **>(&Answer)};

  // The entry keeps the address of the value and no copy, so the value has to live until the
  // driver has returned. A temporary wouldn't do unless it is part of the same call.
  template <typename T> static OptionTag makeEntry(uint32_t Tag, const T &Value) {
    return {Tag, 0, reinterpret_cast<uintptr_t>(&Value)};
  }

  // Compiles shaders from files and asks for the metadata and for a binary that load() can take.
  // The order of the names is the order of the shaders in the answer.
  BuiltRayPipeline build(std::vector<std::string> Shaders, StringRef Options) {
    std::vector<std::string> Files;
    for (const std::string &Name : Shaders)
      Files.push_back(inClone("tests/execution/rays/" + Name + ".spv"));
    BuiltRayPipeline Pipeline =
        buildRayPipeline(Driver, Files, "", Options,
                         {makeEntry(CompileOption::OutputMetadata, Question),
                          makeEntry(CompileOption::DriverData, Note),
                          makeEntry(CompileOption::ProgramBinaryResult, Binary)});
    // An ASSERT would need a function that returns nothing, so this only records the failure.
    // Tests check Answer themselves before they follow it.
    EXPECT_TRUE(Pipeline.IsDone) << Pipeline.Log << Pipeline.Messages;
    return Pipeline;
  }

  // Makes the pipeline from a stored binary alone, without any text of a request. Binary is asked
  // for again, so a test can compare what comes out with what went in.
  RequestResult load(StringRef Bytes) {
    const CSizedBuf Stored = {Bytes.data(), Bytes.size()};
    // Without this, the answer of an earlier build would still be there when the loading fails,
    // and could pass for a new one.
    Answer = nullptr;
    return Driver.compileRayPipeline({}, "",
                                     {makeEntry(CompileOption::OutputMetadata, Question),
                                      {CompileOption::DumpObjFile, 0, 0}, // nobody wants them
                                      makeEntry(CompileOption::ProgramBinary, Stored),
                                      makeEntry(CompileOption::ProgramBinaryResult, Binary)});
  }
};

/// A request's text for a shader that is alone.
std::string describeShader(const std::string &Name) {
  const auto File = MemoryBuffer::getFile(inClone("tests/execution/rays/" + Name + ".spv"));
  const StringRef Words = (*File)->getBuffer();
  std::string Text =
      "<RayShaderStagesVk numStages=\"1\"><Stage stage=\"0\" pName=\"main\" shaderSize=\"" +
      std::to_string(Words.size()) + "\"><shaderSource>";
  for (size_t I = 0; I != Words.size(); I += 4)
    Text += (I ? "," : "") + std::to_string(support::endian::read32le(Words.data() + I));
  return Text + "</shaderSource></Stage></RayShaderStagesVk>";
}

// The position in this list is the index in the answer: 0 is the ray generation, 1 and 2 are the
// misses, 3 is the hit shader.
const std::vector<std::string> Mirrors = {"shade.rgen", "sky.rmiss", "lamp.rmiss", "shade.rchit"};

TEST_F(Collections, TellOfEachShader) {
  const BuiltRayPipeline Pipeline = build(Mirrors, "EnablePerPipelineTraversal=1");
  ASSERT_TRUE(Answer);
  // The four shaders of the list and a built-in one for the traversal, which this option asks for.
  ASSERT_EQ(Answer->shaders.numShaders, 5u);
  EXPECT_EQ(Answer->shaders.numBuiltInShaders, 1u);
  EXPECT_FALSE(Answer->shaders.symbolTable);
  EXPECT_EQ(Answer->data.localSizeX * Answer->data.localSizeY * Answer->data.localSizeZ, 64u);
  uint32_t MostRegisters = 0;
  // The objects of the pipeline and the shaders of the answer are in the same order, so one index
  // serves for both. What the answer says is compared with the sections of the object itself.
  for (unsigned I = 0; I != Pipeline.Shaders.size(); ++I) {
    const auto &Shader = Answer->shaders.shaders[I];
    ShaderObject Object;
    ASSERT_TRUE(readShaderObject(Pipeline.Shaders[I].Object, Object));
    const auto States = Object.records<SubstateRecord>(SECT_SUBSTATES);
    EXPECT_EQ(Shader.shaderType, Pipeline.Shaders[I].Kind);
    // This counts the shaders from 1 and has nothing to do with their code. hwCRC is what the test
    // of stored binaries compares.
    EXPECT_EQ(Shader.shaderCRC, I + 1);
    EXPECT_GE(Shader.shaderHandles->hwShader.allocationSize,
              Object.sections[SECT_SHADER_CODE].bytes.size());
    ASSERT_EQ(Shader.numSubStates, States.size());
    for (unsigned S = 0; S != States.size(); ++S) {
      EXPECT_EQ(Shader.subStates[S].instructionOffset, States[S].firstWord);
      EXPECT_NE(Shader.subStates[S].substateCRC, 0u);
      MostRegisters =
          std::max(MostRegisters, Shader.subStates[S].registerUsagePerFiber->numFullScalarRegsUsed);
    }
  }
  // The record of the pipeline must cover the substate with the most registers of all its shaders,
  // so the largest is collected in the loops above.
  EXPECT_GE(Answer->registers.numFullScalarRegsUsed, MostRegisters);
}

TEST_F(Collections, TellOfShadersWithoutObjects) {
  // With these options the two misses and the hit shader go into the ray generation. They remain
  // in the list, so numShaders is still 4, and 3 of them are inlined.
  build({"picture.rgen", "sky.rmiss", "lamp.rmiss", "surface.rchit"},
        "EnableRPInlining=1 EnableRayPipelineComputeUberShader=1");
  ASSERT_TRUE(Answer);
  EXPECT_EQ(Answer->shaders.numShaders, 4u);
  EXPECT_EQ(Answer->shaders.numInlinedShaders, 3u);
  EXPECT_EQ(Answer->shaders.shaders[1].shaderType, RayStage::Miss);
  EXPECT_EQ(Answer->shaders.shaders[2].fixedSubstateID, 0x3F1u);
  // An inlined shader has a handle like the others, but its allocation has no bytes. The handle is
  // checked first, as the next line follows it.
  ASSERT_TRUE(Answer->shaders.shaders[1].shaderHandles);
  EXPECT_EQ(Answer->shaders.shaders[1].shaderHandles->hwShader.allocationSize, 0u);
  EXPECT_TRUE(Answer->wholePipelines[0]);
  EXPECT_FALSE(Answer->wholePipelines[1]);
  EXPECT_TRUE(
      Driver.getLog().contains("<CollectionOBJ index=1 stage=Miss FixedSubstateID=0xfffffff0>\n"));
}

TEST_F(Collections, TellOfWhatMovedShadersRead) {
  // The hit shader moves into the ray generation and brings its resources along. Two of the four
  // records, each of eight words, are therefore not from the ray generation's own code.
  const BuiltRayPipeline Pipeline = build({"chosen.rgen", "chosen.rchit"}, "EnableRPInlining=1");
  ShaderObject Object;
  ASSERT_TRUE(readShaderObject(Pipeline.Shaders[0].Object, Object));
  // Its own are the scene and the result.
  EXPECT_EQ((Object.records<std::array<uint32_t, 8>>(SECT_BINDLESS_RESOURCES).size()), 4u);
}

TEST_F(Collections, ComeBackFromABinary) {
  build(Mirrors, "");
  // A copy, since load() has the driver write to Binary again. The checksums are copied for the
  // same reason.
  const std::string Bytes(static_cast<char *>(Binary.address), Binary.size);
  std::vector<uint32_t> Checksums;
  for (unsigned I = 0; I != Answer->shaders.numShaders; ++I)
    Checksums.push_back(Answer->shaders.shaders[I].hwCRC);
  ASSERT_TRUE(load(Bytes).IsDone);
  ASSERT_TRUE(Answer);
  EXPECT_EQ(StringRef(static_cast<char *>(Binary.address), Binary.size), Bytes);
  ASSERT_EQ(Answer->shaders.numShaders, Checksums.size());
  for (unsigned I = 0; I != Checksums.size(); ++I)
    EXPECT_EQ(Answer->shaders.shaders[I].hwCRC, Checksums[I]);

  // Damaged ones are refused. Earlier versions have made some without a checksum, which are checked
  // as far as anybody can see.
  for (size_t Size = 0; Size < Bytes.size(); Size += Bytes.size() / 20)
    EXPECT_FALSE(load(Bytes.substr(0, Size)).IsDone) << Size;
  // The start and the last 900 bytes are tried at every fourth byte, and the long middle only here
  // and there: after 36 comes 40, and after 40 comes 5039.
  for (size_t Byte = 0; Byte < Bytes.size();
       Byte += Byte < 40 || Byte > Bytes.size() - 900 ? 4 : 4999) {
    std::string Damaged = Bytes;
    // Turns over all eight bits, so the byte is different whatever it was.
    Damaged[Byte] ^= 0xFF;
    EXPECT_FALSE(load(Damaged).IsDone) << Byte;
    // A zero in bytes 8 to 11 means that the binary has no checksum. Now the damage may go
    // unnoticed, so no result is expected and the loading only has to return. For Byte 8 the zeros
    // cover the damage itself.
    Damaged.replace(8, 4, 4, 0);
    load(Damaged);
  }
}

/// Each request has a log, whatever the driver has got before.
TEST_F(Collections, SayWhatIsWrong) {
  // A compilation that succeeds comes first, so that the failures below have something from before
  // that could get into their logs.
  build(Mirrors, "");
  const std::pair<std::string, StringRef> Requests[] = {
      {"<RayShaderStagesVk numStages=\"1\"><Stage stage=\"0\"/></RayShaderStagesVk>",
       "Error: a ray shader is no SPIR-V, or doesn't begin at a word\n"},
      {describeShader("picture.rgen") + "<LibraryList numCollections=\"1\"></LibraryList>",
       "Error: the ray pipeline has libraries"},
      {describeShader("picture.rgen"),
       "Error: hardware buffer 40, which ray shaders read, is missing\n"}};
  for (const auto &[Text, Problem] : Requests) {
    const RequestResult Wrong = Driver.compileRayPipeline({}, Text, {});
    EXPECT_FALSE(Wrong.IsDone);
    // Only the start is compared, as more may follow the first problem.
    EXPECT_TRUE(StringRef(Wrong.Log).startswith(Problem)) << Wrong.Log;
  }
  const RequestResult Damaged = load("SPCO");
  EXPECT_FALSE(Damaged.IsDone);
  EXPECT_EQ(Damaged.Log, "Load program binary failed");
}

TEST(RayStatistics, HaveARecordForEachShader) {
  // The callback is a plain function pointer, so its lambda can't capture anything. It reaches
  // these two because they are static.
  static ShaderStatistics Records[8];
  static std::vector<std::string> Labels;
  StatisticsCallback *const Find = [](uint64_t, uint32_t Kind, uint32_t Index,
                                      const RayStatisticsQuery *Query) -> void * {
    // The pipeline asks for a record of its own. It gets the last one, which the four shaders with
    // indices 0 to 3 leave free, and adds no label.
    if (Kind == OfPipeline)
      return &Records[7];
    Labels.push_back(Query->label);
    return &Records[Index];
  };
  ShaderDriver Driver(
      findChip("q100v1")->getChipId(), 2, "", Recording::None,
      {{ContextOption::GetShaderStatsStorageCallback, 0, reinterpret_cast<uintptr_t>(Find)}});
  const std::vector<std::string> Files = {inClone("tests/execution/rays/place.rgen.spv"),
                                          inClone("tests/execution/rays/sky.rmiss.spv"),
                                          inClone("tests/execution/rays/place.rchit.spv")};
  const BuiltRayPipeline Pipeline =
      buildRayPipeline(Driver, Files, "", "EnablePerPipelineTraversal=1 EnableRPInlining=1");
  ASSERT_TRUE(Pipeline.IsDone) << Pipeline.Log << Pipeline.Messages;
  EXPECT_EQ(Labels,
            std::vector<std::string>({"-0-RayGen", "-1-Miss", "-2-ClosestHit", "-3-Traversal"}));
  // The plus makes a value of the field, so that the macro needn't bind a reference to the field
  // itself.
  EXPECT_EQ(+Records[7].numinlined, 1u); // the miss shader
  EXPECT_EQ(+Records[1].numinlined, 1u);
  // Shader 1 is left out because it is inlined, which the line above has checked.
  for (unsigned Shader : {0, 2, 3})
    EXPECT_GT(+Records[Shader].numsubstates, 0u) << Shader;
}

/// A program that was kept is described as the link has described it.
TEST(StoredPrograms, HaveAsManyViews) {
  constexpr size_t ProgramData = 176; // in the standard record
  for (const Assembly How : {Assembly::AtOnce, Assembly::Stored}) {
    ShaderDriver Driver(findChip("q100v1")->getChipId(), 2, "NumViews=2 ");
    Driver.setAssembly(How);
    // A pointer to bytes, because ProgramData is an offset in bytes from the start of the record.
    char *Answer = nullptr;
    const std::string File = inClone("tests/execution/programs/captured-constant.vert.spv");
    buildProgram(Driver, File, "main",
                 /*WantsBinary=*/false,
                 {{getRecordTree(StandardRecord::Program), reinterpret_cast<void **>(&Answer)}});
    ASSERT_TRUE(Answer);
    EXPECT_EQ(reinterpret_cast<metadata::GL_PROGRAM_DATA *>(Answer + ProgramData)->numViews, 2u);
  }
}

} // namespace
