#version 320 es
// On one side of each branch invocations wait for what others write on the other side.
// run --all
// groups 1 1 1
// buffer B u32 15 * 0
// result B u32 2 42 8 * 42 0 3 0 3 294
layout(local_size_x = 8) in;
layout(std430, binding = 0) coherent volatile buffer B { uint state, value, results[8], there, turn, here, next, used; };
void main() {
  uint id = gl_LocalInvocationID.x, old = atomicCompSwap(state, 0u, 1u);
  if (old == 1u) { // the first one computes it for all
    for (uint tries = 0u; state != 2u && tries < 1000000u; ++tries);
    atomicAdd(used, value);
  } else if (old == 0u) {
    uint sum = 0u;
    for (uint i = 0u; i < 7u; ++i) sum += 2u * i;
    value = sum;
    memoryBarrier();
    state = 2u;
  }
  results[id] = value;
  for (uint r = 0u; r < 3u; ++r) { // the last one lets all go on
    uint now = turn;
    if (atomicAdd(there, 1u) == 7u) {
      there = 0u;
      memoryBarrier();
      ++turn;
    } else {
      while (turn == now);
    }
  }
  for (uint r = 0u; r < 3u; ++r) // the same, and those who wait ask by atomic operations
    if (atomicAdd(here, 1u) != 7u) {
      if (r == 0u) while (atomicCompSwap(next, 0u, 0u) == r);
      else while (atomicAdd(next, 0u) == r);
    } else {
      here = 0u;
      memoryBarrier();
      atomicAdd(next, 1u);
    }
}
