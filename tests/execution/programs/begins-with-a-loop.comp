#version 310 es
// Invocations take one piece of work after the other. Nothing stands in front of the loop, and its rounds end in two places.
// run --all
// groups 1 1 1
// buffer S i32 0 0 0
// result S i32 96 32 32
layout(local_size_x = 32) in;
layout(std430, binding = 0) buffer S { uint next, odd, even; };
void main() {
  while (true) {
    uint i = atomicAdd(next, 1u);
    if (i >= 64u) break;
    if ((i & 1u) != 0u) atomicAdd(odd, 1u);
    else atomicAdd(even, 1u);
  }
}
