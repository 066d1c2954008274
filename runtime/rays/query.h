//===- query.h - A ray's way through a scene ------------------------------===//
//
// The ray unit looks at one node of a tree. Here is what leads it from node to node:
//
//   proceed: look at a node
//              inner     go on with its first child that the ray meets
//              instance  go on in its tree, with the ray as the instance sees it
//              opaque triangle   the nearest hit so far
//              another candidate the shader decides
//
// There is no stack. For each level four bits say which children are still to be visited, and a
// search that went on elsewhere comes back from the root along them. So 48 bytes are all that a
// search must know, also when another shader runs in between.
//
//===----------------------------------------------------------------------===//

#pragma once

#include "scene.h"

uint8 lookAt(const __global char *tree, uint node, float8 ray,
             uint flagsAndMasks) __asm__("llvm.zgpu.rtu.p1i8");
/// Tree and node, ray, flags, and where the way through the tree is kept: at 0 nowhere. Gives the
/// same with the leaf's node, and then the first word that lookAt gives for it.
uint16 findLeaf(uint3 start, uint4 origin, uint4 direction, uint flagsAndMasks, uint low, uint high,
                uint level) __asm__("llvm.zgpu.ttu");

enum {
  // Flags of a ray.
  Opaque = 1,
  NoOpaque = 2,
  EndAtFirst = 4,
  SkipClosestHit = 8,
  CullBack = 16,
  CullFront = 32,
  CullOpaque = 64,
  CullNoOpaque = 128,
  SkipTriangles = 256,
  SkipBoxes = 512,
  // The first word that the unit answers. Bits 4 to 7 are the children that the ray meets.
  IsInstance = 0x100,
  IsResult = 0x200,
  IsNotOpaque = 0x400,
  IsBox = 0x800,
  IsBack = 0x1000,
  PackedInstance = 0x80000000u,
  NodeSize = 64,
  CornersAt = 4, ///< of a triangle, in its node
};

struct RayDesc {
  float4 origin, direction; ///< with tMin and tMax
};

/// The children that are still to be visited: a word for eight levels, four bits for each.
typedef uint4 Trail;

/// The search's place in the trees. This is also how a ray's record keeps it.
struct stackState_RT_ {
  uint inside, instance;  ///< whether the ray is in an instance, and in which one
  ushort topLevel, spare; ///< how deep the instance's leaf lies
  uint top[4], bottom[4];
  ushort hasHit, spare2;
};

struct Hit {
  float t, u, v;
  uint word, node, instance; ///< the node's first word, and where it is
  uint flags;                ///< the unit's first word, turned with the instance
};

struct rayQuery_rt_ {
  struct RayDesc ray, world; ///< as the present tree sees it, and as the shader has given it
  ulong tree, topTree;
  ulong instances;
  uint instanceStride;
  uint set, slot; ///< of a structure that has no address
  uint isPhysical, isDone, isInside;
  uint flags, usedFlags; ///< of the shader; without those that contradict each other
  uint mask;
  uint flagsAndMasks;   ///< for the present tree, as the unit takes them
  uint instanceFlags;   ///< with its mask and two widths
  uint committedStatus; ///< 0 nothing, 1 triangle, 2 made by the shader
  struct Hit committed, candidate;
  uint instance, topLevel;
  Trail trail, topTrail;
  uint hasWholeTree;     ///< whether nothing of the instance's tree has been visited
  uint level, firstKept; ///< where the search goes on, and from which level on nodes are kept
  uint4 nodes;           ///< the last inner nodes on the way
  float4 rows[3];        ///< what a question gives that has more than one vector
};
typedef struct rayQuery_rt_ RayQuery;

//===----------------------------------------------------------------------===//
// Instances
//===----------------------------------------------------------------------===//

static Instance getInstance(const RayQuery *q, uint index) {
  return (Instance)toPointer(q->instances + umul24(index, q->instanceStride));
}

SHARED static uint loadInstanceWord(const RayQuery *q, uint index, uint at) {
  return q->isPhysical ? FIELD(getInstance(q, index), at, uint)
                       : loadWordOf(q->set, q->slot, index, at).x;
}

SHARED static ulong loadBottomTree(const RayQuery *q, uint index) {
  if (q->isPhysical)
    return join(FIELD(getInstance(q, index), BOTTOM_AT, uint),
                FIELD(getInstance(q, index), BOTTOM_AT + 4, uint));
  uint2 address = loadPairOf(q->set, q->slot, index, BOTTOM_AT);
  return join(address.x, address.y);
}

SHARED static void loadTransform(const RayQuery *q, uint index, bool isWorldToObject,
                                 float4 *rows) {
  if (q->isPhysical)
    getInstanceTransform__Physical(rows, getInstance(q, index), isWorldToObject);
  else
    getInstanceTransform__Logical(rows, index, isWorldToObject ? 0 : 12, q->set | IsSet, q->slot);
}

static float3 transform(const float4 *rows, float3 v, float w) {
  float3 r;
  r.x = rows[0].x * v.x + rows[0].y * v.y + rows[0].z * v.z + rows[0].w * w;
  r.y = rows[1].x * v.x + rows[1].y * v.y + rows[1].z * v.z + rows[1].w * w;
  r.z = rows[2].x * v.x + rows[2].y * v.y + rows[2].z * v.z + rows[2].w * w;
  return r;
}

