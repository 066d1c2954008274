// A driver of Vulkan: it links a pipeline with a descriptor set, a push constant and a
// specialization constant, and keeps the result. Another process loads it without the shaders.
//
//   c++ -std=c++17 -Iinclude examples/pipeline.cpp build/product/libzcc.so -Wl,-rpath,build/product
//   -o pipeline
//   ./pipeline examples/tint.vert.spv examples/tint.frag.spv tint.bin
//   ./pipeline tint.bin
#include "Driver.h"
#include "zcc/LinkRecords.h"

using namespace zcc;
using namespace zcc::metadata;

constexpr uint32_t VertexStage = 0, FragmentStage = 4;

/// What the driver wants to know.
struct Stage {
  PAVONA_NAMED_SHADER_HANDLES Memory;
  PAVONA_REGISTER_USAGE_PER_FIBER Registers;
  PAVONA_CBCACHE Constants;
  PAVONA_SHADER_CBUFFER_USAGE Blocks;
  PAVONA_SHADER_TEXTURE_USAGE Textures;
  PAVONA_SHADER_SAMPLER_USAGE Samplers;
};
struct Pipeline {
  Stage *Vertex, *Fragment;
};
static const MetadataDescriptor StageTree[] = {ZCC_ASK(Stage, Memory),
                                               ZCC_ASK(Stage, Registers),
                                               ZCC_ASK(Stage, Constants),
                                               ZCC_ASK(Stage, Blocks),
                                               ZCC_ASK(Stage, Textures),
                                               ZCC_ASK(Stage, Samplers),
                                               {}},
                                PipelineTree[] = {
                                    ZCC_ASK_STAGE(Pipeline, Vertex, SelectVertex, StageTree),
                                    ZCC_ASK_STAGE(Pipeline, Fragment, SelectFragment, StageTree),
                                    {}};

static const GL_IRSHADER *compileModule(Driver &Driver, const char *File, uint32_t Stage) {
  const std::string Module = Driver::readFile(File);
  const CSizedBuf Buffer = {Module.data(), Module.size()};
  return Driver.send<GL_IRSHADER>(RequestKind::ZGLCCompile, getTree<GL_IRSHADER>(),
                                  {{CompileOption::GLAPIType, 0, 1}, // Vulkan
                                   {CompileOption::GLShaderType, 0, Stage},
                                   {CompileOption::GLShaderStage, 0, Stage},
                                   {CompileOption::EntryPointName, 0, uint64_t("main")},
                                   {CompileOption::GLSLShader, 0, uint64_t(&Buffer)}});
}

/// Descriptor set 0 has a texture with its sampler, and a uniform block. The slots are the driver's
/// choice: it binds there what the application has put into the set. Push constants need no
/// binding.
static void describeLayout(LinkRecords &Records) {
  ResourceBinding Picture, Tint;
  Picture.set = 0;
  Picture.binding = 0;
  Picture.type = ResourceType::CombinedSampler;
  Picture.slotType = SlotType::Texture;
  Picture.slot = 0;
  Records.add(Picture);
  Picture.slotType = SlotType::Sampler;
  Records.add(Picture);
  Tint.set = 0;
  Tint.binding = 1;
  Tint.type = ResourceType::UniformBlock;
  Tint.slotType = SlotType::UniformBlock;
  Tint.slot = 2;
  Records.add(Tint);
}

