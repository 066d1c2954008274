//===- scene.h - What a driver has written about a scene ------------------===//
//
// A descriptor leads to the top tree, whose leaves are instances. Each instance has a
// record of 128 bytes, which leads to a tree of triangles and boxes.
//
//===----------------------------------------------------------------------===//

#pragma once

#include "memory.h"

/// Descriptor of an acceleration structure.
struct ASharp {
  uint word0, word4;
  ushort instanceStride; ///< in words
  ushort half10;
  uint word12;
  uint instances[2], root[2];
  uint words32[2];
};

struct InstanceDesc {
  float worldToObject[12], objectToWorld[12]; ///< rows of four
  uint root[2];
  uint customIndex, recordOffset;
  uchar flags, mask, primitiveBits, geometryBits; ///< widths of the numbers in a leaf's first word
  float deltaRoot[3];                             ///< how far the driver has shifted all positions
};
typedef const __global struct InstanceDesc *Instance;

enum {
  // Bytes of a descriptor.
  StrideAt = 8,
  InstancesAt = 16,
  RootAt = 24,
  // Bytes of an instance that are the same in both layouts.
  DeltaRootAt = 116,
  InstanceSize = 128,
  // Flags of an instance.
  CullDisable = 1,
  FlipFacing = 2,
  ForceOpaque = 4,
  ForceNoOpaque = 8
};

// Bytes of an instance that the second layout has elsewhere.
#define TO_WORLD_AT (IS_REORDERED ? 64 : 48)
#define BOTTOM_AT (IS_REORDERED ? 48 : 96)
#define CUSTOM_INDEX_AT (IS_REORDERED ? 60 : 104)
#define RECORD_OFFSET_AT (IS_REORDERED ? 112 : 108)
#define FLAGS_AT (IS_REORDERED ? 56 : 112) // and mask, and the two widths

uint umul24(uint a, uint b) __asm__("llvm.zgpu.umul24.i32");

/// Bytes between two instances of a structure.
static uint getInstanceStride(ulong structure) {
  return HAS_OWN_STRIDE ? (WORD(structure + StrideAt) & 0xFFFF) * 4 : InstanceSize;
}

Instance getPhysicalInstanceDesc(ulong base, uint index, ushort stride) {
  return (Instance)toPointer(base + umul24(index, HAS_OWN_STRIDE ? stride * 4u : InstanceSize));
}

Instance getPhysicalInstanceDescASharp(ulong structure, uint index) {
  return getPhysicalInstanceDesc(loadAddress(structure + InstancesAt), index,
                                 WORD(structure + StrideAt));
}

#define FIELD(instance, at, type)                                                                  \
  (*(const __global type *)((const __global char *)(instance) + (at)))

void getInstanceTransform__Physical(float4 *rows, Instance instance, bool isWorldToObject) {
  uint at = isWorldToObject ? 0 : TO_WORLD_AT;
#pragma unroll
  for (uint row = 0; row < 3; ++row)
    rows[row] = FIELD(instance, at + 16 * row, float4);
}
void getInstanceWorldToObjectTransform__Physical(float4 *rows, Instance instance) {
  getInstanceTransform__Physical(rows, instance, true);
}
void getInstanceObjectToWorldTransform__Physical(float4 *rows, Instance instance) {
  getInstanceTransform__Physical(rows, instance, false);
}
float3 getDeltaRootAABB__Physical(Instance instance) {
  float3 delta;
  delta.x = FIELD(instance, DeltaRootAt, float);
  delta.y = FIELD(instance, DeltaRootAt + 4, float);
  delta.z = FIELD(instance, DeltaRootAt + 8, float);
  return delta;
}
uint getInstanceCustomIndex__Physical(Instance instance) {
  return FIELD(instance, CUSTOM_INDEX_AT, uint);
}
uint getInstanceShaderBindingTableRecordOffset__Physical(Instance instance) {
  return FIELD(instance, RECORD_OFFSET_AT, uint);
}
uint getInstanceMask__Physical(Instance instance) { return FIELD(instance, FLAGS_AT + 1, uchar); }
uint getInstancePrimBitCount__Physical(Instance instance) {
  return FIELD(instance, FLAGS_AT + 2, uchar);
}
uint getInstanceGeomBitCount__Physical(Instance instance) {
  return FIELD(instance, FLAGS_AT + 3, uchar);
}