//===----------------------------------------------------------------------===//
// Flags
//===----------------------------------------------------------------------===//

/// Flags that contradict each other count as none of them.
static uint dropContradictions(uint flags) {
  if ((flags & (Opaque | NoOpaque)) == (Opaque | NoOpaque))
    flags &= ~(Opaque | NoOpaque);
  uint opacity = flags & (Opaque | NoOpaque | CullOpaque | CullNoOpaque);
  if (opacity & (opacity - 1))
    flags &= ~opacity;
  if (flags & SkipTriangles && flags & (CullBack | CullFront | SkipBoxes))
    flags &= ~(SkipTriangles | CullBack | CullFront | SkipBoxes);
  return flags;
}

/// The ray's flags in an instance.
static uint combineFlags(uint flags, uint instanceFlags) {
  if (!(flags & (Opaque | NoOpaque)))
    flags |= instanceFlags & ForceOpaque ? Opaque : instanceFlags & ForceNoOpaque ? NoOpaque : 0;
  uint culls = flags & (CullBack | CullFront);
  if (instanceFlags & CullDisable)
    return flags & ~culls;
  if (instanceFlags & FlipFacing && (culls == CullBack || culls == CullFront))
    return flags ^ (CullBack | CullFront);
  return flags;
}

static uint packFlags(const RayQuery *q, uint flags) { return flags << 4 | q->mask << 16; }

//===----------------------------------------------------------------------===//
// The way
//===----------------------------------------------------------------------===//

SHARED static uint getAsked(Trail trail, uint level) {
  uint word = level < 8 ? trail.x : level < 16 ? trail.y : level < 24 ? trail.z : trail.w;
  return word >> (level & 7) * 4 & 15;
}

/// All deeper levels begin anew.
SHARED static Trail setAsked(Trail trail, uint level, uint asked) {
  uint shift = (level & 7) * 4, above = (1u << shift) - 1;
  uint own = asked << shift | ~(above << 4 | 15), at = level >> 3;
  trail.x = at == 0 ? (trail.x & above) | own : trail.x;
  trail.y = at == 1 ? (trail.y & above) | own : at < 1 ? ~0u : trail.y;
  trail.z = at == 2 ? (trail.z & above) | own : at < 2 ? ~0u : trail.z;
  trail.w = at == 3 ? (trail.w & above) | own : ~0u;
  return trail;
}

/// In another tree.
static void forgetNodes(RayQuery *q) { q->firstKept = ~0u; }

static void keepNode(RayQuery *q, uint level, uint node) {
  const uint at = level & 3;
  q->nodes.x = at == 0 ? node : q->nodes.x;
  q->nodes.y = at == 1 ? node : q->nodes.y;
  q->nodes.z = at == 2 ? node : q->nodes.z;
  q->nodes.w = at == 3 ? node : q->nodes.w;
  if (level > q->firstKept + 3)
    q->firstKept = level - 3;
}

static uint getKeptNode(const RayQuery *q, uint level) {
  const uint at = level & 3;
  return at == 0 ? q->nodes.x : at == 1 ? q->nodes.y : at == 2 ? q->nodes.z : q->nodes.w;
}

SHARED static void useTopTree(RayQuery *q) {
  forgetNodes(q);
  q->isInside = false;
  q->tree = q->topTree;
  q->ray.origin = q->world.origin;
  q->ray.direction = (float4)(q->world.direction.xyz, q->committed.t);
  q->flagsAndMasks = packFlags(q, q->usedFlags);
}

SHARED static void useInstance(RayQuery *q, uint index) {
  float4 rows[3];
  loadTransform(q, index, true, rows);
  forgetNodes(q);
  q->isInside = q->hasWholeTree = true;
  q->instance = index;
  q->instanceFlags = loadInstanceWord(q, index, FLAGS_AT);
  q->tree = loadBottomTree(q, index);
  q->ray.origin.xyz = transform(rows, q->world.origin.xyz, 1);
  q->ray.direction.xyz = transform(rows, q->world.direction.xyz, 0);
  q->flagsAndMasks = packFlags(q, combineFlags(q->usedFlags, q->instanceFlags));
}

static bool isVisible(const RayQuery *q, uint instanceFlags) {
  return instanceFlags >> 8 & q->mask &&
         !(q->usedFlags & CullOpaque && instanceFlags & ForceOpaque) &&
         !(q->usedFlags & CullNoOpaque && instanceFlags & ForceNoOpaque);
}

/// Nothing is left below the node at this level. Takes it off the trail, and all above that have no
/// other children.
SHARED static void leave(RayQuery *q, uint level) {
  for (;;) {
    if (!level) {
      if (!q->isInside) {
        q->isDone = true;
        return;
      }
      useTopTree(q);
      q->trail = q->topTrail;
      level = q->topLevel;
      continue; // a root may be an instance itself
    }
    uint asked = getAsked(q->trail, --level);
    asked &= asked - 1;
    q->trail = setAsked(q->trail, level, asked);
    if (asked) {
      q->level = level;
      return;
    }
  }
}

