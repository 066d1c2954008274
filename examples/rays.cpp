// A driver of ray pipelines: it compiles the shaders of a pipeline together, numbers their states
// and fills what a launch needs besides the GPU's memory.
//
//   B=build/product
//   c++ -std=c++17 -Iinclude examples/rays.cpp $B/libzcc.so -Wl,-rpath,$B -o rays
//   ./rays examples/mirror.rgen.spv examples/mirror.rmiss.spv examples/mirror.rchit.spv
//          examples/mirror.rint.spv
#include "Driver.h"
#include "zcc/LinkRecords.h"
#include "zcc/RayLaunch.h"

using namespace zcc;
using namespace zcc::metadata;

/// What the driver wants to know.
struct ComputeShader {
  PAVONA_NAMED_SHADER_HANDLES Memory;
  PAVONA_REGISTER_USAGE_PER_FIBER Registers;
};
struct Pipeline {
  PAVONA_SHADER_COLLECTION_SHADER_LIST Shaders;
  PAVONA_SHADER_COLLECTION_DATA Data;
  PAVONA_CS_INPUTS_V2 Inputs; // the same for all states
  ComputeShader *const *Wholes;
};
static const MetadataDescriptor ComputeTree[] = {ZCC_ASK(ComputeShader, Memory),
                                                 ZCC_ASK(ComputeShader, Registers),
                                                 {}},
                                PipelineTree[] = {
                                    ZCC_ASK(Pipeline, Shaders),
                                    ZCC_ASK(Pipeline, Data),
                                    ZCC_ASK(Pipeline, Inputs),
                                    ZCC_ASK_WHOLE_PIPELINES(Pipeline, Wholes, ComputeTree),
                                    {}};

static uint32_t getKind(const std::string &File) {
  static constexpr struct {
    const char *Name;
    uint32_t Kind;
  } Kinds[] = {{".rmiss", RayStageKind::Miss},
               {".rchit", RayStageKind::ClosestHit},
               {".rahit", RayStageKind::AnyHit},
               {".rint", RayStageKind::Intersection},
               {".rcall", RayStageKind::Callable}};
  for (const auto &Row : Kinds)
    if (File.find(Row.Name) != std::string::npos)
      return Row.Kind;
  return RayStageKind::RayGeneration;
}

/// Descriptor set 0 has the scene and the picture.
static std::vector<input::BIND_GROUP_ELEMENT> describeLayout() {
  std::vector<input::BIND_GROUP_ELEMENT> Bindings(2);
  for (input::BIND_GROUP_ELEMENT &Binding : Bindings) {
    Binding.shaderStageMask = AllStages;
    Binding.bindlessIndex = 0;                       // the set
    Binding.elementOffset = &Binding - &Bindings[0]; // the binding
    Binding.descriptorSetOffset = Binding.elementOffset;
  }
  Bindings[0].elementType = ResourceType::AccelerationStructure;
  Bindings[0].slotType = SlotType::AccelerationStructure;
  Bindings[1].elementType = ResourceType::StorageBuffer;
  Bindings[1].slotType = SlotType::Access;
  return Bindings;
}

static const Pipeline *compilePipeline(Driver &Driver, const std::vector<std::string> &Files) {
  std::vector<std::string> Modules;
  for (const std::string &File : Files)
    Modules.push_back(Driver::readFile(File.c_str()));
  std::vector<input::RTSHADERSTAGE> Stages(Files.size());
  for (size_t I = 0; I != Files.size(); ++I) {
    Stages[I].stage = getKind(Files[I]);
    Stages[I].shaderSource = Modules[I].data();
    Stages[I].shaderSize = Modules[I].size();
    Stages[I].pName = "main";
  }
  const input::RTSHADERSTAGES StageList = {uint32_t(Stages.size()), Stages.data()};
  const std::vector<input::BIND_GROUP_ELEMENT> Bindings = describeLayout();
  const RayLaunchBuffers Buffers(/*First=*/0); // the launch's registers begin with c0.x
  const StructuredOptionRef StageOption = {0, &StageList, 1}, BufferOption = {0, &Buffers.list, 1},
                            LayoutOption = {0, Bindings.data(), Bindings.size()};
  return Driver.send<Pipeline>(RequestKind::ShaderCollection, PipelineTree,
                               {{CompileOption::StateObjectType, 0, 3},
                                {CompileOption::Use64BitAddr, 0, 1},
                                {CompileOption::UseIndirectASharp, 0, 1},
                                {CompileOption::EnableBindlessAccelerationStructure, 0, 1},
                                {CompileOption::EnablePerPipelineTraversal, 0, 1},
                                {CompileOption::EnableRPInlining, 0, 1},
                                {CompileOption::EnableRayPipelineComputeUberShader, 0, 1},
                                {CompileOption::RayShaderStagesVk, 0, uint64_t(&StageOption)},
                                {CompileOption::HardwareBufferList, 0, uint64_t(&BufferOption)},
                                {CompileOption::BindGroupElements, 0, uint64_t(&LayoutOption)}});
}

int main(int Count, char **Words) {
  if (Count < 2) {
    fputs("rays takes the shaders of a pipeline\n", stderr);
    return 2;
  }
  Driver Driver(Driver::Vulkan);
  const std::vector<std::string> Files(Words + 1, Words + Count);
  const Pipeline *Pipeline = compilePipeline(Driver, Files);
  if (!Pipeline)
    return 1;
  // What stands for a shader in the records of the tables. 1 is the search for hits.
  uint32_t NextState = 2;
  for (uint32_t I = 0; I != Pipeline->Shaders.numShaders; ++I) {
    const PAVONA_SHADER_COLLECTION_SHADER_INFO &Shader = Pipeline->Shaders.shaders[I];
    const bool IsSearch = Shader.shaderType == RayStageKind::Traversal;
    const uint32_t First = IsSearch              ? 1
                           : Shader.numSubStates ? NextState
                                                 : ShaderRecord::getInlined(Shader.fixedSubstateID);
    printf("%s: %x\n", IsSearch ? "search for hits" : Files[I].c_str(), First);
    for (uint32_t S = 0; S != Shader.numSubStates; ++S)
      printf("  state %u begins with instruction %u of %u\n", First + S,
             Shader.subStates[S].instructionOffset, Shader.subStates[S].instructionCount);
    if (const ComputeShader *Whole = Pipeline->Wholes[I])
      printf("  the whole pipeline as a compute shader: %llu bytes of code\n",
             static_cast<unsigned long long>(Whole->Memory.hwShader.allocationSize));
    NextState += IsSearch ? 0 : Shader.numSubStates;
  }
  RayLaunch Launch = {}; // here without addresses
  Launch.size[0] = 320, Launch.size[1] = 192, Launch.size[2] = 1;
  Launch.numRays = 320 * 192;
  Launch.places = 4096;
  Launch.mailboxBytes = 2 * Launch.places;
  Launch.stackBytes = getStackBytes(Pipeline->Shaders, /*MaxDepth=*/3);
  printf("%u bytes for each ray, %u for its stack; groups of %u\n", Pipeline->Data.rayDataSize,
         Launch.stackBytes, Pipeline->Data.localSizeX);
  return 0;
}