//===----------------------------------------------------------------------===//
// Structures of which only their place in a descriptor set is known
//===----------------------------------------------------------------------===//

typedef uint uint1 __attribute__((ext_vector_type(1)));
uint1 loadWord(uint kind, uint set, uint slot,
               uint2 place) __asm__("llvm.zgpu.load.uav.v1i32.v2i32");
uint2 loadPair(uint kind, uint set, uint slot,
               uint2 place) __asm__("llvm.zgpu.load.uav.v2i32.v2i32");
uint3 loadThree(uint kind, uint set, uint slot,
                uint2 place) __asm__("llvm.zgpu.load.uav.v3i32.v2i32");
uint4 loadRow(uint kind, uint set, uint slot,
              uint2 place) __asm__("llvm.zgpu.load.uav.v4i32.v2i32");

enum { ElementAndWord = 21 }; // a buffer of structures, found by its descriptor

/// An instruction names its set. Where the shader chooses one, each has its own.
#define FROM_SET(type, load, set, slot, instance, at)                                              \
  type value = 0;                                                                                  \
  uint2 place = (uint2)(instance, (at) / 4);                                                       \
  switch (set) {                                                                                   \
  case 0:                                                                                          \
    value = load(ElementAndWord, 0, slot, place);                                                  \
    break;                                                                                         \
  case 1:                                                                                          \
    value = load(ElementAndWord, 1, slot, place);                                                  \
    break;                                                                                         \
  case 2:                                                                                          \
    value = load(ElementAndWord, 2, slot, place);                                                  \
    break;                                                                                         \
  case 3:                                                                                          \
    value = load(ElementAndWord, 3, slot, place);                                                  \
    break;                                                                                         \
  case 4:                                                                                          \
    value = load(ElementAndWord, 4, slot, place);                                                  \
    break;                                                                                         \
  case 5:                                                                                          \
    value = load(ElementAndWord, 5, slot, place);                                                  \
    break;                                                                                         \
  case 6:                                                                                          \
    value = load(ElementAndWord, 6, slot, place);                                                  \
    break;                                                                                         \
  case 7:                                                                                          \
    value = load(ElementAndWord, 7, slot, place);                                                  \
    break;                                                                                         \
  }                                                                                                \
  return value

SHARED static uint1 loadWordOf(uint set, uint slot, uint instance, uint at) {
  FROM_SET(uint1, loadWord, set, slot, instance, at);
}
SHARED static uint2 loadPairOf(uint set, uint slot, uint instance, uint at) {
  FROM_SET(uint2, loadPair, set, slot, instance, at);
}
SHARED static uint3 loadThreeOf(uint set, uint slot, uint instance, uint at) {
  FROM_SET(uint3, loadThree, set, slot, instance, at);
}
SHARED static uint4 loadRowOf(uint set, uint slot, uint instance, uint at) {
  FROM_SET(uint4, loadRow, set, slot, instance, at);
}

/// Handles of such structures have this bit, and the set below it. Without it they are the upper
/// half of an address.
enum { IsSet = 0x80000000u };

/// Word 12 stands for the transform to the world, wherever that is.
void getInstanceTransform__Logical(float4 *rows, uint instance, uint word, uint set, uint slot) {
  if (!(set & IsSet)) {
    getInstanceTransform__Physical(rows, getPhysicalInstanceDescASharp(join(slot, set), instance),
                                   word == 0);
    return;
  }
  uint at = word == 0 ? 0 : TO_WORLD_AT;
#pragma unroll
  for (uint row = 0; row < 3; ++row)
    rows[row] = __builtin_astype(loadRowOf(set & 7, slot, instance, at + 16 * row), float4);
}

float3 getDeltaRootAABB__Logical(uint instance, uint set, uint slot) {
  if (!(set & IsSet))
    return getDeltaRootAABB__Physical(getPhysicalInstanceDescASharp(join(slot, set), instance));
  return __builtin_astype(loadThreeOf(set & 7, slot, instance, DeltaRootAt), float3);
}
float3 getDeltaRootAABB(uint instance, uint set, uint slot) {
  return getDeltaRootAABB__Logical(instance, set, slot);
}