SHARED static void commit(RayQuery *q, uint status) {
  const struct Hit hit = q->candidate;
  q->committed.t = hit.t;
  q->committed.u = hit.u;
  q->committed.v = hit.v;
  q->committed.word = hit.word;
  q->committed.node = hit.node;
  q->committed.instance = hit.instance;
  q->committed.flags = hit.flags;
  q->committedStatus = status;
  q->ray.direction.w = q->committed.t;
  if (q->flags & EndAtFirst)
    q->isDone = true;
}

static uint getFirst(uint hits) { return hits & 1 ? 0 : hits & 2 ? 1 : hits & 4 ? 2 : 3; }

static void takeCandidate(RayQuery *q, uint node, uint8 answer) {
  struct Hit *hit = &q->candidate;
  hit->word = answer.s1;
  hit->t = __builtin_astype(answer.s2, float);
  hit->u = __builtin_astype(answer.s3, float);
  hit->v = __builtin_astype(answer.s4, float);
  hit->node = node;
  hit->instance = q->instance;
  hit->flags = q->instanceFlags & FlipFacing ? answer.s0 ^ IsBack : answer.s0;
}

static uint4 getWords(float4 v) { return __builtin_astype(v, uint4); }

/// The traversal unit finds a leaf of the instance's tree. Each opaque triangle makes the ray
/// shorter, so the next search finds others. Gives whether nothing else is in the tree. If there
/// is, the search must go step by step: what the shader refuses would be found again and again.
static bool searchTree(RayQuery *q) {
  for (;;) {
    const uint3 root = (uint3)((uint)q->tree, (uint)(q->tree >> 32), 0);
    const uint flags = 15 | q->flagsAndMasks;
    const uint16 found =
        findLeaf(root, getWords(q->ray.origin), getWords(q->ray.direction), flags, 0, 0, 0);
    if (!found.sc)
      return true;
    if (found.sc & (IsBox | IsNotOpaque))
      return false;
    takeCandidate(
        q, found.s2,
        lookAt(toPointer(q->tree), found.s2, (float8)(q->ray.origin, q->ray.direction), flags));
    if (!(q->candidate.t < q->ray.direction.w)) // it would be found for ever
      return false;
    commit(q, 1);
    if (q->isDone)
      return true;
  }
}

#define SEARCH findCandidate
#define KEEPS_NODES 1
#define HAS_UNIT 0
#include "search.h"

#undef SEARCH
#undef KEEPS_NODES
#define SEARCH findCandidate__RT
#define KEEPS_NODES 0
#include "search.h"

#undef SEARCH
#undef HAS_UNIT
#define SEARCH findCandidate__RT_TTU
#define HAS_UNIT 1
#include "search.h"

SHARED static void begin(RayQuery *q, uint2 root, uint flags, uint usedFlags, uint mask,
                         const struct RayDesc *ray, uint set, uint slot, uint2 structure,
                         bool isPhysical) {
  const ulong descriptor = join(structure.x, structure.y);
  q->world.origin = ray->origin;
  q->world.direction = ray->direction;
  q->topTree = join(root.x, root.y);
  q->isPhysical = isPhysical;
  q->instances = isPhysical ? loadAddress(descriptor + InstancesAt) : 0;
  q->instanceStride = isPhysical ? getInstanceStride(descriptor) : 0;
  q->set = set;
  q->slot = slot;
  q->flags = flags;
  q->usedFlags = usedFlags;
  q->mask = mask & 255;
  q->isDone = false;
  q->committedStatus = 0;
  q->committed.t = ray->direction.w;
  q->level = 0;
  q->instance = q->instanceFlags = q->topLevel = 0;
  q->trail = q->topTrail = ~0u;
  useTopTree(q);
}

//===----------------------------------------------------------------------===//
// Questions
//===----------------------------------------------------------------------===//

/// Which is 1 for the committed hit and 0 for the candidate.
static const struct Hit *getHit(const RayQuery *q, uint which) {
  return which ? &q->committed : &q->candidate;
}

SHARED static uint getPrimitive(const RayQuery *q, const struct Hit *hit) {
  const uint word = loadInstanceWord(q, hit->instance, FLAGS_AT);
  return hit->word & ((1u << (word >> 16 & 31)) - 1);
}

SHARED static uint getGeometry(const RayQuery *q, const struct Hit *hit) {
  const uint word = loadInstanceWord(q, hit->instance, FLAGS_AT);
  return hit->word >> (word >> 16 & 31) & ((1u << (word >> 24 & 31)) - 1);
}

SHARED static float3 getDeltaRoot(const RayQuery *q, uint instance) {
  return q->isPhysical ? getDeltaRootAABB__Physical(getInstance(q, instance))
                       : getDeltaRootAABB__Logical(instance, q->set | IsSet, q->slot);
}

SHARED static float3 toObject(const RayQuery *q, uint which, float3 v, float w) {
  float4 rows[3];
  loadTransform(q, getHit(q, which)->instance, true, rows);
  return transform(rows, v, w);
}
