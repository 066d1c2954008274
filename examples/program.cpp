// A driver that goes the whole way: it links a vertex and a fragment shader, prints what the GPU's
// registers need, and loads the program once more from its binary, as from a cache.
//
//   c++ -std=c++17 -Iinclude examples/program.cpp build/product/libzcc.so -Wl,-rpath,build/product
//   -o program
//   ./program examples/phong.vert examples/phong.frag
#include "zcc/LoadZCC.h"
#include "zcc/Metadata/Records.h"
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <set>
#include <sstream>
#include <string>
#include <vector>

using namespace zcc;
using namespace zcc::metadata;

constexpr uint32_t Chip = 0x51010000, VertexStage = 0, FragmentStage = 4;

//===----------------------------------------------------------------------===//
// What the driver wants to know
//===----------------------------------------------------------------------===//

struct Stage {
  PAVONA_NAMED_SHADER_HANDLES Memory;
  PAVONA_REGISTER_USAGE_PER_FIBER Registers;
  PAVONA_CBCACHE Constants;
};
struct Program {
  Stage *Vertex, *Fragment;
};

template <typename Structure> constexpr MetadataDescriptor describe() {
  MetadataDescriptor Descriptor = {};
  Descriptor.m_Type = DescriptorStructure;
  Descriptor.m_ElementSize = sizeof(Structure);
  Descriptor.m_MajorVersion = Structure::MajorVersion;
  Descriptor.m_MinorVersion = Structure::MinorVersion;
  Descriptor.m_StructureId = Structure::StructureId;
  return Descriptor;
}
static MetadataDescriptor describe(MetadataDescriptorType Type, uint64_t Offset, uint64_t Size,
                                   const MetadataDescriptor *Children, uint32_t Selector = 0) {
  MetadataDescriptor Descriptor = {};
  Descriptor.m_Type = Type;
  Descriptor.m_ElementSize = Size;
  Descriptor.m_Children = Children;
  Descriptor.m_Offset = Offset;
  Descriptor.m_Selector = Selector;
  return Descriptor;
}
/// A pointer in a structure, whose field at CountOffset says how many elements it leads to.
static MetadataDescriptor describeArray(uint64_t Offset, uint64_t CountOffset, uint64_t Size,
                                        const MetadataDescriptor *Element) {
  MetadataDescriptor Descriptor = describe(DescriptorObjects, Offset, Size, Element);
  Descriptor.m_CountOffset = CountOffset;
  Descriptor.m_IsPointerArray = PointerToElements;
  return Descriptor;
}

static const MetadataDescriptor
    Container[] = {describe<GL_IRSHADER>(), {}},
    Memory[] = {describe<PAVONA_NAMED_SHADER_HANDLES>(), {}},
    Registers[] = {describe<PAVONA_REGISTER_USAGE_PER_FIBER>(), {}},
    Range[] = {describe<PAVONA_CBCACHE_ENTRY>(), {}},
    Constants[] = {describe<PAVONA_CBCACHE>(),
                   describeArray(offsetof(PAVONA_CBCACHE, constantBufferCacheEntries),
                                 offsetof(PAVONA_CBCACHE, numConstantBufferCacheEntries),
                                 sizeof(PAVONA_CBCACHE_ENTRY), Range),
                   {}},
    StageTree[] =
        {describe(DescriptorGroup, offsetof(Stage, Memory), sizeof(Stage::Memory), Memory),
         describe(DescriptorGroup, offsetof(Stage, Registers), sizeof(Stage::Registers), Registers),
         describe(DescriptorGroup, offsetof(Stage, Constants), sizeof(Stage::Constants), Constants),
         {}},
    ProgramTree[] = {describe(DescriptorObjects, offsetof(Program, Vertex), sizeof(Stage),
                              StageTree, SelectVertex),
                     describe(DescriptorObjects, offsetof(Program, Fragment), sizeof(Stage),
                              StageTree, SelectFragment),
                     {}};

//===----------------------------------------------------------------------===//
// Callbacks
//===----------------------------------------------------------------------===//

static std::set<void *> Blocks; // what requests have taken

static void print(uint64_t, const char *Text) { fputs(Text, stderr); }
static void *allocate(uint64_t, uint64_t Size, uint32_t, const void *, uint64_t *Allocation) {
  constexpr uint64_t Boundary = 128; // of code
  void *Memory = aligned_alloc(Boundary, (Size + Boundary - 1) / Boundary * Boundary);
  if (Memory)
    Blocks.insert(Memory);
  *Allocation = reinterpret_cast<uint64_t>(Memory);
  return Memory;
}
static void release(uint64_t, uint32_t, uint64_t Allocation) {
  void *Memory = reinterpret_cast<void *>(Allocation);
  if (Blocks.erase(Memory))
    free(Memory);
}

/// Has the usual limits and all extensions.
static void answerLimit(uint64_t, uint32_t Id, ShaderLimitQuery *Query) {
  static constexpr struct {
    uint32_t Id;
    int32_t Value;
  } Limits[] = {
#define SHADER_LIMIT(Name, QueryId, Default, ...) {QueryId, Default},
#include "zcc/ShaderLimits.def"
  };
  if (Query->type == ShaderLimitQuery::Flag) {
    Query->flag = 1;
    return;
  }
  unsigned Found = 0;
  for (const auto &Limit : Limits)
    if (Limit.Id == Id && Found != std::size(Query->size))
      Query->size[Found++] = Limit.Value; // a size has three rows, all else one
}

//===----------------------------------------------------------------------===//
// Requests
//===----------------------------------------------------------------------===//

static ZccInterface Compiler = {sizeof Compiler, 0, InterfaceVersion, 0, {}, {}, {}, {}};
static void *Context;

