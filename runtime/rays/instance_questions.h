//===- instance_questions.h - What shaders ask about a hit's instance ------===//

#include "query.h"

// Answers what shaders ask about the instance of a hit. Each function picks the committed hit or
// the candidate by which, then uses the instance index kept in it to load from the instance's
// record at every call.
uint NAME(get_intersection_primitive_index)(const RayQuery *q, uint which) {
  return getPrimitive(q, getHit(q, which));
}
// With widths 20 and 4 in the record, the leaf word 0x300005 gives primitive 5 and geometry 3.
uint NAME(get_intersection_geometry_index)(const RayQuery *q, uint which) {
  return getGeometry(q, getHit(q, which));
}
uint NAME(get_intersection_instance_custom_index)(const RayQuery *q, uint which) {
  return loadInstanceWord(q, getHit(q, which)->instance, CUSTOM_INDEX_AT);
}
uint NAME(get_intersection_instance_shader_binding_table_record_offset)(const RayQuery *q,
                                                                        uint which) {
  return loadInstanceWord(q, getHit(q, which)->instance, RECORD_OFFSET_AT);
}
/// Three rows.
float4 *NAME(get_intersection_object_to_world)(RayQuery *q, uint which) {
  // The other matrix and the triangle corners use q->rows too, so the next such question
  // overwrites these.
  loadTransform(q, getHit(q, which)->instance, false, q->rows);
  return q->rows;
}
float4 *NAME(get_intersection_world_to_object)(RayQuery *q, uint which) {
  loadTransform(q, getHit(q, which)->instance, true, q->rows);
  return q->rows;
}
float3 NAME(get_delta_root_aabb)(const RayQuery *q, uint which) {
  return getDeltaRoot(q, getHit(q, which)->instance);
}
