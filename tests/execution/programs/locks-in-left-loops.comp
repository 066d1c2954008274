#version 320 es
// Some leave the loop around a lock, in all ways that there are, and give the lock back first.
// groups 1 1 1
// buffer Sums i32 4 * 0
// buffer Locks i32 4 * 0
// result Sums i32 24 40 120 16
// result Locks i32 0 0 32 32
layout(local_size_x = 16) in;
layout(std430, binding = 0) coherent buffer Sums { int sums[4]; };
layout(std430, binding = 1) coherent buffer Locks { int locks[4]; };

int find(int n) {
  for (int i = 0; i < 9; ++i) {
    while (atomicExchange(locks[1], 1) != 0);
    sums[1] += 1;
    if (i == n % 4) {
      memoryBarrier();
      atomicExchange(locks[1], 0);
      return i;
    }
    atomicExchange(locks[1], 0);
  }
  return -1;
}

void main() {
  int n = int(gl_LocalInvocationIndex);
  for (int i = 0; i < 2; ++i) {
    while (atomicCompSwap(locks[0], 0, 1) != 0);
    sums[0] += 1;
    if (n < 8) {
      atomicExchange(locks[0], 0);
      break;
    }
    atomicExchange(locks[0], 0);
  }
  barrier();
  int found = find(n);
  for (int i = 0; i < 4; ++i) { // takes tickets, and returns out of two loops
    int ticket = atomicAdd(locks[2], 1);
    while (atomicAdd(locks[3], 0) != ticket);
    sums[3] += int(found == n % 4 && i == 1);
    for (int k = 0; k < 16; ++k)
      if (k == n && i == 1) {
        sums[2] += k;
        memoryBarrier();
        atomicAdd(locks[3], 1);
        return;
      }
    atomicAdd(locks[3], 1);
  }
}
