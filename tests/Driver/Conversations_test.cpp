// What a graphics driver and the compiler say to each other, from shaders to programs.
//
// Contract.h is the driver's own description of the border. It shares nothing with the compiler's
// headers, so that a record that moves is seen here.

#include "EveryRequest.h"
#include "Shaders.h"
#include "gtest/gtest.h"
#include <algorithm>
#include <cstring>
#include <thread>

using namespace zcc;

namespace {

/// A compute shader as the driver gets it.
struct ComputeProgram {
  bool IsDone = false;
  std::string Code, Binary;
  ComputeShader Description = {};
};

// The driver may put something of its own into the binary, and gets it back.
constexpr char Note[] = "my cache, version 7";

/// RefusedBlock is one of the link's.
ComputeProgram makeComputeProgram(Client &Driver, int64_t RefusedBlock = -1) {
  ComputeProgram Made;
  const IRShader *Shader = Driver.compileShader(Vulkan, Compute, DoubleSpirv, sizeof DoubleSpirv);
  EXPECT_TRUE(Shader) << Driver.LastLog << Driver.Messages;
  if (!Shader)
    return Made;

  const SizedBuffer Container = {Shader->container, Shader->containerSize};
  const Entry Stage[] = {pointer(GLIRShader, &Container)};
  const TagList StageList = list(Stage, Compute);
  const SizedBuffer NoteData = {Note, sizeof Note};
  Output Binary = {};
  const Program *Result = nullptr;
  const MetadataRequest Wanted = {ProgramTree, &Result};
  const Entry Link[] = {
      number(ClientID, LinkProgram),
      number(CompilePipeline, 1),
      number(ASICCHIPID, QuailChip),
      number(GLAPIType, Vulkan),
      number(OptLevel, 1),
      pointer(CompilerStageOptionList, &StageList),
      pointer(DriverData, &NoteData),
      pointer(ProgramBinaryResult, &Binary),
      pointer(OutputMetadata, &Wanted),
  };
  Driver.RefusedBlock = RefusedBlock;
  Made.IsDone = Driver.compile(list(Link));
  if (!Made.IsDone) {
    EXPECT_GE(RefusedBlock, 0) << Driver.LastLog << Driver.Messages;
    EXPECT_NE(Driver.LastLog.find("Unable to allocate"), std::string::npos) << Driver.LastLog;
    EXPECT_EQ(Binary.address, nullptr);
    EXPECT_EQ(Result, nullptr);
    return Made;
  }
  Made.Description = *Result->compute;
  // The example driver takes addresses for handles.
  const DeviceMemory Code = Made.Description.common.handles.code;
  Made.Code.assign(reinterpret_cast<const char *>(Code.handle), Code.size);
  Made.Binary.assign(static_cast<const char *>(Binary.address), Binary.size);
  return Made;
}

TEST(Conversations, ComputeShader) {
  Client Driver;
  const ComputeProgram Made = makeComputeProgram(Driver);
  ASSERT_TRUE(Made.IsDone);
  EXPECT_EQ(Made.Code.size() % 128, 0u);
  EXPECT_EQ(Made.Description.workGroup.size[0], 64u);
  EXPECT_EQ(Made.Description.workGroup.size[1], 1u);
  EXPECT_GT(Made.Description.common.registers.full, 0u);
  const Buffers &Storage = Made.Description.common.buffers;
  EXPECT_EQ(Storage.used.words[0], 1u);
  EXPECT_EQ(Storage.read.words[0], 1u);
  EXPECT_EQ(Storage.written.words[0], 1u);
}

/// The log says why, no pointer leads to memory that is gone, and the next request is right.
TEST(Conversations, MemoryIsRefused) {
  Client Driver;
  const ComputeProgram Expected = makeComputeProgram(Driver);
  int64_t Block = 0;
  ComputeProgram Made;
  constexpr uint32_t OutOfMemory = 17;
  while (!(Made = makeComputeProgram(Driver, Block)).IsDone && Block < 100) {
    EXPECT_EQ(Driver.Result & OutOfMemory, OutOfMemory) << Block;
    ++Block;
  }
  EXPECT_GE(Block, 3); // the binary, the code, the description
  EXPECT_EQ(Made.Binary, Expected.Binary);
}

/// Whenever that happens, also when the results are there already. The next request is right.
TEST(Conversations, LogsCancelRequests) {
  Client Driver(16, /*WithLog=*/true);
  const right::Files Made = right::makeFiles(Driver);
  int64_t Part = 0;
  for (bool IsDone = false; !IsDone && Part < 100; ++Part) {
    const auto R = right::makeLinkRequest(Made.Shaders);
    Driver.CancelledPart = Part;
    IsDone = Driver.compile(R->get());
    EXPECT_EQ(IsDone, R->Answer && R->Binary.address);
    EXPECT_EQ(IsDone, Driver.Messages.find("Compilation canceled") == std::string::npos);
    EXPECT_EQ(Driver.NumLost, 0u) << Part;
  }
  EXPECT_GE(Part, 5); // the context is taken, the options, the results, the context is free
  EXPECT_LT(Part, 100);
}

/// The slot says whose object a question is about.
TEST(Conversations, StagesHaveQuestionsOfTheirOwn) {
  Client Driver;
  const right::Files Made = right::makeFiles(Driver);
  const auto R = right::makeLinkRequest(Made.Shaders);
  const void *Answer = nullptr;
  constexpr uint32_t NamedOutMetadata = 774, FragmentSlot = 10;
  const struct {
    MetadataRequest Wanted;
    uint32_t Slot;
  } Question = {{ProgramTree, &Answer}, FragmentSlot};
  R->Entries.push_back(pointer(NamedOutMetadata, &Question));
  EXPECT_TRUE(Driver.compile(R->get())) << Driver.LastLog << Driver.Messages;
  EXPECT_TRUE(R->Answer && Answer && R->Answer != Answer);
}

/// Those of the code generator are the first stage's.
TEST(Conversations, RayPipelinesHaveTheOptionsOfAStage) {
  Client Driver;
  const std::string Rays = every::describeRays(Driver);
  auto Compile = [&](const char *Stage) {
    return every::compileRays(Driver, std::string("<CompilerStageOptionList stage=\"") + Stage +
                                          "\">StageAvailableGprLimits=8</CompilerStageOptionList>" +
                                          Rays);
  };
  const std::string Usual = Compile("4");
  EXPECT_FALSE(Usual.empty()) << Driver.LastLog << Driver.Messages;
  EXPECT_NE(Compile("0"), Usual);
}

/// A driver that needs memory may use its other contexts, but can't close the one that is at work.
TEST(Conversations, CallbacksComeBack) {
  Client Driver, Other;
  const ComputeProgram Expected = makeComputeProgram(Driver);
  ComputeProgram Between;
  Driver.Interruption = [&] {
    constexpr uint32_t InUse = 37;
    EXPECT_EQ(Driver.close(), InUse);
    Between = makeComputeProgram(Other);
    Client().releaseAll();
  };
  EXPECT_EQ(makeComputeProgram(Driver).Binary, Expected.Binary);
  EXPECT_EQ(Between.Binary, Expected.Binary);
  EXPECT_EQ(makeComputeProgram(Driver).Binary, Expected.Binary);
}

/// Twenty-three functions that each call the one before them twice.
TEST(Conversations, EndlessCopiesAreRefused) {
  Client Driver;
  std::string Text = "#version 310 es\nprecision highp float; out vec4 c; uniform vec4 u;\n"
                     "vec4 f0(vec4 a) { return a; }\n";
  for (int I = 1; I != 24; ++I) {
    const std::string Last = "f" + std::to_string(I - 1);
    Text += "vec4 f" + std::to_string(I) + "(vec4 a) { return " + Last + "(a) + " + Last +
            "(a * u); }\n";
  }
  Text += "void main() { c = f23(u); }\n";
  EXPECT_FALSE(Driver.compileShader(OpenGLES, Fragment, Text.data(), Text.size()));
  EXPECT_NE(Driver.LastLog.find("The shader is too large"), std::string::npos) << Driver.LastLog;
}

/// Each macro stands for the one before it, twice. The last one would be a million inversions.
TEST(Conversations, LargeTextsAreRefusedWhileTheyAreRead) {
  Client Driver;
  std::string Text = "#version 310 es\n#define M0 m = inverse(m);\n";
  for (int I = 1; I != 21; ++I) {
    const std::string Last = " M" + std::to_string(I - 1);
    Text += "#define M" + std::to_string(I) + Last + Last + "\n";
  }
  for (const char *Body : {"M20", "for (int i = 0; i < 9; ++i) { M14 }"}) {
    const std::string Whole = Text + "precision highp float; out vec4 c; uniform mat4 u;\n" +
                              "void main() { mat4 m = u; " + Body + " c = m[0]; }\n";
    EXPECT_FALSE(Driver.compileShader(OpenGLES, Fragment, Whole.data(), Whole.size()));
    EXPECT_NE(Driver.LastLog.find("too"), std::string::npos) << Driver.LastLog;
  }
}

/// Only the number of calls counts, not how often a function is taken in together with its caller.
TEST(Conversations, LongRowsOfFunctionsCompile) {
  Client Driver;
  std::string Text = "#version 310 es\nprecision highp float; out vec4 c; uniform vec4 u;\n"
                     "vec4 f0(vec4 a) { return a; }\n";
  for (int I = 1; I != 4000; ++I)
    Text += "vec4 f" + std::to_string(I) + "(vec4 a) { return f" + std::to_string(I - 1) +
            "(a * u) + 1.5; }\n";
  Text += "void main() { c = f3999(u); }\n";
  EXPECT_TRUE(Driver.compileShader(OpenGLES, Fragment, Text.data(), Text.size())) << Driver.LastLog;
}

TEST(Conversations, ThreadsGiveTheSameBytes) {
  Client Alone;
  const ComputeProgram Expected = makeComputeProgram(Alone);
  std::vector<std::thread> Threads;
  std::vector<ComputeProgram> Made(4);
  for (ComputeProgram &Program : Made)
    Threads.emplace_back([&Program] {
      Client Driver;
      for (int Round = 0; Round != 3; ++Round)
        Program = makeComputeProgram(Driver);
    });
  for (std::thread &Thread : Threads)
    Thread.join();
  for (const ComputeProgram &Program : Made) {
    EXPECT_EQ(Program.Code, Expected.Code);
    EXPECT_EQ(Program.Binary, Expected.Binary);
  }
}

TEST(Conversations, ProgramBinary) {
  Client Saver;
  const ComputeProgram Saved = makeComputeProgram(Saver);
  ASSERT_TRUE(Saved.IsDone);

  auto load = [](Client &Driver, const std::string &File, std::string &Code, std::string &Text) {
    const SizedBuffer Binary = {File.data(), File.size()};
    const Program *Result = nullptr;
    const MetadataRequest Wanted = {ProgramTree, &Result};
    Output NoteData = {};
    const Entry Load[] = {
        number(ClientID, LinkProgram),    number(CompilePipeline, 1),
        number(ASICCHIPID, QuailChip),    number(GLAPIType, Vulkan),
        pointer(ProgramBinary, &Binary),  pointer(DriverDataResult, &NoteData),
        pointer(OutputMetadata, &Wanted),
    };
    if (!Driver.compile(list(Load)))
      return false;
    const DeviceMemory Memory = Result->compute->common.handles.code;
    Code.assign(reinterpret_cast<const char *>(Memory.handle), Memory.size);
    Text = static_cast<const char *>(NoteData.address);
    return true;
  };
  Client Loader;
  std::string Code, Text;
  ASSERT_TRUE(load(Loader, Saved.Binary, Code, Text)) << Loader.LastLog;
  EXPECT_EQ(Code, Saved.Code);
  EXPECT_EQ(Text, Note);

  // Damaged files are refused, each with the same words.
  EXPECT_FALSE(load(Loader, "damaged", Code, Text));
  EXPECT_EQ(Loader.LastLog, "Load program binary failed");
  for (size_t At = 0; At < Saved.Binary.size(); At += 1 + Saved.Binary.size() / 97) {
    std::string Damaged = Saved.Binary;
    Damaged[At] ^= 0x55;
    EXPECT_FALSE(load(Loader, Damaged, Code, Text)) << At;
    EXPECT_FALSE(load(Loader, Saved.Binary.substr(0, At), Code, Text)) << At;
  }
  EXPECT_TRUE(load(Loader, Saved.Binary, Code, Text));
}

/// Shaders and pipeline libraries from an earlier run of the application need no compile.
TEST(Conversations, KeptShadersAndLibraries) {
  Client Driver;
  const IRShader *Made = Driver.compileShader(Vulkan, Compute, DoubleSpirv, sizeof DoubleSpirv);
  ASSERT_TRUE(Made) << Driver.LastLog;
  const std::string Shader(static_cast<const char *>(Made->container), Made->containerSize);
  const auto loadShader = [&](const std::string &Bytes) {
    const SizedBuffer Kept = {Bytes.data(), Bytes.size()};
    const IRShader *Loaded = nullptr;
    const MetadataRequest Wanted = {IRShaderTree, &Loaded};
    const Entry Load[] = {number(ClientID, CompileShader), number(ASICCHIPID, QuailChip),
                          number(GLAPIType, Vulkan), pointer(ShaderBinary, &Kept),
                          pointer(OutputMetadata, &Wanted)};
    return Driver.compile(list(Load)) ? Loaded : nullptr;
  };
  const IRShader *Loaded = loadShader(Shader);
  ASSERT_TRUE(Loaded) << Driver.LastLog << Driver.Messages;
  EXPECT_EQ(std::string(static_cast<const char *>(Loaded->container), Loaded->containerSize),
            Shader);
  EXPECT_EQ(Loaded->stage, Compute);
  EXPECT_FALSE(loadShader("damaged"));
  EXPECT_FALSE(loadShader(Shader.substr(0, Shader.size() / 2)));

  struct Library {
    uint64_t handle, size;
  };
  const Descriptor LibraryTree[] = {structure(145, 1, 0, sizeof(Library)), {}};
  const auto makeLibrary = [&](const Entry &Source) {
    const Library *Answer = nullptr;
    const MetadataRequest Wanted = {LibraryTree, &Answer};
    const Entry Create[] = {number(ClientID, CreateLibrary),      number(CompilePipeline, 1),
                            number(ASICCHIPID, QuailChip),        number(GLAPIType, Vulkan),
                            number(IsGraphicsPipelineLibrary, 1), Source,
                            pointer(OutputMetadata, &Wanted)};
    return Driver.compile(list(Create)) && Answer
               ? std::string(reinterpret_cast<const char *>(Answer->handle), Answer->size)
               : "";
  };
  const SizedBuffer Module = {VertexSpirv, sizeof VertexSpirv};
  const Entry Stage[] = {pointer(GLIRShader, &Module)};
  const TagList Stages = list(Stage, Vertex);
  const std::string First = makeLibrary(pointer(CompilerStageOptionList, &Stages));
  ASSERT_FALSE(First.empty()) << Driver.LastLog << Driver.Messages;
  const SizedBuffer Kept = {First.data(), First.size()};
  EXPECT_EQ(makeLibrary(pointer(PInlibBinary, &Kept)), First) << Driver.LastLog;

  // A program of them returns the driver's data, as each link does.
  const SizedBuffer NoteData = {Note, sizeof Note};
  Output Returned = {};
  const Entry Link[] = {number(ClientID, LinkLibraries), number(ASICCHIPID, QuailChip),
                        number(GLAPIType, Vulkan),       number(CompilePipeline, 1),
                        number(NumPipelineLibs, 1),      pointer(PPL1, &Kept),
                        pointer(DriverData, &NoteData),  pointer(DriverDataResult, &Returned)};
  ASSERT_TRUE(Driver.compile(list(Link))) << Driver.LastLog << Driver.Messages;
  EXPECT_EQ(Returned.size, sizeof Note);
}

/// The context that has compiled a shader still has its module. Others read it from the container.
TEST(Conversations, ArraysOfScenesAreKept) {
  const std::string Module = every::readFile("tests/execution/programs/given-scene.comp.spv");
  Client Compiling, Linking;
  const std::string Shader =
      every::compileShader(Compiling, Vulkan, Compute, Module.data(), Module.size());
  ASSERT_FALSE(Shader.empty()) << Compiling.LastLog;
  const SizedBuffer Container = {Shader.data(), Shader.size()};
  const Entry Stage[] = {pointer(GLIRShader, &Container)};
  const TagList StageList = list(Stage, Compute);
  const Entry Link[] = {
      number(ClientID, LinkProgram), number(CompilePipeline, 1),
      number(ASICCHIPID, QuailChip), number(GLAPIType, Vulkan),
      number(OptLevel, 1),           pointer(CompilerStageOptionList, &StageList)};
  EXPECT_TRUE(Linking.compile(list(Link))) << Linking.LastLog;
}

/// A fragment shader that reads values of its primitive: whichever of both stages it is called, and
/// also without its mesh shader, which is in another program then.
TEST(Conversations, FragmentsBehindMeshShaders) {
  constexpr Stage Mesh = Stage(7), BehindMesh = Stage(8);
  Client Driver;
  std::map<Stage, std::string> Shaders;
  for (auto [Stage, File] :
       {std::pair(Mesh, "tests/execution/programs/signed-varyings.mesh.spv"),
        std::pair(Fragment, "tests/execution/programs/signed-varyings.frag.spv")}) {
    const std::string Module = every::readFile(File);
    Shaders[Stage] = every::compileShader(Driver, Vulkan, Stage, Module.data(), Module.size());
    ASSERT_FALSE(Shaders[Stage].empty()) << Driver.LastLog;
  }
  const auto link = [&](Stage FragmentStage, bool HasMesh) {
    const SizedBuffer Containers[] = {{Shaders[Fragment].data(), Shaders[Fragment].size()},
                                      {Shaders[Mesh].data(), Shaders[Mesh].size()}};
    const Entry FragmentOptions[] = {pointer(GLIRShader, &Containers[0])},
                MeshOptions[] = {pointer(GLIRShader, &Containers[1])};
    const TagList FragmentList = list(FragmentOptions, FragmentStage),
                  MeshList = list(MeshOptions, Mesh);
    const Program *Records = nullptr;
    const MetadataRequest Wanted = {ProgramTree, &Records};
    Output Binary = {};
    const Entry Link[] = {number(ClientID, LinkProgram),
                          number(CompilePipeline, 1),
                          number(ASICCHIPID, QuailChip),
                          number(GLAPIType, Vulkan),
                          number(OptLevel, 1),
                          pointer(ProgramBinaryResult, &Binary),
                          pointer(OutputMetadata, &Wanted),
                          pointer(CompilerStageOptionList, &FragmentList),
                          pointer(CompilerStageOptionList, HasMesh ? &MeshList : &FragmentList)};
    EXPECT_TRUE(Driver.compile(list(Link))) << Driver.LastLog;
    return std::string(static_cast<const char *>(Binary.address), Binary.size);
  };
  EXPECT_TRUE(link(Fragment, true) == link(BehindMesh, true));
  for (const Stage Alone : {Fragment, BehindMesh})
    link(Alone, false);
}

/// An option that puts assembly in the place of a stage's code, as engineers do.
static std::string replaceShader(unsigned Slot, std::string Text) {
  const size_t Size = Text.size();
  Text.resize((Size + 3) / 4 * 4);
  std::string Words;
  for (size_t At = 0; At != Text.size(); At += 4) {
    uint32_t Word;
    std::memcpy(&Word, &Text[At], 4);
    Words += (At ? "," : "") + std::to_string(Word);
  }
  return "<ReplacementShadersInfo numReplacementShaders=\"1\"><replacementShader shaderType=\"" +
         std::to_string(Slot) + "\" dataSize=\"" + std::to_string(Size) + "\"><data>" + Words +
         "</data></replacementShader></ReplacementShadersInfo>";
}

TEST(Conversations, AssemblyForAStage) {
  constexpr unsigned ComputeSlot = 12;
  Client Driver;
  const IRShader *Shader = Driver.compileShader(Vulkan, Compute, DoubleSpirv, sizeof DoubleSpirv);
  ASSERT_TRUE(Shader) << Driver.LastLog;
  const SizedBuffer Container = {Shader->container, Shader->containerSize};
  const Program *Records = nullptr;
  const MetadataRequest Wanted = {ProgramTree, &Records};
  auto link = [&](const std::string &Options) {
    Output Object = {};
    const Entry Stage[] = {pointer(GLIRShader, &Container), pointer(OutputObjectFile, &Object)};
    const TagList StageList = list(Stage, Compute);
    const Entry Link[] = {
        number(ClientID, LinkProgram),
        number(CompilePipeline, 1),
        number(ASICCHIPID, QuailChip),
        number(GLAPIType, Vulkan),
        number(OptLevel, 1),
        pointer(CompilerStageOptionList, &StageList),
        pointer(ZCCOptionString, Options.c_str()),
        pointer(OutputMetadata, &Wanted),
    };
    const bool IsDone = Driver.compile(list(Link));
    return IsDone ? std::string(static_cast<const char *>(Object.address), Object.size) : "";
  };
  const std::string Made = link("");
  ASSERT_NE(link(replaceShader(ComputeSlot, "dcl_sm CS; dcl_cs_threadgrouplocalx 48; end;")), "")
      << Driver.LastLog;
  EXPECT_EQ(Records->compute->workGroup.size[0], 48u);
  EXPECT_EQ(link(replaceShader(ComputeSlot, "dcl_sm CS; edn;")), "");
  EXPECT_EQ(Driver.LastLog, "Error: the assembly text for slot 12 isn't correct\n");
  EXPECT_EQ(link(""), Made);
}

//===----------------------------------------------------------------------===//
// A Vulkan pipeline with its layout
//===----------------------------------------------------------------------===//

// A binding in the driver's own form. The request tells the compiler where to look in it.
struct Binding {
  uint32_t stages; // bit n: stage n
  uint32_t set;
  uint32_t binding;
  uint32_t elementType; // 2: uniform buffer
  uint32_t count;
  uint32_t slotType; // 2: constant buffer
  uint32_t slot;     // which one the driver binds it to
};

TEST(Conversations, Pipeline) {
  Client Driver;
  const IRShader *VertexIR = Driver.compileShader(Vulkan, Vertex, VertexSpirv, sizeof VertexSpirv);
  ASSERT_TRUE(VertexIR) << Driver.LastLog << Driver.Messages;
  const IRShader *FragmentIR =
      Driver.compileShader(Vulkan, Fragment, FragmentSpirv, sizeof FragmentSpirv);
  ASSERT_TRUE(FragmentIR) << Driver.LastLog << Driver.Messages;

  const SizedBuffer VertexContainer = {VertexIR->container, VertexIR->containerSize};
  const SizedBuffer FragmentContainer = {FragmentIR->container, FragmentIR->containerSize};
  const Entry VertexStage[] = {pointer(GLIRShader, &VertexContainer)};
  const Entry FragmentStage[] = {pointer(GLIRShader, &FragmentContainer)};
  const TagList VertexList = list(VertexStage, Vertex);
  const TagList FragmentList = list(FragmentStage, Fragment);

  const Binding Bindings[] = {{1 << Fragment, 0, 1, 2, 1, 2, 3}};
  const SizedBuffer BindingData = {Bindings, sizeof Bindings};
  const uint64_t Stages = offsetof(Binding, stages), Set = offsetof(Binding, set),
                 Number = offsetof(Binding, binding), ElementType = offsetof(Binding, elementType),
                 Count = offsetof(Binding, count), SlotType = offsetof(Binding, slotType),
                 Slot = offsetof(Binding, slot);
  const Entry Layout[] = {
      pointer(BGEData, &BindingData),           number(BGECount, 1),
      number(BGESize, sizeof(Binding)),         pointer(BGEShaderStageMaskPtr, &Stages),
      pointer(BGEBindlessIndexPtr, &Set),       pointer(BGEElementOffsetPtr, &Number),
      pointer(BGEElementTypePtr, &ElementType), pointer(BGEElementCountPtr, &Count),
      pointer(BGESlotTypePtr, &SlotType),       pointer(BGEHWSlotPtr, &Slot),
  };
  const TagList LayoutList = list(Layout);

  const Program *Result = nullptr;
  const MetadataRequest Wanted = {ProgramTree, &Result};
  const Entry Link[] = {
      number(ClientID, LinkProgram),
      number(CompilePipeline, 1),
      number(ASICCHIPID, QuailChip),
      number(GLAPIType, Vulkan),
      number(OptLevel, 1),
      pointer(CompilerStageOptionList, &VertexList),
      pointer(CompilerStageOptionList, &FragmentList),
      pointer(OptionList, &LayoutList),
      pointer(OutputMetadata, &Wanted),
  };
  ASSERT_TRUE(Driver.compile(list(Link))) << Driver.LastLog << Driver.Messages;
  EXPECT_FALSE(Result->compute);
  EXPECT_EQ(Result->vertex->attributes.count, 1u);
  EXPECT_TRUE(Result->vertex->position.has);
  EXPECT_EQ(Result->fragment->colours.count, 1u);
  EXPECT_EQ(Result->fragment->common.uniformBuffers, 1u << 3);

  // Assembly needs to declare nothing of what the driver reads.
  constexpr unsigned FragmentSlot = 10;
  const std::string Options = replaceShader(FragmentSlot, "dcl_sm FS; end;");
  Entry Replaced[std::size(Link) + 1];
  *std::copy(std::begin(Link), std::end(Link), Replaced) =
      pointer(ZCCOptionString, Options.c_str());
  Result = nullptr;
  ASSERT_TRUE(Driver.compile(list(Replaced))) << Driver.LastLog << Driver.Messages;
  ASSERT_TRUE(Result && Result->fragment) << Driver.Messages;
  EXPECT_EQ(Result->fragment->colours.count, 0u);
}

//===----------------------------------------------------------------------===//
// An OpenGL ES program
//===----------------------------------------------------------------------===//

// The version line must end with a line break. The 0 at the end isn't counted.
constexpr char VertexText[] = R"(#version 310 es
in vec4 position;
uniform mat4 matrix;
layout(std430, binding = 0) buffer Data { vec4 named; vec4 unnamed; };
void main() { gl_Position = matrix * position + named * float(gl_VertexID); }
)";
constexpr char FragmentText[] = R"(#version 310 es
#extension GL_KHR_blend_equation_advanced : require
#extension GL_OES_EGL_image_external_essl3 : require
precision mediump float;
layout(blend_support_multiply, blend_support_hsl_color) out;
struct Paint { highp sampler3D noise; float scale; sampler2D maps[2]; samplerExternalOES film; };
uniform vec4 tint;
uniform sampler2D ground;
uniform Paint paints[2];
out vec4 colour;
void main() {
  colour = tint + texture(ground, vec2(0)) + texture(paints[1].maps[1], vec2(paints[0].scale)) +
           texture(paints[1].film, vec2(1));
}
)";

