#version 310 es
// Sorts lamps into the tiles of the screen that they reach, nearest first.
// groups 2 1 1
// buffer Lamps f32 0.2 0.2 3 0.3  0.8 0.3 1 0.2  0.5 0.5 2 0.6  0.1 0.9 5 0.2  1.4 0.5 4 0.5  1.7 0.2 0.5 0.3  1.2 0.8 6 0.1  0.95 0.5 7 0.4  1.5 0.5 2.5 1
// uniform u_count i32 9
// result Tiles i32 1 2 8 0 4 3 7 -6 5 1 2 8 4 6 7 -6
precision highp float;
precision highp int;
layout(local_size_x = 8) in;
uniform int u_count;
layout(std430, binding = 0) readonly buffer Lamps { vec4 lamps[]; };
layout(std430, binding = 1) buffer Tiles { int tiles[16]; };
shared uint found;
shared int order[8];
shared uint nearest, farthest;

bool reaches(vec4 lamp, vec2 low, vec2 high) {
  vec2 away = lamp.xy - clamp(lamp.xy, low, high);
  return dot(away, away) <= lamp.w * lamp.w;
}

void main() {
  int id = int(gl_LocalInvocationIndex), tile = int(gl_WorkGroupID.x);
  vec2 low = vec2(tile, 0.0), high = low + 1.0;
  if (id == 0) {
    found = 0u;
    nearest = 0xffffffffu;
    farthest = 0u;
  }
  order[id] = -1;
  barrier();
  for (int i = id; i < u_count; i += 8)
    if (reaches(lamps[i], low, high)) {
      uint depth = floatBitsToUint(lamps[i].z);
      atomicMin(nearest, depth);
      atomicMax(farthest, depth);
      atomicOr(found, 1u << i);
    }
  barrier();
  uint rest = found;
  int count = bitCount(rest);
  if (id < count) {
    for (int skip = id; skip > 0; --skip)
      rest &= rest - 1u;
    int mine = findLSB(rest), before = 0;
    for (uint others = found; others != 0u; others &= others - 1u) {
      int other = findLSB(others);
      if (lamps[other].z < lamps[mine].z || (lamps[other].z == lamps[mine].z && other < mine))
        ++before;
    }
    order[before] = mine;
  }
  barrier();
  int shown = order[id];
  if (shown < 0)
    shown = id == 7 ? -int(uintBitsToFloat(farthest) - uintBitsToFloat(nearest)) : -1;
  tiles[tile * 8 + id] = shown;
}
