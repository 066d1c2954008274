// How a driver asks what the compiler found out about a shader.
//
// A request is a tree of descriptors. It says which structures the driver wants, and where they go
// in a record of its own:
//
//   struct Program { Allocation block; ComputeShader *compute; };
//
//   0 to 39   the structure Allocation
//   40        pointer to a ComputeShader, made from the program's compute stage
//
// The compiler hands over one block: the record, and behind it everything that it points to.

#pragma once

#include "Contract.h"

namespace zcc {

// ---- Requests ----

struct Descriptor {
  enum Type : uint64_t { End, Group, Structure, Array, List };
  uint64_t type;
  uint64_t size;
  const Descriptor *children; // a structure has its version here: u32 major, u32 minor
  uint64_t id;                // structures only
  uint64_t offset;            // in the record around it
  uint64_t selector;          // arrays: the program's stage; lists: which one
  uint64_t reserved[2];
  uint64_t isPointerArray;
};
static_assert(sizeof(Descriptor) == 72 && offsetof(Descriptor, isPointerArray) == 64);

inline Descriptor structure(uint64_t Id, uint64_t Major, uint64_t Minor, uint64_t Size) {
  const auto *Version = reinterpret_cast<const Descriptor *>(Major | Minor << 32);
  return {Descriptor::Structure, Size, Version, Id, 0, 0, {}, 0};
}
inline Descriptor group(uint64_t Offset, uint64_t Size, const Descriptor *Children) {
  return {Descriptor::Group, Size, Children, 0, Offset, 0, {}, 0};
}
// A pointer in the record, to elements of this size.
inline Descriptor array(uint64_t Offset, uint64_t Size, const Descriptor *Children,
                        uint64_t Stage = 0) {
  return {Descriptor::Array, Size, Children, 0, Offset, Stage, {}, 0};
}
inline Descriptor variables(uint64_t Offset, uint64_t Size, const Descriptor *Children,
                            uint64_t List) {
  return {Descriptor::List, Size, Children, 0, Offset, List, {}, 0};
}

// A member of a record, filled by a tree of its own.
#define ZCC_MEMBER(Record, Member, Tree)                                                           \
  group(offsetof(Record, Member), sizeof(Record::Member), Tree)

struct MetadataRequest {
  const Descriptor *tree;
  void *result; // address of a pointer, which gets the block's address
};
struct MetadataRequestList {
  const MetadataRequest *requests;
  uint32_t count;
};

// ---- Structures, as the compiler fills them ----

struct Allocation { // the block itself
  uint64_t handle;  // gives back the whole answer
  uint64_t size, staticSize, dynamicSize, paddingSize;
};
struct InfoLog { // the length doesn't count the 0 at the end
  uint64_t length;
  const char *text;
  uint64_t handle;
};
struct IRShader { // what becomes of a shader before the link
  uint32_t stage;
  const void *container;
  uint64_t containerSize;
  uint32_t languageVersion;
  const char *entryPoint;
  uint32_t signature;
  uint64_t handle;
};

struct DeviceMemory {
  uint64_t size, handle;
};
struct ShaderHandles { // the GPU starts at the first word of the code
  DeviceMemory code, immediateConstants, defaultConstants;
};
struct Registers {
  uint32_t full, half, scratchWords, flags;
};
struct Bitmask { // bit n: slot n
  uint64_t numWords;
  const uint32_t *words;
};
struct Textures {
  Bitmask used, fetched;
};
struct Buffers { // storage buffers and images
  Bitmask used, imagesRead, imagesWritten, withoutFormat, read, written;
};
struct ConstantRange { // to copy from a uniform buffer to constant registers; in units of 16 bytes
  uint32_t count, firstRegister, sourceSlot, sourceOffset;
};
struct ConstantRanges {
  uint64_t count;
  const ConstantRange *ranges;
  uint32_t fullyMappedSlots, neededRegisters;
};
struct Variable { // an attribute, varying or colour, and its registers
  uint32_t numRegs, numUsedRegs, components, firstRegister, isHalf, interpolation, location, stream;
  uint32_t varyingSlot, needsPrimitiveOrder, constantComponents, decoration;
};
struct Variables {
  uint64_t count;
  const Variable *variables;
};

// Of these we know an early version: the compiler leaves out the later fields.
struct VertexBuiltIns {
  uint32_t needs, instanceId, vertexId;
};
struct Position {
  uint32_t has, position, pointSize;
};
struct FragmentBuiltIns {
  uint32_t needs, fragCoord, samplePosition, zw, frontFacing;
};
struct Barycentrics {
  uint32_t used;
  uint64_t count;
  const uint32_t *registers;
};
struct Depth {
  uint32_t writes, depth, coverage, mode;
};
struct WorkGroup {
  uint32_t flags, sharedBytes, dimensions, size[3];
};
struct ComputeBuiltIns {
  uint32_t needs, localId, groupId, groupSize, groupOffset, localIndex;
};

// ---- Their numbers, versions and sizes ----

static_assert(sizeof(Allocation) == 40 && sizeof(InfoLog) == 24 && sizeof(IRShader) == 56 &&
              sizeof(ShaderHandles) == 48 && sizeof(Registers) == 16 && sizeof(Textures) == 32 &&
              sizeof(Buffers) == 96 && sizeof(ConstantRange) == 16 &&
              sizeof(ConstantRanges) == 24 && sizeof(Variable) == 48 && sizeof(Variables) == 16 &&
              sizeof(VertexBuiltIns) == 12 && sizeof(Position) == 12 &&
              sizeof(FragmentBuiltIns) == 20 && sizeof(Barycentrics) == 24 && sizeof(Depth) == 16 &&
              sizeof(WorkGroup) == 24 && sizeof(ComputeBuiltIns) == 24);

// clang-format off
//                                                          id  version bytes
inline const Descriptor AllocationTree[]        = {structure(  1, 1, 0, 40), {}};
inline const Descriptor RegistersTree[]         = {structure(  7, 1, 1, 16), {}};
inline const Descriptor UniformBuffersTree[]    = {structure(  8, 1, 0,  4), {}};
inline const Descriptor SamplersTree[]          = {structure(  9, 1, 0,  4), {}};
inline const Descriptor TexturesTree[]          = {structure( 10, 1, 1, 32), {}};
inline const Descriptor BuffersTree[]           = {structure( 11, 1, 3, 96), {}};
inline const Descriptor ConstantRangeTree[]     = {structure( 13, 1, 0, 16), {}};
inline const Descriptor ConstantRangesTree[]    = {structure( 14, 1, 1, 24), array(8, 16, ConstantRangeTree), {}};
inline const Descriptor ShaderHandlesTree[]     = {structure( 15, 1, 0, 48), {}};
inline const Descriptor VariableTree[]          = {structure( 16, 1, 4, 48), {}};
inline const Descriptor InputsTree[]            = {structure( 17, 1, 1, 16), array(8, 48, VariableTree), {}};
inline const Descriptor OutputsTree[]           = {structure( 18, 1, 1, 16), array(8, 48, VariableTree), {}};
inline const Descriptor PositionTree[]          = {structure( 19, 1, 1, 12), {}};
inline const Descriptor VertexBuiltInsTree[]    = {structure( 20, 1, 0, 12), {}};
inline const Descriptor FragmentBuiltInsTree[]  = {structure( 35, 1, 0, 20), {}};
inline const Descriptor BarycentricsTree[]      = {structure( 36, 1, 0, 24), {}};
inline const Descriptor DepthTree[]             = {structure( 37, 1, 0, 16), {}};
inline const Descriptor WorkGroupTree[]         = {structure( 41, 1, 0, 24), {}};
inline const Descriptor ComputeBuiltInsTree[]   = {structure( 51, 1, 1, 24), {}};
inline const Descriptor InfoLogTree[]           = {structure( 52, 1, 1, 24), {}};
inline const Descriptor ConstantRegistersTree[] = {structure( 79, 1, 0,  4), {}};
inline const Descriptor IRShaderTree[]          = {structure(114, 1, 1, 56), {}};
// clang-format on

// ---- The smallest useful answer for each stage ----
//
// Records are multiples of 8 bytes: what they point to follows right behind them, and has to be
// aligned.

struct Common {
  ShaderHandles handles;
  Registers registers;
  Textures textures;
  Buffers buffers;
  ConstantRanges constants;
  uint32_t uniformBuffers; // bit n: slot n
  uint32_t samplers;
  uint32_t constantRegisters;
  uint32_t padding;
};
static_assert(sizeof(Common) == 232);
inline const Descriptor CommonTree[] = {
    ZCC_MEMBER(Common, handles, ShaderHandlesTree),
    ZCC_MEMBER(Common, registers, RegistersTree),
    ZCC_MEMBER(Common, textures, TexturesTree),
    ZCC_MEMBER(Common, buffers, BuffersTree),
    ZCC_MEMBER(Common, constants, ConstantRangesTree),
    ZCC_MEMBER(Common, uniformBuffers, UniformBuffersTree),
    ZCC_MEMBER(Common, samplers, SamplersTree),
    ZCC_MEMBER(Common, constantRegisters, ConstantRegistersTree),
    {},
};

struct VertexShader {
  Common common;
  Variables attributes;
  VertexBuiltIns builtIns;
  Position position;
  Variables varyings;
};
static_assert(sizeof(VertexShader) == 288);
inline const Descriptor VertexTree[] = {
    ZCC_MEMBER(VertexShader, common, CommonTree),
    ZCC_MEMBER(VertexShader, attributes, InputsTree),
    ZCC_MEMBER(VertexShader, builtIns, VertexBuiltInsTree),
    ZCC_MEMBER(VertexShader, position, PositionTree),
    ZCC_MEMBER(VertexShader, varyings, OutputsTree),
    {},
};

struct FragmentShader {
  Common common;
  Variables varyings;
  Barycentrics barycentrics;
  FragmentBuiltIns builtIns;
  Depth depth;
  Variables colours;
};
static_assert(sizeof(FragmentShader) == 328);
inline const Descriptor FragmentTree[] = {
    ZCC_MEMBER(FragmentShader, common, CommonTree),
    ZCC_MEMBER(FragmentShader, varyings, InputsTree),
    ZCC_MEMBER(FragmentShader, barycentrics, BarycentricsTree),
    ZCC_MEMBER(FragmentShader, builtIns, FragmentBuiltInsTree),
    ZCC_MEMBER(FragmentShader, depth, DepthTree),
    ZCC_MEMBER(FragmentShader, colours, OutputsTree),
    {},
};

struct ComputeShader {
  Common common;
  WorkGroup workGroup;
  ComputeBuiltIns builtIns;
};
static_assert(sizeof(ComputeShader) == 280);
inline const Descriptor ComputeTree[] = {
    ZCC_MEMBER(ComputeShader, common, CommonTree),
    ZCC_MEMBER(ComputeShader, workGroup, WorkGroupTree),
    ZCC_MEMBER(ComputeShader, builtIns, ComputeBuiltInsTree),
    {},
};

// ---- A linked program of any kind ----

enum StageSelector : uint64_t { VertexStage = 17, FragmentStage = 22, ComputeStage = 23 };

struct Program {
  Allocation block;
  const VertexShader *vertex; // null: the program has no such stage
  const FragmentShader *fragment;
  const ComputeShader *compute;
};
inline const Descriptor ProgramTree[] = {
    ZCC_MEMBER(Program, block, AllocationTree),
    array(offsetof(Program, vertex), sizeof(VertexShader), VertexTree, VertexStage),
    array(offsetof(Program, fragment), sizeof(FragmentShader), FragmentTree, FragmentStage),
    array(offsetof(Program, compute), sizeof(ComputeShader), ComputeTree, ComputeStage),
    {},
};

} // namespace zcc