static const Pipeline *linkPipeline(Driver &Driver, const GL_IRSHADER &Vertex,
                                    const GL_IRSHADER &Fragment, OutputRecord &Binary) {
  const CSizedBuf Shaders[] = {{Vertex.shaderHandle, Vertex.shaderSize},
                               {Fragment.shaderHandle, Fragment.shaderSize}};
  const OptionTag VertexOption = {CompileOption::GLIRShader, 0, uint64_t(&Shaders[0])},
                  FragmentOption = {CompileOption::GLIRShader, 0, uint64_t(&Shaders[1])};
  const TagList Stages[] = {{&VertexOption, 1, VertexStage}, {&FragmentOption, 1, FragmentStage}};
  std::vector<OptionTag> Request = {
      {CompileOption::GLAPIType, 0, 1},
      {CompileOption::CompilePipeline, 0, 1},
      {CompileOption::CompilerStageOptionList, 0, uint64_t(&Stages[0])},
      {CompileOption::CompilerStageOptionList, 0, uint64_t(&Stages[1])},
      {CompileOption::ProgramBinaryResult, 0, uint64_t(&Binary)}};
  LinkRecords Records;
  describeLayout(Records);
  const float Strength = 0.5f; // the constant with the id 7
  Records.specialize(7, &Strength, sizeof(Strength));
  Records.appendTo(Request);
  return Driver.send<Pipeline>(RequestKind::ZGLCLink, PipelineTree, Request);
}

static const Pipeline *loadPipeline(Driver &Driver, const std::string &Binary) {
  const CSizedBuf Buffer = {Binary.data(), Binary.size()};
  return Driver.send<Pipeline>(RequestKind::ZGLCLink, PipelineTree,
                               {{CompileOption::GLAPIType, 0, 1},
                                {CompileOption::CompilePipeline, 0, 1},
                                {CompileOption::ProgramBinary, 0, uint64_t(&Buffer)}});
}

static void printStage(const char *Name, const Stage &Stage) {
  printf("%s shader: %u components of registers, %llu bytes of code\n", Name,
         Stage.Registers.numFullScalarRegsUsed,
         static_cast<unsigned long long>(Stage.Memory.hwShader.allocationSize));
  for (uint64_t I = 0; I != Stage.Constants.numConstantBufferCacheEntries; ++I) {
    const PAVONA_CBCACHE_ENTRY &Range = Stage.Constants.constantBufferCacheEntries[I];
    printf("  c%u: %u rows of uniform buffer %u, from row %u\n", Range.targetVecReg,
           Range.numVec4Regs, Range.sourceSlot, Range.sourceVec4Offset);
  }
  for (uint32_t Slot = 0; Slot != 32; ++Slot) {
    if (Stage.Blocks.constantBufferUsageMask.word >> Slot & 1)
      printf("  reads uniform buffer %u%s\n", Slot,
             Slot == SlotOfPushConstants ? ", the push constants" : "");
    if (Stage.Textures.textureUsageMask.numWords &&
        Stage.Textures.textureUsageMask.words[0] >> Slot & 1)
      printf("  reads texture %u\n", Slot);
    if (Stage.Samplers.samplerUsageMask.word >> Slot & 1)
      printf("  samples with sampler %u\n", Slot);
  }
}

int main(int Count, char **Words) {
  if (Count != 2 && Count != 4) {
    fputs("pipeline takes two modules and the file for their binary, or that file alone\n", stderr);
    return 2;
  }
  Driver Driver;
  const Pipeline *Ready = nullptr;
  if (Count == 2) {
    // When it's refused, for example since it comes from another compiler, a driver compiles again.
    Ready = loadPipeline(Driver, Driver::readFile(Words[1]));
  } else {
    const GL_IRSHADER *Vertex = compileModule(Driver, Words[1], VertexStage);
    const GL_IRSHADER *Fragment = compileModule(Driver, Words[2], FragmentStage);
    OutputRecord Binary = {};
    Ready = Vertex && Fragment ? linkPipeline(Driver, *Vertex, *Fragment, Binary) : nullptr;
    // The file's name, or the key of a cache, says for which chip and by which libzcc.so it was
    // made.
    if (Ready)
      std::ofstream(Words[3], std::ios::binary)
          .write(static_cast<const char *>(Binary.address), std::streamsize(Binary.size));
  }
  if (!Ready || !Ready->Vertex || !Ready->Fragment)
    return 1;
  printStage("vertex", *Ready->Vertex);
  printStage("fragment", *Ready->Fragment);
  return 0;
}
