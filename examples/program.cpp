// A driver of OpenGL ES: it links a vertex and a fragment shader, and prints what the GPU's
// registers need. The named constants and the uniforms are written as they must be before a draw.
//
//   c++ -std=c++17 -Iinclude examples/program.cpp build/product/libzcc.so -Wl,-rpath,build/product
//   -o program
//   ./program examples/phong.vert examples/phong.frag
#include "Driver.h"
#include "zcc/NamedConstants.h"

using namespace zcc;
using namespace zcc::metadata;

constexpr uint32_t VertexStage = 0, FragmentStage = 4;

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

static const GL_IRSHADER *compileShader(Driver &Driver, const char *File, uint32_t Stage) {
  const std::string Source = Driver::readFile(File);
  const CSizedBuf Buffer = {Source.data(), Source.size()};
  return Driver.send<GL_IRSHADER>(RequestKind::ZGLCCompile, getTree<GL_IRSHADER>(),
                                  {{CompileOption::GLShaderType, 0, Stage},
                                   {CompileOption::GLShaderStage, 0, Stage},
                                   {CompileOption::GLSLShader, 0, uint64_t(&Buffer)}});
}

static const Program *linkProgram(Driver &Driver, const GL_IRSHADER &Vertex,
                                  const GL_IRSHADER &Fragment) {
  const CSizedBuf Shaders[] = {{Vertex.shaderHandle, Vertex.shaderSize},
                               {Fragment.shaderHandle, Fragment.shaderSize}};
  const OptionTag VertexOptions[] = {{CompileOption::GLIRShader, 0, uint64_t(&Shaders[0])},
                                     {CompileOption::GLShaderVersion, 0, Vertex.shaderVersion}},
                  FragmentOptions[] = {{CompileOption::GLIRShader, 0, uint64_t(&Shaders[1])},
                                       {CompileOption::GLShaderVersion, 0, Fragment.shaderVersion}};
  const TagList Stages[] = {{VertexOptions, 2, VertexStage}, {FragmentOptions, 2, FragmentStage}};
  return Driver.send<Program>(RequestKind::ZGLCLink, ProgramTree,
                              {{CompileOption::CompilePipeline, 0, 1},
                               {CompileOption::CompilerStageOptionList, 0, uint64_t(&Stages[0])},
                               {CompileOption::CompilerStageOptionList, 0, uint64_t(&Stages[1])}});
}

static void printPlaces(const char *What, const GL_SYMBOLLIST &List) {
  for (uint64_t I = 0; I != List.numSymbols; ++I)
    if (const GL_UBO_LOCATION *Place = List.pSymbols[I].uboLocation)
      printf("  %s %s: byte %u of buffer %u\n", What, List.pSymbols[I].name, Place->offsetInBytes,
             Place->parentUBOSlot);
}

static void printStage(const char *Name, const Stage &Stage) {
  printf("%s shader: %u components of registers, %llu bytes of code\n", Name,
         Stage.Registers.numFullScalarRegsUsed,
         static_cast<unsigned long long>(Stage.Memory.hwShader.allocationSize));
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
  for (uint64_t I = 0; I != Stage.Constants.numConstantBufferCacheEntries; ++I) {
    const PAVONA_CBCACHE_ENTRY &Range = Stage.Constants.constantBufferCacheEntries[I];
    printf("  c%u: %u rows of buffer %u, from row %u\n", Range.targetVecReg, Range.numVec4Regs,
           Range.sourceSlot, Range.sourceVec4Offset);
  }
}

int main(int Count, char **Words) {
  if (Count != 3) {
    fputs("program takes a vertex and a fragment shader\n", stderr);
    return 2;
  }
  Driver Driver;
  const GL_IRSHADER *Vertex = compileShader(Driver, Words[1], VertexStage);
  const GL_IRSHADER *Fragment = compileShader(Driver, Words[2], FragmentStage);
  const Program *Linked = Vertex && Fragment ? linkProgram(Driver, *Vertex, *Fragment) : nullptr;
  if (!Linked || !Linked->Vertex || !Linked->Fragment)
    return 1;
  printStage("vertex", *Linked->Vertex);
  printStage("fragment", *Linked->Fragment);
  return 0;
}
