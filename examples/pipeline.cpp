// A driver of Vulkan: it links a pipeline with a descriptor set, a push constant and a
// specialization constant, and keeps the result. Another process loads it without the shaders.
//
//   B=build/product
//   c++ -std=c++17 -Iinclude examples/pipeline.cpp $B/libzcc.so -Wl,-rpath,$B -o pipeline
//   ./pipeline examples/tint.vert.spv examples/tint.frag.spv tint.bin
//   ./pipeline tint.bin
#include "Driver.h"
#include "zcc/LinkRecords.h"

using namespace zcc;
using namespace zcc::metadata;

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

/// The file's name, or the key of a cache, says for which chip and by which libzcc.so it was made.
static void keep(const OutputRecord &Binary, const char *File) {
  std::ofstream(File, std::ios::binary)
      .write(static_cast<const char *>(Binary.address), std::streamsize(Binary.size));
}

static const Pipeline *makePipeline(Driver &Driver, const char *Vertex, const char *Fragment,
                                    const char *File) {
  LinkRecords Records;
  describeLayout(Records);
  const float Strength = 0.5f; // the constant with the id 7
  Records.specialize(7, &Strength, sizeof(Strength));
  OutputRecord Binary = {};
  std::vector<OptionTag> Request = {{CompileOption::ProgramBinaryResult, 0, uint64_t(&Binary)}};
  Records.appendTo(Request);
  const Pipeline *Made = Driver.link<Pipeline>(
      {{Driver::VertexStage, Driver.compileShader(Vertex, Driver::VertexStage)},
       {Driver::FragmentStage, Driver.compileShader(Fragment, Driver::FragmentStage)}},
      PipelineTree, Request);
  if (Made)
    keep(Binary, File);
  return Made;
}

/// When it's refused, for example since it comes from another compiler, a driver compiles again.
static const Pipeline *loadPipeline(Driver &Driver, const char *File) {
  const std::string Binary = Driver::readFile(File);
  const CSizedBuf Buffer = {Binary.data(), Binary.size()};
  return Driver.link<Pipeline>({}, PipelineTree,
                               {{CompileOption::ProgramBinary, 0, uint64_t(&Buffer)}});
}

static void printStage(const char *Name, const Stage &Stage) {
  Driver::printStage(Name, Stage.Memory, Stage.Registers, Stage.Constants);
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
  Driver Driver(Driver::Vulkan);
  const Pipeline *Ready = Count == 2 ? loadPipeline(Driver, Words[1])
                                     : makePipeline(Driver, Words[1], Words[2], Words[3]);
  if (!Ready || !Ready->Vertex || !Ready->Fragment)
    return 1;
  printStage("vertex", *Ready->Vertex);
  printStage("fragment", *Ready->Fragment);
  return 0;
}