// glBindAttribLocation(program, 3, "position"). List and names lie in one buffer and refer to each
// other by offsets.
struct Location {
  BufferReference name;
  uint64_t location;
};
struct LinkData {
  Location locations[1];
  char names[16];
};

struct Place { // 110: where glUniform writes. Loose uniforms live together in one block, in slot 15
  const char *block;
  uint32_t blockSize, slot, firstLocation, offset, size, matrixStride, layout, padding;
};
struct Uniform { // 112
  const char *name, *blockName, *structName;
  const Place *place;
  const void *namedConstant; // 111
  const uint32_t *arraySizes;
  uint64_t flags;
  uint32_t arraySize, declaredArraySize, bindlessOffset, bindlessSamplerOffset, binding;
  uint16_t id, location, numLocations, numElements, bindingStride, blockMember, structMember;
  uint16_t blendEquations;
  uint8_t slots[4], numDimensions, type, more[14];
  const uint32_t *infos; // 108: what kind of variable it is, and three words of that kind
};
static_assert(sizeof(Place) == 40 && sizeof(Uniform) == 120 && offsetof(Uniform, location) == 78);

struct Uniforms { // 113
  uint64_t count;
  const Uniform *uniforms;
};
struct StageUniforms {
  Uniforms loose, members /* of structures and blocks */, blocks, outputs, storage, builtIns;
};
struct ProgramUniforms {
  Allocation block;
  const StageUniforms *vertex, *fragment;
};

