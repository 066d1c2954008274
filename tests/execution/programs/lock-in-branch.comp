#version 310 es
// Only some take the lock, and give it back where all others come by, too.
// groups 1 1 1
// buffer Sums u32 0 0
// buffer Lock u32 0
// result Sums u32 468 24
layout(local_size_x = 32) in;
layout(std430, binding = 2) coherent buffer Sums { uint sum, count; };
layout(std430, binding = 3) coherent buffer Lock { uint lock; };
void main() {
  uint n = gl_LocalInvocationIndex;
  bool needsLock = n > 7u;
  if (needsLock) while (atomicCompSwap(lock, 0u, 1u) != 0u);
  memoryBarrier();
  if (needsLock) sum += n, ++count;
  memoryBarrier();
  if (needsLock) atomicExchange(lock, 0u);
}
