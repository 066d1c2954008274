//===- questions.h - What shaders call -------------------------------------===//
//
// NAME makes a function's name. The file is included once for each way to search.
//
//===----------------------------------------------------------------------===//

#include "query.h"

// Lets a shader step through a ray's candidates. Initialize comes first; each proceed then
// searches up to the next candidate that the shader must judge, which it may confirm or generate
// before it proceeds again. A commit shortens the ray for the rest of the search. The questions
// read the same record.
void NAME(ray_initialize)(RayQuery *q, uint2 root, uint flags, uint mask, float3 origin, float tMin,
                          float3 direction, float tMax, uint set, uint slot, uint2 structure,
                          bool isPhysical) {
  const struct RayDesc ray = {(float4)(origin, tMin), (float4)(direction, tMax)};
  begin(q, root, flags, dropContradictions(flags), mask, &ray, set, slot, structure, isPhysical);
}

// The search takes a candidate off the trail before it gives true, so the shader refuses one by
// just proceeding. False means that the search is over.
bool PROCEED(RayQuery *q, uint unused) { return NAME(findCandidate)(q); }
bool NAME(proceed)(RayQuery *q) { return PROCEED(q, 0); }
void NAME(terminate)(RayQuery *q) { q->isDone = true; }
void NAME(confirm_intersection)(RayQuery *q) { commit(q, 1); }
void NAME(generate_intersection)(RayQuery *q, float t) {
  // commit copies the candidate and compares nothing, so t must lie within the ray's present
  // range.
  q->candidate.t = t;
  commit(q, 2);
}

uint NAME(get_committed_status)(const RayQuery *q) { return q->committedStatus; }
float NAME(get_ray_tmin)(const RayQuery *q) { return q->world.origin.w; }
uint NAME(get_ray_flags)(const RayQuery *q) { return q->flags; }
float3 NAME(get_world_ray_origin)(const RayQuery *q) { return q->world.origin.xyz; }
float3 NAME(get_world_ray_direction)(const RayQuery *q) { return q->world.direction.xyz; }
bool NAME(get_intersection_candidate_AABB_opaque)(const RayQuery *q) {
  return !(q->candidate.flags & IsNotOpaque);
}
bool NAME(get_intersection_candidate_AABB_non_opaque)(const RayQuery *q) {
  return q->candidate.flags & IsNotOpaque;
}

uint NAME(get_intersection_type)(const RayQuery *q, uint which) {
  // The numbers differ: 1 is a triangle for the committed hit, but a box for the candidate.
  return which ? q->committedStatus : (q->candidate.flags & IsBox) != 0;
}
// With nothing committed, which = 1 gives tMax, set by begin.
float NAME(get_intersection_t)(const RayQuery *q, uint which) { return getHit(q, which)->t; }
bool NAME(get_intersection_front_face)(const RayQuery *q, uint which) {
  // takeCandidate has already turned this bit for instances that flip facing.
  return !(getHit(q, which)->flags & IsBack);
}
float2 NAME(get_intersection_barycentrics)(const RayQuery *q, uint which) {
  return (float2)(getHit(q, which)->u, getHit(q, which)->v);
}
uint NAME(get_intersection_instance_index)(const RayQuery *q, uint which) {
  return getHit(q, which)->instance;
}
float3 NAME(get_intersection_object_ray_origin)(const RayQuery *q, uint which) {
  // Starts from the world ray, as q->ray may have left the hit's instance. The 1 adds the
  // translation, which a direction must not get.
  return toObject(q, which, q->world.origin.xyz, 1);
}
float3 NAME(get_intersection_object_ray_direction)(const RayQuery *q, uint which) {
  return toObject(q, which, q->world.direction.xyz, 0);
}
/// Three corners.
float3 *NAME(get_intersection_triangle_vertex_positions)(RayQuery *q, uint which) {
  const struct Hit *hit = getHit(q, which);
  // Node 5 has its corners from byte 5 * 64 + 4 = 324 of the tree, the second at 336.
  const ulong corners =
      loadBottomTree(q, hit->instance) + (ulong)(hit->node & 0x1FFFFFFF) * NodeSize + CornersAt;
#pragma unroll
  for (uint corner = 0; corner < 3; ++corner) {
    q->rows[corner].x = FLOAT(corners + 12 * corner);
    q->rows[corner].y = FLOAT(corners + 12 * corner + 4);
    q->rows[corner].z = FLOAT(corners + 12 * corner + 8);
  }
  // A float3 takes 16 bytes like a float4, so the cast keeps the corners apart.
  return (float3 *)q->rows;
}
