// What a driver's tools ask for: shaders and answers as text, and what differs between two
// compiles.

#include "Client.h"
#include "Shaders.h"
#include "gtest/gtest.h"
#include <algorithm>
#include <cstring>
#include <random>

using namespace zcc;

namespace {

/// A linked program with its objects, and the compiler's answer about it.
struct LinkedProgram {
  // The object of a stage stands in slot 2 + 2 * stage. An empty string means that the slot has no
  // object.
  std::string Objects[20];
  // Buffers point into Objects, Pointers into Buffers, and List at Pointers. A plain copy of this
  // struct therefore still refers to the original, until List.objects is set and refresh has run.
  SizedBuffer Buffers[20];
  const SizedBuffer *Pointers[20];
  ObjectList List = {Pointers, 20};
  SizedBuffer Answer = {}; // belongs to the driver

  LinkedProgram(Client &Driver, const char *Colour) {
    const std::string Texts[] = {
        "#version 300 es\nin vec4 a; out vec4 b; void main() { gl_Position = a; b = a * a; }",
        std::string("#version 300 es\nprecision mediump float; in vec4 b; out vec4 c;\n"
                    "uniform sampler2D s; void main() { c = ") +
            Colour + "; }"};
    constexpr Stage Stages[] = {Vertex, Fragment};
    // The request holds only addresses of these arrays, so they must live until the link below has
    // returned.
    SizedBuffer Containers[2];
    Output Made[2] = {};
    Entry Entries[2][3];
    TagList Lists[2];
    const Program *Result = nullptr;
    const MetadataRequest Wanted = {ProgramTree, &Result};
    // The request for the link. The loop appends one list of options for each stage.
    std::vector<Entry> Link = {number(ClientID, LinkProgram), number(CompilePipeline, 1),
                               number(ASICCHIPID, QuailChip), number(OptLevel, 1),
                               pointer(OutputMetadata, &Wanted)};
    for (int I = 0; I != 2; ++I) {
      const IRShader *Shader =
          Driver.compileShader(OpenGLES, Stages[I], Texts[I].data(), Texts[I].size());
      EXPECT_TRUE(Shader) << Driver.LastLog;
      // Only the address of the container is kept, not its bytes, so the first container must
      // still be there after the second compile.
      Containers[I] = {Shader->container, Shader->containerSize};
      Entries[I][0] = pointer(GLIRShader, &Containers[I]);
      Entries[I][1] = pointer(OutputObjectFile, &Made[I]);
      Entries[I][2] = number(GLShaderVersion, Shader->languageVersion);
      Lists[I] = list(Entries[I], Stages[I]);
      Link.push_back(pointer(CompilerStageOptionList, &Lists[I]));
    }
    EXPECT_TRUE(Driver.compile({Link.data(), uint32_t(Link.size()), 0})) << Driver.LastLog;
    // The object files are copied out of the driver's memory, so that tests can change and cut
    // them freely.
    for (int I = 0; I != 2; ++I)
      Objects[2 + 2 * Stages[I]].assign(static_cast<const char *>(Made[I].address), Made[I].size);
    refresh();
    Answer = {Result, Result->block.size};
  }
  /// After a change of the objects.
  void refresh() {
    for (int Slot = 0; Slot != 20; ++Slot) {
      Buffers[Slot] = {Objects[Slot].data(), Objects[Slot].size()};
      // A null pointer marks a slot without an object. The list keeps its 20 places whatever
      // stages are there.
      Pointers[Slot] = Objects[Slot].empty() ? nullptr : &Buffers[Slot];
    }
  }
  const SizedBuffer *getFragment() const { return Pointers[2 + 2 * Fragment]; }
};

// Counts line ends, so a last line without one would not count.
size_t countLines(const std::string &Text) { return std::count(Text.begin(), Text.end(), '\n'); }
bool contains(const std::string &Text, const char *Part) {
  return Text.find(Part) != std::string::npos;
}

TEST(Dumps, ShowAProgram) {
  Client Driver;
  const LinkedProgram Made(Driver, "texture(s, b.xy)");

  // The disassembly is asked for by object, the description by program.
  SizedBuffer Code = {};
  uint16_t Statistics[2 * 884 + 1] = {};
  EXPECT_EQ(Driver.dump({pointer(dump::objectFile, Made.getFragment()),
                         pointer(dump::statisticsOut, Statistics),
                         pointer(dump::shaderCodeOut, &Code), number(dump::disassembly, 1)}),
            0u);
  // An instruction takes eight bytes, so 80 bytes of code are ten instructions. The test looks for
  // that number anywhere in the statistics and doesn't depend on its place.
  EXPECT_GT(std::count(std::begin(Statistics), std::end(Statistics), Code.size / 8), 0);
  EXPECT_EQ(countLines(Driver.Messages), Code.size / 8);
  EXPECT_TRUE(contains(Driver.Messages, "end;"));
  // Kept as a copy, because the next dump replaces the messages.
  const std::string Listing = Driver.Messages;

  EXPECT_EQ(Driver.dump({pointer(dump::pipeline, &Made.List), number(dump::dumpMetadata, 1)}), 0u);
  EXPECT_TRUE(
      contains(Driver.Messages, "\nfs.samplerUsage: [PAVONA_SHADER_SAMPLER_USAGE] (Ver 1.0)\n"));
  EXPECT_TRUE(contains(Driver.Messages, "\nvs.vsInputs: [PAVONA_VS_INPUTS] (Ver 1.5)\n"));
  // A stage without an object is still named, as NULL.
  EXPECT_TRUE(contains(Driver.Messages, "\ngs: NULL\n"));

  // Bare words need the family of their chip. One of them is listed for itself.
  constexpr uint32_t Quail = 8, All = ~0u;
  // Lists the bare code words that the first dump returned in Code. An index of all ones asks for
  // the whole listing, any other for a single instruction.
  const auto ListCode = [&](uint32_t Index) {
    return Driver.dump({pointer(dump::shaderCode, &Code), number(dump::disassembly, 1),
                        number(dump::architectureSelect, Quail),
                        number(dump::instructionIndex, Index)});
  };
  EXPECT_EQ(ListCode(All), 0u);
  EXPECT_EQ(Driver.Messages, Listing);
  EXPECT_EQ(ListCode(0), 0u);
  EXPECT_EQ(countLines(Driver.Messages), 1u);
  // Indices run from 0 to Code.size / 8 - 1, so this one is the first behind the end.
  EXPECT_EQ(ListCode(Code.size / 8), 17u);

  // An answer that the driver has kept.
  EXPECT_EQ(Driver.dump({pointer(dump::metadata, &Made.Answer), number(dump::dumpMetadata, 1),
                         pointer(dump::metadataDescriptor, ProgramTree)}),
            0u);
  EXPECT_TRUE(contains(Driver.Messages, "[PAVONA_REGISTER_USAGE_PER_FIBER] (Ver 1.1)\n"));

  // The same structures again, for an object alone.
  Registers Usage = {};
  // The caller provides the memory and its size, and the dump fills in the structure that the tree
  // describes.
  const MetadataReturn Wanted = {RegistersTree, &Usage, sizeof Usage};
  EXPECT_EQ(Driver.dump({pointer(dump::objectFile, Made.getFragment()),
                         pointer(dump::metadataReturn, &Wanted)}),
            0u);
  EXPECT_GT(Usage.full + Usage.half, 0u);
}

TEST(Dumps, SayWhatDiffers) {
  Client Driver;
  // A and B come from the same text but from two compiles, so they are equal in content and not in
  // address. Other differs only in its fragment shader.
  const LinkedProgram A(Driver, "texture(s, b.xy)"), B(Driver, "texture(s, b.xy)"),
      Other(Driver, "texture(s, b.xy) * 2.0");
  const auto Compare = [&](const LinkedProgram &Second) {
    return Driver.dump(
        {pointer(dump::pipeline, &A.List), pointer(dump::diffPipeline, &Second.List)});
  };
  EXPECT_EQ(Compare(B), 0u);
  // Equal pipelines give no text at all.
  EXPECT_EQ(Driver.Messages, "");
  EXPECT_EQ(Compare(Other), Differs);
  EXPECT_TRUE(contains(Driver.Messages, "FragmentShader.SECT_SHADER_CODE["));
  // Both vertex shaders have the same source, so no line may speak of them.
  EXPECT_FALSE(contains(Driver.Messages, "VertexShader"));

  // The prints of two compiles are the same text.
  std::string Prints[2];
  for (const LinkedProgram *Made : {&A, &B}) {
    EXPECT_EQ(Driver.dump({pointer(dump::pipeline, &Made->List), number(dump::dumpMetadata, 1),
                           number(dump::comparableOutput, 1)}),
              0u);
    // The comparison serves as the index: false, thus 0, for A and 1 for B.
    Prints[Made == &B] = Driver.Messages;
  }
  EXPECT_EQ(Prints[0], Prints[1]);

  // One field, one line.
  const SizedBuffer Object = {A.getFragment()->data, A.getFragment()->size};
  // Compares an answer with that of A. The tree decides how much of the bytes is looked at, so
  // AllocationTree covers only the block at the start of a program.
  const auto CompareAnswers = [&](const SizedBuffer &Second, const Descriptor *Tree) {
    return Driver.dump({pointer(dump::metadata, &A.Answer), pointer(dump::diffMetadata, &Second),
                        pointer(dump::metadataDescriptor, Tree)});
  };
  EXPECT_EQ(CompareAnswers(A.Answer, AllocationTree), 0u);
  // A copy of the leading block, in which just one field gets another value. So exactly one line
  // may come out.
  Allocation Changed = static_cast<const Program *>(A.Answer.data)->block;
  Changed.staticSize = 7;
  EXPECT_EQ(CompareAnswers({&Changed, sizeof Changed}, AllocationTree), Differs);
  EXPECT_EQ(countLines(Driver.Messages), 1u);
  EXPECT_TRUE(contains(Driver.Messages, "[ALLOCATION].metadataStaticSize: "));
  EXPECT_TRUE(contains(Driver.Messages, " != 7\n"));
  // A driver that knows an older layout, and an answer that is too short.
  const Descriptor Older[] = {structure(1, 1, 0, 24), {}};
  // The tree gives the structure 24 bytes, which doesn't fit the size that the answer has.
  EXPECT_EQ(CompareAnswers(A.Answer, Older), 5u);
  // Eight bytes can't hold the block, so the sizes are refused before any field is compared.
  EXPECT_EQ(CompareAnswers({&Changed, 8}, AllocationTree), 5u);
  EXPECT_EQ(Driver.Messages, "Structure size mismatch, unable to compare metadata.\n");

  // A fragment object against a vertex object: after such a difference in the head, the sections
  // are not compared.
  EXPECT_EQ(Driver.dump({pointer(dump::objectFile, &Object),
                         pointer(dump::diffObjectFile, A.Pointers[2 + 2 * Vertex])}),
            Differs);
  EXPECT_EQ(Driver.Messages, "Header.ShaderType: 1 != 0\n"
                             "Header mismatch, skipping the rest of the diff.\n");
}

/// Objects of other interfaces and chips. Ours say in their head that they are such.
TEST(Dumps, KnowOtherObjects) {
  Client Driver;
  const LinkedProgram A(Driver, "texture(s, b.xy)"), B(Driver, "texture(s, b.xy) * b");
  // Returns a copy of an object with other words at bytes 12 and 16 of its head, the interface and
  // the architecture. Everything behind them stays as compiled, and the original is left alone.
  const auto Patch = [](const SizedBuffer *Object, uint32_t Interface, uint32_t Architecture) {
    std::string Copy(static_cast<const char *>(Object->data), Object->size);
    memcpy(&Copy[12], &Interface, 4);
    memcpy(&Copy[16], &Architecture, 4);
    return Copy;
  };
  // The head of an object numbers the families in its own way: Quail is 6 here, but 8 for
  // architectureSelect in ShowAProgram.
  constexpr uint32_t Direct3D = 4, Kite = 3, Quail = 6;
  const std::string First = Patch(A.getFragment(), Direct3D, Kite),
                    Second = Patch(B.getFragment(), Direct3D, Kite),
                    Newer = Patch(A.getFragment(), Direct3D, Quail);
  // These only point into the three strings above, which must outlive them.
  const SizedBuffer Objects[] = {
      {First.data(), First.size()}, {Second.data(), Second.size()}, {Newer.data(), Newer.size()}};
  EXPECT_EQ(Driver.dump({pointer(dump::objectFile, &Objects[2]), number(dump::dumpMetadata, 1)}),
            0u);
  EXPECT_TRUE(contains(Driver.Messages, "\nfsDesc: [PAVONA_PS_DESC] (Ver 1.6)\n"));
  EXPECT_EQ(Driver.dump({pointer(dump::objectFile, &Objects[0]),
                         pointer(dump::diffObjectFile, &Objects[1])}),
            Differs);
  EXPECT_TRUE(
      contains(Driver.Messages, "\nshaderBehavior.[PAVONA_SHADER_BEHAVIOR].numHalfALUInst: "))
      << Driver.Messages;
  EXPECT_TRUE(contains(Driver.Messages, "\nSECT_SHADER_CODE.NumInstructions: "));

  // All stages of a pipeline are for one interface.
  const SizedBuffer *const Mixed[] = {&Objects[2], A.getFragment()};
  // Both lists share one array and differ in their count. The first sees just the patched object,
  // the second also one of ours with another interface. Neither needs the full 20 slots.
  const ObjectList Pipelines[] = {{Mixed, 1}, {Mixed, 2}};
  EXPECT_EQ(Driver.dump({pointer(dump::pipeline, &Pipelines[1])}), 5u);
  EXPECT_EQ(Driver.dump({pointer(dump::pipeline, &Pipelines[0]), number(dump::dumpMetadata, 1)}),
            0u);
  EXPECT_TRUE(contains(Driver.Messages, "\nrootPointerUsageInfo: "));
  // Each side is sound by itself here, but they are for different interfaces, so nothing is
  // compared.
  EXPECT_EQ(
      Driver.dump({pointer(dump::pipeline, &Pipelines[0]), pointer(dump::diffPipeline, &A.List)}),
      5u);
  EXPECT_EQ(Driver.Messages, "Application type mismatch\n");
}

TEST(Dumps, RefuseWrongRequests) {
  Client Driver;
  const SizedBuffer Nothing = {}, Short = {"short", 5};
  const SizedBuffer *const Bad[] = {&Short};
  const ObjectList Empty = {}, Damaged = {Bad, 1};
  // One lacks the description of what is wanted, the other the memory to put it in. Each has its
  // own message.
  const MetadataReturn NoTree = {}, NoMemory = {RegistersTree, nullptr, 0};
  // The entry and the list refer to each other, so the entry is declared first and filled in once
  // the list exists. Whoever follows such a list without a limit on its depth never returns.
  Entry Itself;
  const TagList Endless = {&Itself, 1, 0};
  Itself = pointer(OptionList, &Endless);
  // A description that is well formed but names a structure id that the library doesn't know.
  const Descriptor Unknown[] = {structure(130, 1, 0, 4), {}};
  // Each case has its request, the exact result and the exact text. Requests that ask for nothing,
  // such as an empty one or a pipeline without objects, succeed silently. An unknown tag is
  // reported with a result of its own, 2, and not with the 5 of most refusals here.
  const struct {
    std::vector<Entry> Request;
    uint32_t Result;
    const char *Text;
  } Cases[] = {
      {{}, 0, ""},
      {{pointer(OptionList, &Endless)},
       5,
       "Dump request: a list is nested too deeply, or in itself\n"},
      {{number(4711, 0)}, 2, "Dump request: unknown tag '4711' ignored.\n"},
      {{number(dump::verifyDescriptor, 1), pointer(dump::objectFile, &Short)},
       5,
       "No metadata descriptor specified\n"},
      {{number(dump::verifyDescriptor, 1), pointer(dump::metadataDescriptor, Unknown)},
       0x85,
       "Unrecognized structure id 130, structure verification failed.\n"},
      {{number(dump::dumpMetadata, 1), pointer(dump::metadata, &Nothing)},
       5,
       "No metadata descriptor specified\n"},
      {{pointer(dump::objectFile, &Short), number(dump::disassembly, 1)}, 5, ""},
      {{pointer(dump::shaderCode, &Nothing), number(dump::disassembly, 1)},
       17,
       "No shader, compilation failed?\n"},
      {{pointer(dump::pipeline, &Empty)}, 0, ""},
      {{pointer(dump::pipeline, &Damaged)},
       5,
       "The objects can't be read or don't belong together\n"},
      {{pointer(dump::metadataReturn, &NoTree)}, 5, "No metadata descriptor specified\n"},
      {{pointer(dump::metadataReturn, &NoMemory)}, 5, "No return metadata pointer specified\n"}};
  for (const auto &Case : Cases) {
    EXPECT_EQ(Driver.dump(Case.Request), Case.Result) << Case.Text;
    // Compares the whole text, so a message left over from the case before would fail here too.
    EXPECT_EQ(Driver.Messages, Case.Text);
  }
}

TEST(Dumps, TellTheShapesOfMatrices) {
  // Id, 64 shapes of nine words, stages, flags
  constexpr unsigned NumWords = 579;
  // Room for two records and five words more, 1163 in all. One record is 1 + 64 * 9 + 2 = 579
  // words. The pattern shows afterwards which words were written.
  std::vector<uint32_t> Queries(2 * NumWords + 5, 0xAAAAAAAA);
  Queries[0] = 6022;
  Queries[NumWords] = 1;
  const SizedBuffer Buffer = {Queries.data(), Queries.size() * 4};
  Client Driver;
  // The dump as a whole returns 5, yet the first record must be filled in, as the checks below
  // show.
  EXPECT_EQ(Driver.dump({pointer(dump::cooperativeMatrixQueries, &Buffer)}), 5u);
  const uint32_t First[] = {64, 64, 16, 0, 0, 0, 0, 3, 0}, Last[] = {64, 16, 32, 3, 3, 5, 5, 3, 0};
  EXPECT_EQ(memcmp(&Queries[1], First, sizeof First), 0);
  // Shape 17 starts at word 1 + 17 * 9 = 154 and is the last one.
  EXPECT_EQ(memcmp(&Queries[1 + 17 * 9], Last, sizeof Last), 0);
  // Word 163 would begin shape 18. It still has the pattern, so exactly 18 shapes were written and
  // the rest of the table was left alone.
  EXPECT_EQ(Queries[1 + 18 * 9], 0xAAAAAAAA);
  // The stages follow the 64 shapes, at word 1 + 64 * 9 = 577.
  EXPECT_EQ(Queries[577], 32u);
  // Only the lower 17 bits are compared.
  EXPECT_EQ(Queries[578] & 0x1FFFF, 37u);
  // Behind its id, the second record is untouched.
  EXPECT_EQ(Queries[NumWords + 1], 0xAAAAAAAA);
}

/// Whatever the bytes are, a dump ends, and reads nothing but them.
TEST(Dumps, SurviveDamage) {
  // No result is checked in this test, since damage may lead to any of them. It fails when a dump
  // crashes or doesn't come back.
  Client Driver;
  const LinkedProgram Whole(Driver, "texture(s, b.xy)");
  const char *const Tries = getenv("HARD_TRIES");
  for (uint32_t Number = 0, Count = Tries ? atoi(Tries) : 300; Number != Count; ++Number) {
    // The number of the try is the seed, so each try makes the same choices again, whatever ran
    // before it.
    std::mt19937 Chance(Number);
    const auto Damage = [&](char *Bytes, size_t Size) {
      // Changes one to four bytes: a start of 3 runs through 3, 2, 1 and 0. About half of them
      // become 0xFF, which makes sizes and offsets very large. Size must not be zero.
      for (int I = Chance() % 4; I >= 0; --I)
        Bytes[Chance() % Size] = Chance() % 2 ? Chance() : 0xFF;
    };
    // In an object. The copy has exactly its size, so that a sanitizer sees more.
    LinkedProgram Damaged = Whole;
    std::string &Object = Damaged.Objects[2 + 2 * (Chance() % 2 ? Vertex : Fragment)];
    Damage(&Object[0], Object.size());
    // One object in eight is also cut, possibly down to nothing.
    if (Chance() % 8 == 0)
      Object.resize(Chance() % Object.size());
    Object.shrink_to_fit();
    // The copied list still points at the pointers of Whole, and without this line the damaged
    // object would never be read. The refresh must come after the last change of the string,
    // because resizing and shrinking can move its bytes.
    Damaged.List.objects = Damaged.Pointers;
    Damaged.refresh();
    // Taken from Buffers and not from Pointers, where an object cut to nothing would be null.
    const SizedBuffer *One = &Damaged.Buffers[2 + 2 * Fragment];
    Driver.dump({pointer(dump::pipeline, &Damaged.List), pointer(dump::diffPipeline, &Whole.List),
                 number(dump::dumpMetadata, 1)});
    Driver.dump({pointer(dump::objectFile, One), number(dump::disassembly, 1),
                 pointer(dump::diffObjectFile, Whole.getFragment())});

    // In an answer, whose pointers are right as long as it stays where it is.
    char *const Answer = static_cast<char *>(const_cast<void *>(Whole.Answer.data));
    const std::string Former(Answer, Whole.Answer.size);
    Damage(Answer, Former.size());
    // One answer in four is also declared shorter than it is, down to zero bytes.
    const SizedBuffer Part = {Answer, Chance() % 4 ? Former.size() : Chance() % Former.size()};
    Driver.dump({pointer(dump::metadata, &Part), pointer(dump::diffMetadata, &Whole.Answer),
                 pointer(dump::metadataDescriptor, ProgramTree), number(dump::dumpMetadata, 1)});
    // The next try compares with this answer again, so it must be whole by then.
    std::copy(Former.begin(), Former.end(), Answer);
  }
}

} // namespace
