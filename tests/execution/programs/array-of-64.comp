#version 310 es
// A loop writes an array at an unknown place, so that each round may have changed all of it.
//
// run --chip p110v1
// run --chip p210v1
// run --chip q100v1 --option StageAvailableGprLimits=32
// run --chip q100v1 --option StageAvailableGprLimits=8
//
// groups 1 1 1
// buffer A u32 2 9 63 5
// buffer B u32 8 * 0
// result B u32 0 0 9 63 126 9 15 189
layout(local_size_x = 4) in;
layout(std430, binding = 0) readonly buffer A { uint a[]; };
layout(std430, binding = 1) writeonly buffer B { uint b[]; };
void main() {
  uint g = gl_LocalInvocationIndex, place = a[g];
  uint t[64];
  for (int i = 0; i < 64; ++i) t[i] = g * uint(i);
  uint first = t[place & 63u];
  for (uint i = 0u; i < a[0]; ++i) t[place & 63u] = a[i];
  b[2u * g] = first;
  b[2u * g + 1u] = t[63];
}
