//===- DriverView.h - A compiled shader as its driver sees it -------------===//
//
// A driver knows of a shader what it has asked for: registers, constants, inputs, outputs,
// variables. That alone is enough to run it: from these records comes an object that the machine
// can start, in which every input and output has a name that is made of its place.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_TOOLS_EXECUTOR_DRIVERVIEW_H
#define ZGPU_TOOLS_EXECUTOR_DRIVERVIEW_H

#include "ShaderObject/ShaderObject.h"
#include "zcc/Metadata/Records.h"
#include <string>

namespace zgpu::execution {

/// What the driver asks of each stage. What a stage doesn't have stays zero.
struct StageRecords {
  static constexpr unsigned NumLists = 20;

  zcc::metadata::PAVONA_NAMED_SHADER_HANDLES memory;
  zcc::metadata::PAVONA_REGISTER_USAGE_PER_FIBER registers;
  zcc::metadata::PAVONA_SHADER_CREGISTER_USAGE constants;
  zcc::metadata::PAVONA_CBCACHE constantRanges;
  zcc::metadata::PAVONA_BOOLEAN_CF_MASK_INFO branches;
  zcc::metadata::PAVONA_HW_SPECIFIC hardware;
  zcc::metadata::SHADER_TYPE type;
  zcc::metadata::PAVONA_SHADER_BEHAVIOR behavior;
  zcc::metadata::GL_PROGRAM_DATA program;
  zcc::metadata::PAVONA_SHADER_CBUFFER_USAGE uniformBlocks;
  zcc::metadata::PAVONA_SHADER_SAMPLER_USAGE samplerSlots;
  zcc::metadata::PAVONA_SHADER_TEXTURE_USAGE textures;
  zcc::metadata::PAVONA_SHADER_UAV_USAGE buffers;
  zcc::metadata::PAVONA_BINDLESS_USAGE_INFO bindless;
  zcc::metadata::PAVONA_DESCRIPTOR_USAGE_INFO descriptors;
  zcc::metadata::PAVONA_INPUT_SYMBOLS inputs;
  zcc::metadata::PAVONA_OUTPUT_SYMBOLS outputs;

  zcc::metadata::PAVONA_VS_INPUTS vertexInputs;
  zcc::metadata::PAVONA_VSDSGS_OUTPUTS vertexOutputs;
  zcc::metadata::IBIS_CLIPCULL_INFO distances;
  zcc::metadata::PAVONA_STEREO_RENDERING_INFO views;
  zcc::metadata::IBIS_MERGED_SHADER_INPUTS mergedInputs;
  zcc::metadata::IBIS_GS_MERGED_SHADER_DESC geometry;
  zcc::metadata::PAVONA_GS_OUTPUTS geometryOutputs;
  zcc::metadata::IBIS_HS_MERGED_SHADER_DESC hull;
  zcc::metadata::PAVONA_HS_INPUTS hullInputs;
  zcc::metadata::PAVONA_DS_INPUTS domainInputs;
  zcc::metadata::IBIS_GLUECODE_DESC glueCode;
  zcc::metadata::PAVONA_VSDS_PSO_PRIMITIVE_SIZE primitiveSize;

  zcc::metadata::PAVONA_PS_GENERATED_INPUTS pixelInputs;
  zcc::metadata::PAVONA_PS_BARY_INPUTS barycentrics;
  zcc::metadata::IBIS_PS_INPUTS samples;
  zcc::metadata::PAVONA_PS_OUTPUTS pixelOutputs;
  zcc::metadata::PAVONA_PS_DESC pixel;
  zcc::metadata::PAVONA_RT_DESC targets;
  zcc::metadata::PAVONA_INITIAL_TEXTURE_DATA initialTextures;
  zcc::metadata::PAVONA_CONST_COLOR_OUTPUT constantColors;

  zcc::metadata::PAVONA_CS_DESC compute;
  zcc::metadata::PAVONA_CS_INPUTS_V2 computeInputs;

  zcc::metadata::PAVONA_MESH_PAYLOAD_DESC meshPayload;
  zcc::metadata::PAVONA_MS_OUTPUT_DESC meshOutputs;
  zcc::metadata::PAVONA_MS_VSPASSTHRU_LIST passThrough;
  zcc::metadata::PAVONA_MS_OUTPUT_ATTR_STRIDES strides;
  zcc::metadata::PAVONA_VSDS_OUTPUTS systemOutputs;

  zcc::metadata::GL_SYMBOLLIST variables[NumLists];
};

/// The bits of a symbol's location that say its place: the number of a varying, an attribute or a
/// colour.
constexpr uint32_t PlaceMask = 0x3FFFF;

/// What stands between a mesh shader and its fragments, in place of a vertex shader.
constexpr uint32_t MeshVertexStage = 9;

/// Places of what the hardware writes between the varyings, behind those of the shader's own.
enum : uint32_t { ViewPlace = 64, PrimitivePlace, BarycentricPlace, PointPlace };

/// Describes a StageRecords of this stage: vertex 0, fragment 4, compute 5 ...
const zcc::MetadataDescriptor *getStageTree(uint32_t Stage);

/// Describes the PAVONA_SO_DATA of the stage whose outputs are captured.
const zcc::MetadataDescriptor *getCaptureTree();

/// The selector by which a driver asks for a stage of its program.
uint32_t getStageSelector(uint32_t Stage);

/// The names of a StageRecords' inputs and outputs in the object. All are vectors of four.
std::string getPlaceName(uint32_t VirtualRegister);

/// An object that says what the records say. Memory must still be where the handles say. A stage
/// FeedsMemory when a tessellation control or geometry shader follows.
ShaderObject makeObject(const StageRecords &Records, uint32_t Stage, uint32_t ChipId,
                        bool HasWideAddresses, bool FeedsMemory = false);

/// Compares what the driver is told about a shader with what its words do, and with the registers
/// that it has for it, if there is a limit. Returns what is wrong.
std::vector<std::string> checkRecords(const StageRecords &Records, uint32_t Stage,
                                      const ShaderObject &Object, unsigned AvailableRegisters);

} // namespace zgpu::execution

#endif
