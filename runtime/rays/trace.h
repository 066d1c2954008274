//===- trace.h - What a pipeline's trace does on top of a search -----------===//
//
// It finds the hit and the shader that goes on. Where another shader must judge a candidate, it
// writes down what that one needs, and itself; then the search goes on in another wave.
//
//===----------------------------------------------------------------------===//

#pragma once

#include "query.h"

/// What an inline trace leaves for the shaders behind it.
struct TraceRayInlineStorage {
  uint primitive, customIndex, instance, geometry, flags, hitKind, hitGroup, status;
  float t;
  float2 attributes, candidateAttributes;
  char *payload;
  uint2 node;
  uint state;
};

/// How a ray is packed that waits for its turn.
struct TraceRayPackedData {
  uint word; ///< miss index, mask, offset and stride of hit groups
  ushort rayFlags;
};
void setMissIndex(struct TraceRayPackedData *data, uint index) {
  data->word = (data->word & ~0xFFFFu) | (index & 0xFFFF);
}
void setCullMask(struct TraceRayPackedData *data, uint mask) {
  data->word = (data->word & ~0xFF0000u) | (mask & 0xFF) << 16;
}
void setHgOffset(struct TraceRayPackedData *data, uint offset) {
  data->word = (data->word & ~0xF000000u) | (offset & 15) << 24;
}
void setHgStride(struct TraceRayPackedData *data, uint stride) {
  data->word = (data->word & ~0xF0000000u) | (stride & 15) << 28;
}
void setRayFlags(struct TraceRayPackedData *data, uint flags) { data->rayFlags = flags; }

uint2 getBase(uint kind, uint set, uint slot) __asm__("llvm.zgpu.get.resbase");

/// The tree of a structure that only has a place. The instruction names its set.
SHARED ulong loadBVHBaseAddr(uint set, uint slot) {
  enum { Buffer = 1 };
  uint2 base = 0;
  switch (set) {
  case 0:
    base = getBase(Buffer, 0, slot);
    break;
  case 1:
    base = getBase(Buffer, 1, slot);
    break;
  case 2:
    base = getBase(Buffer, 2, slot);
    break;
  case 3:
    base = getBase(Buffer, 3, slot);
    break;
  case 4:
    base = getBase(Buffer, 4, slot);
    break;
  case 5:
    base = getBase(Buffer, 5, slot);
    break;
  case 6:
    base = getBase(Buffer, 6, slot);
    break;
  case 7:
    base = getBase(Buffer, 7, slot);
    break;
  }
  return join(base.x, base.y);
}

//===----------------------------------------------------------------------===//
// What is only known of a pipeline as a whole
//===----------------------------------------------------------------------===//

extern __constant uchar gDummyPipelineInfo;

REPLACED bool pipelineHasNonOpaqueGeometry(void) { return gDummyPipelineInfo != 0; }
REPLACED bool pipelineHasProceduralGeometry(void) { return gDummyPipelineInfo != 0; }
REPLACED bool pipelineHasNonProceduralGeometry(void) { return gDummyPipelineInfo != 0; }
/// The shader of a record in the driver's table, 0 when it has none. Kind 0 closest hit, 1 any hit,
/// 2 intersection.
REPLACED uint getHitGrpShaderId(uint record, ulong base, uint kind) {
  return (uint)base + record + 4 * kind;
}
REPLACED uint getMissShaderId(uint index, ulong base) { return (uint)base + index; }
/// Where nobody trusts the shaders, the first record takes the place of those that a table lacks.
PURE uint limitHitRecord(uint index);
PURE uint limitMissRecord(uint index);
PURE uint limitCallableRecord(uint index);
REPLACED bool getIsPhysicalFromASharp(ulong handle) { return !(handle >> 63); }
REPLACED uint useIndirectASharp(ulong handle) { return (uint)handle; }
REPLACED uint noteSpecialization(uint index) { return index; }

uint getNextShaderIDFromStack(ulong frame);
uint frameOffset(uint ray);
uint dummyRayId(void);
bool isInlinedSubstate(uint shader, uint kind);
uint processInlinedMiss(uint shader, uint recordOffset, char *payload);
uint processInlinedClosestHitOpaqueTri(uint shader, uint recordOffset, float2 attributes,
                                       char *payload, bool traces);

//===----------------------------------------------------------------------===//
// The ray's record
//===----------------------------------------------------------------------===//

enum {
  ClosestHitKind = 0,
  AnyHitKind = 1,
  IntersectionKind = 2,
  ClosestHitStage = 9,
  MissStage = 2,
  FrontFaceHit = 254, ///< what a triangle is reported as; its back is one more
  // The first output word: the unit's answer, and what became of the last candidate.
  Resumed = 0x20000,
  Confirmed = 0x40000,
  FromBefore = 3, ///< a committed hit whose numbers must be read again
  // Bytes from the output words on.
  StateAt = 24,
  HasHitAt = 68,
  NodeAt = 72,
  CommittedKindAt = 76,
};

/// The numbers of a hit.
struct HitNumbers {
  ulong tree;
  uint primitive, geometry, customIndex, group;
};

