#version 310 es
// Only some rounds count something, but all invocations have the same rounds. The loop is written out.
// run --all
// groups 1 1 1
// buffer K i32 3 17 5 3 9 99 5 5
// buffer O i32 16 * 0
// result O i32 3 * 0 64 0 96 3 * 0 32 6 * 0
layout(local_size_x = 32) in;
layout(std430, binding = 0) readonly buffer K { uint k[]; };
layout(std430, binding = 1) buffer O { uint o[16]; };
void main() {
  for (uint i = 0u; i < 8u; i++)
    if (k[i] < 16u)
      atomicAdd(o[k[i]], 1u);
}