/// Returns the answer, or null when the request fails.
template <typename Answer>
static const Answer *send(uint32_t Kind, const MetadataDescriptor *Tree,
                          std::vector<OptionTag> Request) {
  Answer *Told = nullptr;
  const MetadataRequest Wanted = {Tree, reinterpret_cast<void **>(&Told)};
  Request.insert(Request.end(), {{CompileOption::ClientID, 0, Kind},
                                 {CompileOption::ASICCHIPID, 0, Chip},
                                 {CompileOption::OptLevel, 0, 1},
                                 {CompileOption::EnableAllResourcesBound, 0, 1},
                                 {CompileOption::HighestBankBit, 0, 14},
                                 {CompileOption::OutputMetadata, 0, uint64_t(&Wanted)}});
  const TagList List = {Request.data(), uint32_t(Request.size()), 0};
  return Result::failed(Compiler.compile(Context, &List)) ? nullptr : Told;
}

static const GL_IRSHADER *compileShader(const char *File, uint32_t Stage) {
  std::ostringstream Text;
  Text << std::ifstream(File).rdbuf();
  const std::string Source = Text.str();
  const CSizedBuf Buffer = {Source.data(), Source.size()};
  return send<GL_IRSHADER>(RequestKind::ZGLCCompile, Container,
                           {{CompileOption::GLShaderType, 0, Stage},
                            {CompileOption::GLShaderStage, 0, Stage},
                            {CompileOption::GLSLShader, 0, uint64_t(&Buffer)}});
}

static const Program *linkProgram(const GL_IRSHADER &Vertex, const GL_IRSHADER &Fragment,
                                  OutputRecord &Binary) {
  const CSizedBuf Shaders[] = {{Vertex.shaderHandle, Vertex.shaderSize},
                               {Fragment.shaderHandle, Fragment.shaderSize}};
  const OptionTag VertexOptions[] = {{CompileOption::GLIRShader, 0, uint64_t(&Shaders[0])},
                                     {CompileOption::GLShaderVersion, 0, Vertex.shaderVersion}},
                  FragmentOptions[] = {{CompileOption::GLIRShader, 0, uint64_t(&Shaders[1])},
                                       {CompileOption::GLShaderVersion, 0, Fragment.shaderVersion}};
  const TagList Stages[] = {{VertexOptions, 2, VertexStage}, {FragmentOptions, 2, FragmentStage}};
  return send<Program>(RequestKind::ZGLCLink, ProgramTree,
                       {{CompileOption::CompilePipeline, 0, 1},
                        {CompileOption::CompilerStageOptionList, 0, uint64_t(&Stages[0])},
                        {CompileOption::CompilerStageOptionList, 0, uint64_t(&Stages[1])},
                        {CompileOption::ProgramBinaryResult, 0, uint64_t(&Binary)}});
}

static const Program *loadProgram(const OutputRecord &Binary) {
  const CSizedBuf Buffer = {Binary.address, Binary.size};
  return send<Program>(RequestKind::ZGLCLink, ProgramTree,
                       {{CompileOption::CompilePipeline, 0, 1},
                        {CompileOption::ProgramBinary, 0, uint64_t(&Buffer)}});
}

static void printStage(const char *Name, const Stage &Stage) {
  printf("%s shader: %u components of registers, %llu bytes of code\n", Name,
         Stage.Registers.numFullScalarRegsUsed,
         static_cast<unsigned long long>(Stage.Memory.hwShader.allocationSize));
  for (uint64_t I = 0; I != Stage.Constants.numConstantBufferCacheEntries; ++I) {
    const PAVONA_CBCACHE_ENTRY &Range = Stage.Constants.constantBufferCacheEntries[I];
    printf("  c%u: %u rows of buffer %u, from row %u\n", Range.targetVecReg, Range.numVec4Regs,
           Range.sourceSlot, Range.sourceVec4Offset);
  }
}

static bool run(const char *VertexFile, const char *FragmentFile) {
  const GL_IRSHADER *Vertex = compileShader(VertexFile, VertexStage);
  const GL_IRSHADER *Fragment = compileShader(FragmentFile, FragmentStage);
  OutputRecord Binary = {};
  if (!Vertex || !Fragment || !linkProgram(*Vertex, *Fragment, Binary))
    return false;
  const Program *Loaded = loadProgram(Binary);
  if (!Loaded || !Loaded->Vertex || !Loaded->Fragment)
    return false;
  printStage("vertex", *Loaded->Vertex);
  printStage("fragment", *Loaded->Fragment);
  return true;
}

int main(int Count, char **Words) {
  if (Count != 3) {
    fputs("program takes a vertex and a fragment shader\n", stderr);
    return 2;
  }
  LoadZCC(&Compiler);
  const OptionTag Options[] = {{ContextOption::DebugStringCallback, 0, uint64_t(print)},
                               {ContextOption::AllocateShaderMemoryCallback, 0, uint64_t(allocate)},
                               {ContextOption::FreeShaderMemoryCallback, 0, uint64_t(release)},
                               {ContextOption::GetGLShaderLimits, 0, uint64_t(answerLimit)},
                               {ContextOption::ASICCHIPID, 0, Chip},
                               {ContextOption::EnableRODezaSupport, 0, 1}};
  const TagList List = {Options, std::size(Options), 0};
  if (Result::failed(Compiler.createContext(&List, &Context)))
    return 1;
  const bool IsDone = run(Words[1], Words[2]);
  if (!IsDone)
    fputs("refused\n", stderr);
  Compiler.destroyContext(Context, nullptr);
  for (void *Memory : Blocks)
    free(Memory);
  return !IsDone;
}
