#version 310 es
// A pixel that waits for its turn doesn't begin the next round while the one that has it is still in this round.
// run --chip q100v1 --option Convert32BitAtomicAddByOneToAggregatedAtomicInc=1
// input v f32 0 | 1 | 2 | 3 | 4 | 5 | 6 | 7 | 8 | 9 | 10 | 11 | 12 | 13 | 14 | 15 | 16 | 17 | 18 | 19 | 20 | 21 | 22 | 23 | 24 | 25 | 26 | 27 | 28 | 29 | 30 | 31
// buffer Sums u32 0 0
// buffer Locks u32 0 0
// result Sums u32 496 32
precision highp float;
layout(location = 0) in float v;
layout(std430, binding = 2) coherent buffer Sums { uint sum, count; };
layout(std430, binding = 3) coherent buffer Locks { uint next, turn; };
void main() {
  uint mine = atomicAdd(next, 1u);
  bool done = false;
  while (!done)
    if (atomicOr(turn, 0u) == mine) {
      memoryBarrier();
      sum += uint(v);
      ++count;
      memoryBarrier();
      atomicAdd(turn, 1u);
      done = true;
    }
}