static struct HitNumbers getNumbers(const RayQuery *q, const struct Hit *hit, uint offset,
                                    uint stride) {
  struct HitNumbers n;
  n.tree = loadBottomTree(q, hit->instance);
  n.primitive = getPrimitive(q, hit);
  n.geometry = getGeometry(q, hit);
  n.customIndex = loadInstanceWord(q, hit->instance, CUSTOM_INDEX_AT);
  n.group = limitHitRecord(stride * n.geometry +
                           loadInstanceWord(q, hit->instance, RECORD_OFFSET_AT) + offset);
  return n;
}

static uint getTriangleKind(const struct Hit *hit) {
  return FrontFaceHit + ((hit->flags & IsBack) != 0);
}

static void storeHit(ulong info, const struct Hit *hit) {
  FLOAT(info) = hit->t;
  WORD(info + 4) = hit->instance;
  WORD(info + 8) = hit->node;
}

static void storeNumbers(ulong words, const struct HitNumbers *n, uint node) {
  WORD(words + 4) = n->primitive;
  WORD(words + 8) = n->customIndex;
  WORD(words + 12) = n->geometry;
  WORD(words + 16) = (uint)n->tree;
  WORD(words + 20) = (uint)(n->tree >> 32);
  WORD(words + NodeAt) = node;
}

static void storeTrail(ulong at, Trail trail) {
  WORD(at) = trail.x;
  WORD(at + 4) = trail.y;
  WORD(at + 8) = trail.z;
  WORD(at + 12) = trail.w;
}
static Trail loadTrail(ulong at) {
  return (Trail)(WORD(at), WORD(at + 4), WORD(at + 8), WORD(at + 12));
}

static void storeState(ulong words, const RayQuery *q) {
  const ulong state = words + StateAt;
  WORD(state) = q->isInside;
  WORD(state + 4) = q->instance;
  WORD(state + 8) = q->topLevel;
  storeTrail(state + 12, q->isInside ? q->topTrail : q->trail);
  storeTrail(state + 28, q->trail);
  WORD(words + HasHitAt) = q->committedStatus != 0;
}

static void loadState(ulong words, ulong committed, RayQuery *q) {
  const ulong state = words + StateAt;
  q->committedStatus = WORD(words) & Confirmed || WORD(words + HasHitAt) & 1 ? FromBefore : 0;
  q->committed.t = FLOAT(committed);
  q->committed.instance = WORD(committed + 4);
  q->committed.node = WORD(committed + 8);
  q->topLevel = WORD(state + 8);
  q->topTrail = loadTrail(state + 12);
  q->trail = loadTrail(state + 28);
  useTopTree(q);
  if (WORD(state))
    useInstance(q, WORD(state + 4));
}

//===----------------------------------------------------------------------===//
// The trace
//===----------------------------------------------------------------------===//

#define TRACE_PARAMETERS                                                                           \
  ulong structure, uint flags, uint mask, const struct RayDesc *desc, uint hitOffset,              \
      uint hitStride, ulong hitTable, uint hitTableStride, uint missIndex, ulong missTable,        \
      uint missTableStride, ulong words, ulong floats, ulong attributes, ulong hitKind,            \
      ulong committed, ulong current, ulong hitGroup
#define TRACE_ARGUMENTS                                                                            \
  structure, flags, mask, desc, hitOffset, hitStride, hitTable, hitTableStride, missIndex,         \
      missTable, missTableStride, words, floats, attributes, hitKind, committed, current, hitGroup

