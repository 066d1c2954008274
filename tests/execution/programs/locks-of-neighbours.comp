#version 320 es
// Each invocation locks two points of a ring, whose neighbours it shares with others, and gives the second one back first.
// run --all
// groups 2 1 1
// buffer B u32 16 * 0
// result B u32 8 * 0 8 * 8
layout(local_size_x = 8) in;
layout(std430, binding = 0) coherent buffer B { uint locks[8], sums[8]; };
void lock(uint i) { while (atomicCompSwap(locks[i], 0u, 1u) != 0u); }
void unlock(uint i) {
  memoryBarrierBuffer();
  atomicExchange(locks[i], 0u);
}
void main() {
  uint a = gl_LocalInvocationID.x;
  for (uint d = 1u; d < 3u; ++d) {
    uint b = (a + d) % 8u;
    lock(min(a, b));
    lock(max(a, b));
    ++sums[a];
    ++sums[b];
    unlock(max(a, b));
    unlock(min(a, b));
  }
}