const Descriptor PlaceTree[] = {structure(110, 1, 0, 40), {}};
const Descriptor NamedConstantTree[] = {structure(111, 1, 0, 16), {}};
const Descriptor InfosTree[] = {structure(108, 1, 0, 16), {}};
const Descriptor UniformTree[] = {structure(112, 1, 1, 120),
                                  array(24, 40, PlaceTree),
                                  array(32, 16, NamedConstantTree),
                                  array(112, 16, InfosTree),
                                  {}};
const Descriptor UniformsTree[] = {structure(113, 1, 0, 16), array(8, 120, UniformTree), {}};
constexpr uint64_t OutputList = 2, BlockList = 3, UniformList = 4, MemberList = 10,
                   StorageList = 11, BuiltInList = 16;
const Descriptor StageTree[] = {
    variables(offsetof(StageUniforms, loose), sizeof(Uniforms), UniformsTree, UniformList),
    variables(offsetof(StageUniforms, members), sizeof(Uniforms), UniformsTree, MemberList),
    variables(offsetof(StageUniforms, blocks), sizeof(Uniforms), UniformsTree, BlockList),
    variables(offsetof(StageUniforms, outputs), sizeof(Uniforms), UniformsTree, OutputList),
    variables(offsetof(StageUniforms, storage), sizeof(Uniforms), UniformsTree, StorageList),
    variables(offsetof(StageUniforms, builtIns), sizeof(Uniforms), UniformsTree, BuiltInList),
    {}};
