#version 320 es
// More than a thousand blocks lie between a lock and its release.
// groups 2 1 1
// buffer B u32 8 * 0
// result B u32 0 16 6 * ?
layout(local_size_x = 8) in;
layout(std430, binding = 0) coherent buffer B { uint lock, count, sums[6]; };
#define ONE(n) if ((x & (1u << (n))) != 0u) sums[x % 6u] += x; else x = x * 3u + 1u;
#define FIVE(n) ONE(n) ONE(n + 1) ONE(n + 2) ONE(n + 3) ONE(n + 4)
#define MANY FIVE(0) FIVE(1) FIVE(2) FIVE(3) FIVE(4) FIVE(5) FIVE(6) FIVE(7)
void main() {
  uint x = gl_LocalInvocationIndex;
  while (atomicExchange(lock, 1u) != 0u);
  ++count;
  MANY MANY MANY MANY MANY MANY MANY MANY MANY MANY
  atomicExchange(lock, 0u);
}
