#version 310 es
// Locks of all common forms. Who gets one adds to a sum and a count, and gives it back while the others still try.
//
// groups 1 1 1
// buffer Locks u32 16 * 0
// buffer Sums u32 20 * 0
// result Sums u32 496 32 496 32 496 32 496 32 496 32 496 32 112 8 120 8 128 8 136 8
precision highp int;
layout(local_size_x = 32) in;
layout(std430, binding = 0) coherent buffer Sums { uint sums[]; };
layout(std430, binding = 1) coherent buffer Locks { uint locks[]; };
shared uint own;

void add(int place) {
  memoryBarrier();
  sums[2 * place] += gl_LocalInvocationIndex;
  ++sums[2 * place + 1];
  memoryBarrier();
}

void addOnceInFunction(int place) {
  for (;;)
    if (atomicCompSwap(locks[place], 0u, 1u) == 0u) {
      add(place);
      atomicExchange(locks[place], 0u);
      return;
    }
}

void main() {
  // A flag says that it is done.
  for (bool done = false; !done;)
    if (atomicCompSwap(locks[0], 0u, 1u) == 0u) {
      add(0);
      atomicExchange(locks[0], 0u);
      done = true;
    }
  // The loop's test asks what the exchange has found.
  uint was;
  do
    if ((was = atomicCompSwap(locks[1], 0u, 1u)) == 0u) {
      add(1);
      atomicExchange(locks[1], 0u);
    }
  while (was != 0u);
  // A ticket.
  uint mine = atomicAdd(locks[10], 1u);
  while (true)
    if (atomicOr(locks[11], 0u) == mine) {
      add(2);
      atomicAdd(locks[11], 1u);
      break;
    }
  addOnceInFunction(3);
  // In shared memory.
  own = 0u;
  barrier();
  while (true)
    if (atomicCompSwap(own, 0u, 1u) == 0u) {
      add(4);
      atomicExchange(own, 0u);
      break;
    }
  // No lock: the loop's test swaps the new sum in.
  uint old = 0u, found;
  while ((found = atomicCompSwap(sums[10], old, old + gl_LocalInvocationIndex)) != old)
    old = found;
  atomicAdd(sums[11], 1u);
  // Four locks, and a return with one in hand.
  int place = 6 + int(gl_LocalInvocationIndex & 3u);
  for (int tries = 0; tries < 1000; ++tries)
    if (atomicCompSwap(locks[place], 0u, 1u) == 0u) {
      add(place);
      atomicExchange(locks[place], 0u);
      return;
    }
}
