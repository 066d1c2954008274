#version 310 es
// Who waits for a lock may look at it by swapping nothing.
// buffer B u32 0 0
// result B u32 0 64
precision highp float;
layout(local_size_x = 64) in;
layout(std430, binding = 0) coherent buffer B { uint lock; uint sum; };
void main() {
  while (atomicCompSwap(lock, 0u, 1u) != 0u)
    while (atomicCompSwap(lock, 0u, 0u) != 0u);
  sum = sum + 1u;
  memoryBarrierBuffer();
  atomicExchange(lock, 0u);
}
