#version 310 es
// Who gets a lock leaves the loop at once, works behind it, and gives the lock back while the others still try.
//
// groups 1 1 1
// buffer Locks u32 12 * 0
// buffer Sums u32 14 * 0
// result Sums u32 2016 64 2016 64 2016 64 2016 64 2016 64 2016 64 2016 64
precision highp int;
layout(local_size_x = 64) in;
layout(std430, binding = 0) coherent buffer Sums { uint sums[]; };
layout(std430, binding = 1) coherent buffer Locks { uint locks[]; };
shared uint own[2];

void add(int place) {
  memoryBarrier();
  sums[2 * place] += gl_LocalInvocationIndex;
  ++sums[2 * place + 1];
  memoryBarrier();
}

void acquire(int place) { while (atomicCompSwap(locks[place], 0u, 1u) != 0u); }
void release(int place) { atomicExchange(locks[place], 0u); }

void main() {
  uint i = gl_LocalInvocationIndex;
  if (i < 2u) own[i] = 0u;
  barrier();

  acquire(0);
  add(0);
  release(0);

  acquire(1); // one lock inside another
  acquire(2);
  add(1);
  release(2);
  release(1);

  uint ticket = atomicAdd(locks[3], 1u);
  while (atomicOr(locks[4], 0u) != ticket);
  add(2);
  atomicAdd(locks[4], 1u);

  while (atomicCompSwap(own[0], 0u, 1u) != 0u) memoryBarrierShared();
  add(3);
  atomicExchange(own[0], 0u);

  acquire(5); // given back on each of two ways
  if (i % 3u == 0u) { add(4); release(5); }
  else { for (uint n = 0u; n < i % 3u; ++n) if (n == 0u) add(4); release(5); }

  for (uint n = 0u; n < 2u; ++n) { // in each round of a loop
    acquire(6);
    if (i % 2u == n) add(5);
    release(6);
  }

  barrier(); // here are all of them again
  acquire(7);
  add(6);
  release(7);
}
