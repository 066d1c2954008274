#version 310 es
// Loops that get a lock look in many ways. Some poll until it is free, and only then try.
//
// groups 1 1 1
// buffer Locks u32 9 * 0
// buffer Sums u32 18 * 0
// result Sums u32 496 32 496 32 496 32 496 32 496 32 496 32 496 32 496 32 496 32
precision highp int;
layout(local_size_x = 32) in;
layout(std430, binding = 0) coherent buffer Sums { uint sums[]; };
layout(std430, binding = 1) coherent volatile buffer Locks { uint locks[]; };

bool take(int place) { return atomicCompSwap(locks[place], 0u, 1u) == 0u; }
bool isTaken(int place) { return locks[place] != 0u; }

void work(int place) {
  memoryBarrier();
  sums[2 * place] += gl_LocalInvocationIndex;
  ++sums[2 * place + 1];
  memoryBarrier();
  atomicExchange(locks[place], 0u);
}

void main() {
  while (true) if (take(0)) break;
  work(0);
  while (true) { if (take(1)) { memoryBarrier(); break; } memoryBarrier(); }
  work(1);
  for (bool got = false; !got;) if (take(2)) got = true;
  work(2);
  while (isTaken(3) || !take(3));
  work(3);
  while (true) { if (isTaken(4)) continue; if (take(4)) break; }
  work(4);
  uint tries = 0u;
  while (!take(5)) { ++tries; while (isTaken(5)); }
  work(5);
  while (!take(6)) do {} while (atomicOr(locks[6], 0u) != 0u);
  work(6);
  do while (isTaken(7)); while (!take(7));
  work(7);
  while (true) { while (isTaken(8)); if (take(8)) break; }
  work(8);
}
