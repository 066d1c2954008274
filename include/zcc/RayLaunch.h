//===- RayLaunch.h - What a launch of rays needs ---------------------------===//
//
// A ray pipeline reads from constant registers where everything is, and finds its shaders in
// tables. RayLaunch has these registers, and RayLaunchBuffers tells the compiler where they begin:
//
//   const RayLaunchBuffers Buffers(FirstComponent);
//   const StructuredOptionRef Reference = {0, &Buffers.list, 1};
//   {CompileOption::HardwareBufferList, 0, uint64_t(&Reference)}                 // in a request
//
// The answer is PAVONA_SHADER_COLLECTION_SHADER_LIST, with the shaders in the order of the request
// and the search for hits behind them. There are two ways to launch rays.
//
// **One compute shader for the whole pipeline**, with EnableRPInlining and
// EnableRayPipelineComputeUberShader 1, when hit and miss shaders are small enough. It's in
// SelectWholePipelines, for 8 x 8 rays a work-group, and reads the shader tables and the launch's
// size.
//
// **States.** A shader that waits for another ray is cut there, and each piece is a state:
// subStates[n] begins with instruction instructionOffset of the shader's code. The driver numbers
// all states: 1 is the search for hits (EnablePerPipelineTraversal 1; a pipeline without it uses
// that of another one), and those of a shader follow each other. A ray has a number below
// RayLaunch::places, and waits in the mailbox of its next state. The driver
//
//   1. runs the first state of the ray-generation shader for places fibers, with waitingRays 0,
//   2. takes a mailbox whose counter isn't 0: copies its rays to rayList, their number to
//      waitingRays, and 0 to the counter; then it runs that state for so many fibers, in
//      work-groups of PAVONA_SHADER_COLLECTION_DATA::localSizeX,
//   3. goes on with that until all counters are 0.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_RAYLAUNCH_H
#define ZCC_RAYLAUNCH_H

#include "zcc/InputStructures.h"
#include <iterator>

namespace zcc {

/// Shaders, each with a record of recordBytes.
struct ShaderTable {
  uint64_t address;
  uint64_t recordBytes; ///< ShaderRecord and the application's data; a multiple of 32
  uint64_t bytes;
};

/// What a table says of a shader. 32 bytes, and behind them what the application wants to tell it.
struct ShaderRecord {
  /// The number of its first state; 0 for none. Hit groups have closest hit, any hit and
  /// intersection, and all others only the first one.
  uint32_t shaders[3];
  uint32_t reserved[5];

  /// For a shader without states (numSubStates), which has become a part of others.
  static constexpr uint32_t getInlined(uint32_t fixedSubstateID) {
    return 0xFFFFFC00 | fixedSubstateID;
  }
};
static_assert(sizeof(ShaderRecord) == 32);

/// 52 components of constant registers. Addresses have 32 bits without Use64BitAddr. A compute
/// shader for the whole pipeline needs only the tables and the size.
struct RayLaunch {
  ShaderTable rayGeneration; ///< with one record
  ShaderTable miss, hitGroups, callable;

  uint64_t rayList; ///< address of the rays that run: 16 bits each
  uint32_t waitingRays, reserved0;
  uint64_t mailboxNumbers; ///< address of the mailbox of each state: 32 bits each
  uint64_t finishedRays;   ///< address of their number: 32 bits, 0 at the start
  uint64_t rays;           ///< address of the rays: PAVONA_SHADER_COLLECTION_DATA::rayDataSize each
  uint64_t stacks;         ///< address of their stacks
  uint32_t reserved1[2];
  uint32_t mailboxBytes; ///< of each: 2 * places
  uint32_t stackBytes;   ///< of each: stackSize of all shaders that wait for one another, together
  uint32_t reserved2;
  uint32_t size[3];   ///< width, height and depth of the launch
  uint64_t counters;  ///< address of the rays in each mailbox: 32 bits each, 0 at the start
  uint64_t mailboxes; ///< address of the first one
  uint32_t numRays;   ///< width * height * depth
  uint32_t firstRay;  ///< 0, or where this part of the launch begins
  uint32_t places;    ///< rays that can be on their way at a time; at most 65536
  uint32_t reserved3;
};
static_assert(sizeof(RayLaunch) == 208);

/// Where a RayLaunch is, for the option HardwareBufferList.
struct RayLaunchBuffers {
  /// In components of constant registers.
  explicit RayLaunchBuffers(uint32_t First) {
    constexpr struct {
      uint32_t type;
      size_t begin;
    } Parts[] = {{BufferType::RTRayGenTable, offsetof(RayLaunch, rayGeneration)},
                 {BufferType::RTMissTable, offsetof(RayLaunch, miss)},
                 {BufferType::RTHitGroupTable, offsetof(RayLaunch, hitGroups)},
                 {BufferType::RTCallableTable, offsetof(RayLaunch, callable)},
                 {BufferType::RTRayList, offsetof(RayLaunch, rayList)},
                 {BufferType::RTContextState, offsetof(RayLaunch, mailboxNumbers)},
                 {BufferType::RTRayMemory, offsetof(RayLaunch, rays)},
                 {BufferType::RTPipelineState, offsetof(RayLaunch, reserved1)},
                 {BufferType::RTDispatchState, offsetof(RayLaunch, reserved2)},
                 {BufferType::RTMailboxState, offsetof(RayLaunch, counters)},
                 {BufferType::RTRayGenState, offsetof(RayLaunch, numRays)},
                 {0, sizeof(RayLaunch)}}; // each ends where the next one begins
    constexpr uint32_t Component = sizeof(uint32_t);
    for (; list.numBuffers != std::size(buffers); ++list.numBuffers) {
      const auto *Part = &Parts[list.numBuffers];
      input::HARDWARE_BUFFER_DESC &Buffer = buffers[list.numBuffers];
      Buffer.bufferType = Part->type;
      Buffer.bufferLocation = BufferLocation::ConstantRegs;
      Buffer.bufferOffset = First + Part->begin / Component;
      Buffer.bufferSize = (Part[1].begin - Part->begin) / Component;
    }
    list.buffers = buffers;
  }
  RayLaunchBuffers(const RayLaunchBuffers &) = delete;

  input::HARDWARE_BUFFER_DESC buffers[11];
  input::HARDWARE_BUFFER_LIST list;
};

//===----------------------------------------------------------------------===//
// Acceleration structures
//===----------------------------------------------------------------------===//

/// What the descriptor of an acceleration structure leads to, which is made like that of a storage
/// buffer. Trees are made of the GPU's nodes; the leaves of the top one are instances.
struct SceneHead {
  uint32_t reserved0[2];
  uint16_t instanceStride; ///< in words; read with EnableDriverControledASharpInstDescSize, else 32
  uint16_t reserved1[3];
  uint64_t instances; ///< address of the first SceneInstance
  uint64_t root;      ///< address of the top tree
};

struct SceneInstance {
  enum Flags : uint8_t { ShowsBacks = 1, HasFlippedFaces = 2, IsOpaque = 4, IsNotOpaque = 8 };

  float worldToObject[3][4], objectToWorld[3][4]; ///< rows
  uint64_t root;                                  ///< address of its tree
  uint32_t customIndex;
  uint32_t firstHitGroup;
  uint8_t flags, mask;
  uint8_t primitiveBits, geometryBits; ///< how a leaf packs the numbers of both
  float shift[3];                      ///< of its positions, with EnableBlasObjShift
};
static_assert(sizeof(SceneInstance) == 128);

} // namespace zcc

#endif
