#version 310 es
// A work group asks its neighbours, and those beside the tile that have no place in it. All read where nobody writes.
//
// groups 1 1 1
// buffer A u32 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16
// buffer B u32 16 * 0
// result B u32 7 10 13 11 16 24 28 23 28 40 44 35 23 38 41 27
layout(local_size_x = 4, local_size_y = 4) in;
layout(std430, binding = 0) readonly buffer A { uint a[]; };
layout(std430, binding = 1) writeonly buffer B { uint b[]; };
shared uint tile[16];
uint get(ivec2 p) { return p.x < 0 || p.y < 0 || p.x > 3 || p.y > 3 ? 0u : tile[p.y * 4 + p.x]; }
void main() {
  ivec2 p = ivec2(gl_LocalInvocationID.xy);
  uint i = gl_LocalInvocationIndex;
  tile[i] = a[i];
  barrier();
  b[i] = get(p + ivec2(1, 0)) + get(p - ivec2(1, 0)) + get(p + ivec2(0, 1)) + get(p - ivec2(0, 1));
}