const Descriptor ProgramUniformsTree[] = {
    ZCC_MEMBER(ProgramUniforms, block, AllocationTree),
    array(offsetof(ProgramUniforms, vertex), sizeof(StageUniforms), StageTree, VertexStage),
    array(offsetof(ProgramUniforms, fragment), sizeof(StageUniforms), StageTree, FragmentStage),
    {},
};

TEST(Conversations, GLProgram) {
  Client Driver(32); // locations, above all
  const IRShader *VertexIR =
      Driver.compileShader(OpenGLES, Vertex, VertexText, sizeof VertexText - 1);
  ASSERT_TRUE(VertexIR) << Driver.LastLog << Driver.Messages;
  const IRShader *FragmentIR =
      Driver.compileShader(OpenGLES, Fragment, FragmentText, sizeof FragmentText - 1);
  ASSERT_TRUE(FragmentIR) << Driver.LastLog << Driver.Messages;

  const LinkData Data = {{{{offsetof(LinkData, names), 8}, 3}}, "position"};
  const SizedBuffer LinkBuffer = {&Data, sizeof Data};
  const BufferReference Locations = {offsetof(LinkData, locations), sizeof Data.locations};
  const uint64_t Name = offsetof(Location, name), Number = offsetof(Location, location);

  const SizedBuffer VertexContainer = {VertexIR->container, VertexIR->containerSize};
  const SizedBuffer FragmentContainer = {FragmentIR->container, FragmentIR->containerSize};
  const Entry VertexStage[] = {
      pointer(GLIRShader, &VertexContainer),
      number(GLShaderVersion, VertexIR->languageVersion),
      number(ReservedLocationsCount, 1),
      pointer(ReservedLocationsBufferRef, &Locations),
  };
  const Entry FragmentStage[] = {
      pointer(GLIRShader, &FragmentContainer),
      number(GLShaderVersion, FragmentIR->languageVersion),
  };
  const TagList VertexList = list(VertexStage, Vertex);
  const TagList FragmentList = list(FragmentStage, Fragment);

  const Program *Result = nullptr;
  const ProgramUniforms *Variables = nullptr;
  const MetadataRequest Wanted[] = {{ProgramTree, &Result}, {ProgramUniformsTree, &Variables}};
  const MetadataRequestList WantedList = {Wanted, 2};
  const Entry Link[] = {
      number(ClientID, LinkProgram),
      number(CompilePipeline, 1),
      number(ASICCHIPID, QuailChip),
      number(GLAPIType, OpenGLES),
      number(OptLevel, 1),
      pointer(GLSerializedBuffer, &LinkBuffer),
      number(ReservedLocationSize, sizeof(Location)),
      pointer(ReservedLocationNamePtr, &Name),
      pointer(ReservedLocationLocationPtr, &Number),
      pointer(CompilerStageOptionList, &VertexList),
      pointer(CompilerStageOptionList, &FragmentList),
      pointer(OutputMetadataList, &WantedList),
  };
  ASSERT_TRUE(Driver.compile(list(Link))) << Driver.LastLog << Driver.Messages;
  ASSERT_EQ(Result->vertex->attributes.count, 1u);
  EXPECT_EQ(Result->vertex->attributes.variables[0].location, 3u);
  ASSERT_EQ(Variables->vertex->loose.count, 1u);
  EXPECT_STREQ(Variables->vertex->loose.uniforms[0].name, "matrix");
  ASSERT_EQ(Variables->fragment->loose.count, 2u);
  EXPECT_STREQ(Variables->fragment->loose.uniforms[0].name, "tint");
  EXPECT_NE(Variables->vertex->loose.uniforms[0].location,
            Variables->fragment->loose.uniforms[0].location);

  // Applications may ask for all members of a block, and for the built-in variables that are read.
  constexpr uint64_t IsUsed = 1 << 14, IsActive = 1 << 24;
  const Uniforms &Storage = Variables->vertex->storage, &BuiltIns = Variables->vertex->builtIns;
  ASSERT_EQ(Storage.count, 2u);
  EXPECT_EQ(Storage.uniforms[0].flags & (IsUsed | IsActive), IsUsed | IsActive);
  EXPECT_EQ(Storage.uniforms[1].flags & (IsUsed | IsActive), IsActive);
  ASSERT_EQ(BuiltIns.count, 1u);
  EXPECT_EQ(BuiltIns.uniforms[0].flags & (IsUsed | IsActive), IsUsed | IsActive);

  // The same program has the same bytes, also where a kind of variables needs fewer words.
  ASSERT_GE(Variables->fragment->blocks.count, 1u);
  constexpr uint32_t IsBlock = 4, DefaultBlock = 15;
  const uint32_t *Infos = Variables->fragment->blocks.uniforms[0].infos;
  EXPECT_EQ(std::vector<uint32_t>(Infos, Infos + 4),
            (std::vector<uint32_t>{IsBlock, DefaultBlock, 0, 0}));

  // Other blend equations are an error of the application, which the driver reports.
  constexpr uint16_t Multiply = 1 << 0, HslColor = 1 << 13;
  ASSERT_EQ(Variables->fragment->outputs.count, 1u);
  EXPECT_EQ(Variables->fragment->outputs.uniforms[0].blendEquations, Multiply | HslColor);

  // Samplers in structures have their own types, and the slots where their textures go.
  // Each external one has a conversion matrix, too.
  constexpr uint8_t Sampler2D = 31, Sampler3D = 32, External = 34;
  const struct {
    const char *Name;
    uint8_t Type;
    uint16_t Slot;
    uint32_t Matrix;
  } Samplers[] = {{"paints[0].noise", Sampler3D, 0, 0}, {"paints[0].maps", Sampler2D, 1, 0},
                  {"paints[0].film", External, 3, 0},   {"paints[1].noise", Sampler3D, 4, 0},
                  {"paints[1].maps", Sampler2D, 5, 0},  {"paints[1].film", External, 7, 1}};
  const Uniforms &Members = Variables->fragment->members;
  for (const auto &Sampler : Samplers) {
    const Uniform *Member =
        std::find_if(Members.uniforms, Members.uniforms + Members.count,
                     [&](const Uniform &U) { return !strcmp(U.name, Sampler.Name); });
    ASSERT_NE(Member, Members.uniforms + Members.count) << Sampler.Name;
    EXPECT_EQ(Member->type, Sampler.Type) << Sampler.Name;
    EXPECT_EQ(Member->id, Sampler.Slot) << Sampler.Name;
    EXPECT_EQ(Member->infos[1], Sampler.Matrix) << Sampler.Name;
  }
}