/// Gives the shader that goes on. What it needs is in the storage of an inline trace, and else at
/// the seven addresses.
SHARED static uint traceRay(uint specialization, bool mayResume, TRACE_PARAMETERS, bool isInline,
                            struct TraceRayInlineStorage *storage) {
  specialization = noteSpecialization(specialization);
  const uint left = specialization == 1 ? SkipTriangles : specialization == 2 ? SkipBoxes : 0;
  const uint low = (uint)structure, high = (uint)(structure >> 32);
  const bool isPhysical = useIndirectASharp(structure) || getIsPhysicalFromASharp(structure);
  const ulong root = isPhysical ? loadAddress(structure + RootAt) : loadBVHBaseAddr(high & 7, low);
  RayQuery q;
  // Where the shader contradicts itself, what the pipeline leaves out still counts.
  begin(&q, (uint2)((uint)root, (uint)(root >> 32)), flags | left,
        dropContradictions(flags & ~left) | left, mask, desc, high & 7, low, (uint2)(low, high),
        isPhysical);

  const bool hasJudges = pipelineHasNonOpaqueGeometry() || pipelineHasProceduralGeometry();
  uint kind = 0; ///< of the committed hit
  if (mayResume && !isInline && hasJudges && WORD(words) & Resumed) {
    loadState(words, committed, &q);
    kind = WORD(words + CommittedKindAt);
  }

  while (mayResume ? findCandidate__RT(&q) : findCandidate__RT_TTU(&q)) {
    const struct Hit *hit = &q.candidate;
    const bool isBox = (hit->flags & IsBox) != 0;
    const struct HitNumbers numbers = getNumbers(&q, hit, hitOffset, hitStride);
    const uint shader =
        hasJudges ? getHitGrpShaderId(numbers.group, hitTable + numbers.group * hitTableStride,
                                      isBox ? IntersectionKind : AnyHitKind)
                  : 0;
    if (!shader) {
      if (!isBox)
        commit(&q, 1);
      continue;
    }
    // The search goes on when that shader has judged.
    if (q.committedStatus == 1) {
      storeHit(committed, &q.committed);
      FLOAT(attributes) = q.committed.u;
      FLOAT(attributes + 4) = q.committed.v;
      kind = getTriangleKind(&q.committed);
    }
    WORD(words + CommittedKindAt) = kind;
    storeHit(current, hit);
    storeNumbers(words, &numbers, hit->node);
    WORD(hitGroup) = numbers.group;
    if (!isBox) {
      const ulong candidateAttributes = attributes + (specialization == 2 ? 8 : 32);
      WORD(hitKind) = getTriangleKind(hit);
      FLOAT(candidateAttributes) = hit->u;
      FLOAT(candidateAttributes + 4) = hit->v;
    }
    const float3 origin = toObject(&q, 0, q.world.origin.xyz, 1);
    const float3 direction = toObject(&q, 0, q.world.direction.xyz, 0);
    FLOAT(floats) = origin.x;
    FLOAT(floats + 4) = origin.y;
    FLOAT(floats + 8) = origin.z;
    FLOAT(floats + 12) = direction.x;
    FLOAT(floats + 16) = direction.y;
    FLOAT(floats + 20) = direction.z;
    WORD(words) = hit->flags & 0x1FFF;
    storeState(words, &q);
    return shader;
  }

  char *payload = isInline ? storage->payload : 0;
  uint shader = 0;
  if (!q.committedStatus) {
    missIndex = limitMissRecord(missIndex);
    const uint record = missIndex * missTableStride;
    shader = getMissShaderId(missIndex, missTable + record);
    if (isInlinedSubstate(shader, MissStage))
      shader = processInlinedMiss(shader, record, payload);
  } else if (!(flags & SkipClosestHit)) {
    struct Hit *hit = &q.committed;
    if (q.committedStatus == FromBefore)
      hit->word =
          WORD(loadBottomTree(&q, hit->instance) + (ulong)(hit->node & 0x1FFFFFFF) * NodeSize);
    else
      kind = getTriangleKind(hit);
    const struct HitNumbers numbers = getNumbers(&q, hit, hitOffset, hitStride);
    // An earlier wave has left those of its hit in the record.
    const float2 barycentrics = q.committedStatus == FromBefore
                                    ? (float2)(FLOAT(attributes), FLOAT(attributes + 4))
                                    : (float2)(hit->u, hit->v);
    if (isInline) {
      storage->primitive = numbers.primitive;
      storage->customIndex = numbers.customIndex;
      storage->instance = hit->instance;
      storage->geometry = numbers.geometry;
      storage->hitKind = kind;
      storage->hitGroup = numbers.group;
      storage->t = hit->t;
      storage->attributes = barycentrics;
      storage->node = (uint2)(hit->node, 0);
    } else {
      storeHit(committed, hit);
      storeNumbers(words, &numbers, hit->node);
      WORD(hitKind) = kind;
      WORD(hitGroup) = numbers.group;
      if (q.committedStatus != FromBefore) {
        FLOAT(attributes) = barycentrics.x;
        FLOAT(attributes + 4) = barycentrics.y;
      }
    }
    const uint record = numbers.group * hitTableStride;
    shader = getHitGrpShaderId(numbers.group, hitTable + record, ClosestHitKind);
    if (isInlinedSubstate(shader, ClosestHitStage))
      shader = processInlinedClosestHitOpaqueTri(shader, record, barycentrics, payload, true);
  }
  return shader || isInline ? shader : getNextShaderIDFromStack(frameOffset(dummyRayId()));
}

SHARED uint TraceRayImpl(uint specialization, uint ray, TRACE_PARAMETERS, bool isInline,
                         struct TraceRayInlineStorage *storage) {
  return traceRay(specialization, true, TRACE_ARGUMENTS, isInline, storage);
}
/// For pipelines in which no shader judges candidates.
SHARED uint TraceRayImpl__TTU_NoResume(uint specialization, uint ray, TRACE_PARAMETERS,
                                       bool isInline, struct TraceRayInlineStorage *storage) {
  return traceRay(specialization, false, TRACE_ARGUMENTS, isInline, storage);
}

uint TraceRayNoneImpl(uint unused, TRACE_PARAMETERS) {
  return TraceRayImpl(0, 0, TRACE_ARGUMENTS, false, 0);
}
uint TraceRayCullTriImpl(uint unused, TRACE_PARAMETERS) {
  return TraceRayImpl(1, 0, TRACE_ARGUMENTS, false, 0);
}
uint TraceRayCullProcImpl(uint unused, TRACE_PARAMETERS) {
  return TraceRayImpl(2, 0, TRACE_ARGUMENTS, false, 0);
}
