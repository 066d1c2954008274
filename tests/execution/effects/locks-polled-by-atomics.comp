#version 310 es
// Who waits for a lock may look at it by any access that does nothing more the second time.
// buffer Locks i32 3 * 0
// buffer Sums i32 3 * 0
// result Sums i32 64 64 64
precision highp int;
layout(local_size_x = 64) in;
layout(std430, binding = 0) coherent buffer Locks { int locks[3]; };
layout(std430, binding = 1) coherent buffer Sums { int sums[3]; };

void work(int place) {
  ++sums[place];
  memoryBarrierBuffer();
  atomicExchange(locks[place], 0);
}

void main() {
  int own = int(gl_LocalInvocationIndex) + 1;
  while (atomicCompSwap(locks[0], 0, 1) != 0) while (atomicCompSwap(locks[0], 0, 0) != 0);
  work(0);
  while (atomicCompSwap(locks[1], 0, 1) != 0) while (atomicMax(locks[1], 0) != 0);
  work(1);
  while (atomicCompSwap(locks[2], 0, own) != 0) while (atomicCompSwap(locks[2], own, own) != 0);
  work(2);
}
