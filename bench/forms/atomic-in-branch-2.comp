#version 310 es
// groups 1 1 1
// buffer K i32 256 * 7
// buffer O i32 16 * 0
// result O i32 7 * 0  256  8 * 0
layout(local_size_x = 32) in;
layout(std430, binding = 0) readonly buffer K { uint k[]; };
layout(std430, binding = 1) buffer O { uint o[16]; };
void main() {
  for (uint y = 0u; y < 8u; y++) {
    uint n = k[gl_LocalInvocationID.x * 8u + y];
    if (n < 16u)
      atomicAdd(o[n], 1u);
  }
}
