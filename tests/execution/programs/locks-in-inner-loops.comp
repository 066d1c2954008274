#version 320 es
// A lock is taken and given back in a function or in a loop with few rounds, and the loop around ends by what that leaves.
// groups 1 1 1
// buffer Sums i32 7 * 0
// buffer Locks i32 6 * 0
// result Sums i32 2016 2016 2016 2016 2016 2016
layout(local_size_x = 64) in;
layout(std430, binding = 0) coherent buffer Sums { uint sums[7]; };
layout(std430, binding = 1) coherent buffer Locks { uint locks[6]; };

bool add(uint n) {
  if (atomicCompSwap(locks[n], 0u, 1u) != 0u) return false;
  sums[n] += gl_LocalInvocationIndex;
  memoryBarrier();
  atomicExchange(locks[n], 0u);
  return true;
}

bool isDone;
void finish() { isDone = true; }

void main() {
  while (!add(4u));
  for (bool done = false; !done;)
    do {
      if (atomicCompSwap(locks[0], 0u, 1u) != 0u) break;
      sums[0] += gl_LocalInvocationIndex;
      memoryBarrier();
      atomicExchange(locks[0], 0u);
      done = true;
    } while (false);
  for (bool done = false; !done;)
    while (true) {
      done = add(1u);
      break;
    }
  for (bool done = false; !done;)
    for (int i = 0; i < 2 && !done; ++i)
      if (add(2u)) done = true;
  for (bool done = false, last = false; !last; last = done)
    for (int i = 0; i < 1; ++i) {
      if (!add(3u)) break;
      done = true;
    }
  for (isDone = false; !isDone;)
    while (true) {
      atomicAdd(sums[6], 1u);
      if (atomicCompSwap(locks[5], 0u, 1u) == 0u) {
        sums[5] += gl_LocalInvocationIndex;
        memoryBarrier();
        atomicExchange(locks[5], 0u);
        finish();
      }
      break;
    }
}
