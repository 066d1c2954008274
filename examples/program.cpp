// A driver of OpenGL ES: it links a vertex and a fragment shader, and prints what the GPU's
// registers need. The named constants and the uniforms are written as they must be before a draw.
//
//   B=build/product
//   c++ -std=c++17 -Iinclude examples/program.cpp $B/libzcc.so -Wl,-rpath,$B -o program
//   ./program examples/phong.vert examples/phong.frag
#include "Driver.h"
#include "zcc/NamedConstants.h"

using namespace zcc;
using namespace zcc::metadata;

/// What the driver wants to know.
struct Stage {
  PAVONA_NAMED_SHADER_HANDLES Memory;
  PAVONA_REGISTER_USAGE_PER_FIBER Registers;
  PAVONA_CBCACHE Constants;
  GL_SYMBOLLIST Asked, Uniforms, Samplers;
};
struct Program {
  Stage *Vertex, *Fragment;
};
static const MetadataDescriptor StageTree[] = {ZCC_ASK(Stage, Memory),
                                               ZCC_ASK(Stage, Registers),
                                               ZCC_ASK(Stage, Constants),
                                               ZCC_ASK_VARIABLES(Stage, Asked,
                                                                 SelectNamedConstants),
                                               ZCC_ASK_VARIABLES(Stage, Uniforms, SelectUniforms),
                                               ZCC_ASK_VARIABLES(Stage, Samplers, SelectSamplers),
                                               {}},
                                ProgramTree[] = {
                                    ZCC_ASK_STAGE(Program, Vertex, SelectVertex, StageTree),
                                    ZCC_ASK_STAGE(Program, Fragment, SelectFragment, StageTree),
                                    {}};

static void printPlaces(const char *What, const GL_SYMBOLLIST &List) {
  for (uint64_t I = 0; I != List.numSymbols; ++I)
    if (const GL_UBO_LOCATION *Place = List.pSymbols[I].uboLocation)
      printf("  %s %s: byte %u of buffer %u\n", What, List.pSymbols[I].name, Place->offsetInBytes,
             Place->parentUBOSlot);
}

static void printStage(const char *Name, const Stage &Stage) {
  Driver::printStage(Name, Stage.Memory, Stage.Registers, Stage.Constants);
  // The driver has a copy of buffer 14. Here nothing is turned, scaled or moved.
  std::vector<char> Buffer(4096);
  for (uint64_t I = 0; I != Stage.Asked.numSymbols; ++I)
    if (!writeNeutralConstant(Stage.Asked.pSymbols[I], Buffer.data(), Buffer.size()))
      printf("  only the driver knows %s\n", Stage.Asked.pSymbols[I].name);
  printPlaces("asks for", Stage.Asked);
  printPlaces("uniform", Stage.Uniforms);
  for (uint64_t I = 0; I != Stage.Samplers.numSymbols; ++I)
    printf("  texture %s: slot %u\n", Stage.Samplers.pSymbols[I].name,
           Stage.Samplers.pSymbols[I].textureSlot);
}

int main(int Count, char **Words) {
  if (Count != 3) {
    fputs("program takes a vertex and a fragment shader\n", stderr);
    return 2;
  }
  Driver Driver(Driver::OpenGLES);
  const Program *Linked = Driver.link<Program>(
      {{Driver::VertexStage, Driver.compileShader(Words[1], Driver::VertexStage)},
       {Driver::FragmentStage, Driver.compileShader(Words[2], Driver::FragmentStage)}},
      ProgramTree);
  if (!Linked || !Linked->Vertex || !Linked->Fragment)
    return 1;
  printStage("vertex", *Linked->Vertex);
  printStage("fragment", *Linked->Fragment);
  return 0;
}