TEST(Conversations, ContainersDoNotDependOnEarlierShaders) {
  Client Driver;
  auto compileFragment = [&Driver] {
    const IRShader *Shader =
        Driver.compileShader(OpenGLES, Fragment, FragmentText, sizeof FragmentText - 1);
    return Shader ? std::string(static_cast<const char *>(Shader->container), Shader->containerSize)
                  : std::string();
  };
  const std::string First = compileFragment();
  EXPECT_TRUE(Driver.compileShader(Vulkan, Compute, DoubleSpirv, sizeof DoubleSpirv));
  EXPECT_EQ(First.size(), compileFragment().size());
  EXPECT_TRUE(First == compileFragment());
}

TEST(Conversations, DriversWithoutLimits) {
  for (int32_t Limit : {INT32_MAX, -1}) {
    Client Driver(Limit);
    EXPECT_FALSE(right::makeFiles(Driver).Program.empty()) << Limit;
  }
}

TEST(Conversations, LinksSayWhichContainerIsNone) {
  Client Driver;
  right::Files Made = right::makeFiles(Driver);
  std::swap(Made.Shaders[0], Made.Shaders[1]);
  EXPECT_FALSE(Driver.compile(right::makeLinkRequest(Made.Shaders)->get()));
  EXPECT_NE(Driver.LastLog.find("has a shader of the"), std::string::npos) << Driver.LastLog;
  for (auto [Bytes, Reason] : {std::pair("", "is missing"), {"no container", "is damaged"}}) {
    Made.Shaders[0] = Bytes;
    EXPECT_FALSE(Driver.compile(right::makeLinkRequest(Made.Shaders)->get()));
    EXPECT_NE(Driver.LastLog.find(Reason), std::string::npos) << Driver.LastLog;
  }
  // The header of another machine's compiler has other flags.
  Made.Shaders[0] = Made.Shaders[1] = std::string(4000, 'x');
  EXPECT_FALSE(Driver.compile(right::makeLinkRequest(Made.Shaders)->get()));
  EXPECT_NE(Driver.LastLog.find("another compiler"), std::string::npos) << Driver.LastLog;

  const Entry Rays[] = {number(ClientID, CompileRays), number(ASICCHIPID, QuailChip)};
  EXPECT_FALSE(Driver.compile(list(Rays)));
  EXPECT_EQ(Driver.LastLog, "Error: the ray pipeline has no shaders\n");
}

TEST(Conversations, MistakesInShaders) {
  Client Driver;
  constexpr char Wrong[] = "#version 310 es\nvoid main() { gl_Position = vec4(missing); }\n";
  EXPECT_FALSE(Driver.compileShader(OpenGLES, Vertex, Wrong, sizeof Wrong - 1));
  EXPECT_EQ(Driver.Result, 1u);
  EXPECT_EQ(Driver.LastLog.find("ERROR: 0:2: 'missing' : undeclared identifier"), 0u)
      << Driver.LastLog;
  // The text may be no text at all, but the log is.
  constexpr char Strange[] = "#version 310 es\n#error caf\xE9\nvoid \xC3\xA4() {}\n";
  EXPECT_FALSE(Driver.compileShader(OpenGLES, Vertex, Strange, sizeof Strange - 1));
  EXPECT_NE(Driver.LastLog.find("caf ?"), std::string::npos) << Driver.LastLog;
  EXPECT_NE(Driver.LastLog.find("'\xC3\xA4' : Unknown char"), std::string::npos) << Driver.LastLog;
  // The context is as it was.
  EXPECT_TRUE(Driver.compileShader(OpenGLES, Vertex, VertexText, sizeof VertexText - 1));
}

} // namespace
