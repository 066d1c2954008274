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
// **States.** A shader that waits for another ray is cut there, and each piece is a state, which
// runs as a compute shader of its own. Its code begins 8 * subStates[n].instructionOffset bytes
// behind that of the shader: only the whole lies at a multiple of 128 bytes. The driver numbers all
// states: 1 is the search for hits (EnablePerPipelineTraversal 1; a pipeline without it uses that
// of another one with DisablePipelineSpecialization 1), and those of a shader follow each other.
// Each state has a mailbox for the rays that wait for it. A ray on its way has a place below
// RayLaunch::places, which is its number there. The driver
//
//   1. runs the first state of the ray-generation shader for places fibers, with waitingRays 0,
//   2. takes a mailbox whose counter isn't 0: copies its rays to rayList, their number to
//      waitingRays, and 0 to the counter; then it runs that state for so many fibers, in
//      work-groups of PAVONA_SHADER_COLLECTION_DATA::localSizeX,
//   3. goes on with that until all counters are 0.
//
// Push constants lie in the GPU's shared constants, from the first one on: no record tells of them.
//
// A launch may have more rays than places. Nobody has to start the others: where a ray ends, the
// shader begins the next one, which then waits for the first state of the ray-generation shader.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_RAYLAUNCH_H
#define ZCC_RAYLAUNCH_H

#include "zcc/InputStructures.h"
#include "zcc/Metadata/Records.h"
#include <algorithm>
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

  uint64_t rayList; ///< address of the rays that run: 16 bits each; eight are read at a time
  uint32_t waitingRays, reserved0;
  /// Address of 32 bits for each state, from 0 on: which mailbox it has. No two states share one.
  uint64_t mailboxNumbers;
  uint64_t finishedRays; ///< address of how many have ended: 32 bits, 0 at the start
  uint64_t rays;         ///< address of the rays: PAVONA_SHADER_COLLECTION_DATA::rayDataSize each
  uint64_t stacks;       ///< address of their stacks
  uint32_t reserved1[2];
  uint32_t mailboxBytes; ///< of each: 2 * places
  uint32_t stackBytes;   ///< of each: see getStackBytes
  uint32_t reserved2;
  uint32_t size[3];   ///< width, height and depth of the launch
  uint64_t counters;  ///< address of how many rays each mailbox has: 32 bits each, 0 at the start
  uint64_t mailboxes; ///< address of the first one
  uint32_t numRays;   ///< width * height * depth, or those of this part of the launch
  uint32_t firstRay;  ///< 0, or where this part begins
  uint32_t places;    ///< rays that can be on their way at a time; at most 65536
  uint32_t reserved3;
};
static_assert(sizeof(RayLaunch) == 208);

/// What the stack of a ray needs when shaders trace rays MaxDepth deep (what the application gives
/// as maxPipelineRayRecursionDepth) and callable shaders call one another MaxCalls deep.
inline uint32_t getStackBytes(const metadata::PAVONA_SHADER_COLLECTION_SHADER_LIST &Shaders,
                              uint32_t MaxDepth, uint32_t MaxCalls = 2) {
  auto GetLargest = [&](uint32_t Kind) {
    uint32_t Bytes = 0;
    for (uint32_t I = 0; I != Shaders.numShaders; ++I)
      if (Shaders.shaders[I].shaderType == Kind)
        Bytes = std::max(Bytes, Shaders.shaders[I].stackSize);
    return Bytes;
  };
  return GetLargest(RayStageKind::RayGeneration) +
         MaxDepth * std::max(GetLargest(RayStageKind::ClosestHit), GetLargest(RayStageKind::Miss)) +
         GetLargest(RayStageKind::Intersection) + GetLargest(RayStageKind::AnyHit) +
         MaxCalls * GetLargest(RayStageKind::Callable);
}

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
