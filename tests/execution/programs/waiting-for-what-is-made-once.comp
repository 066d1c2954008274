#version 320 es
// Who comes first makes it. Of the others some find it made, and all the rest wait, on several ways.
// run --all
// groups 1 1 1
// buffer B u32 20 * 0
// result B u32 5 * 2 5 * 1 5 * 56 0 3 * 2 0
layout(local_size_x = 8) in;
layout(std430, binding = 0) coherent buffer B { uint state[5], made[5], sums[5], none, rounds[4]; };
shared uint there;
void make(uint i) {
  ++made[i];
  memoryBarrierBuffer();
  state[i] = 2u;
}
uint get(uint i) {
  uint s = atomicCompSwap(state[i], 0u, 1u);
  if (s == 2u) return 7u * made[i];
  if (s == 0u) {
    make(i);
    return 7u * made[i];
  }
  while (state[i] != 2u);
  return 7u * made[i];
}
void main() {
  uint s = atomicCompSwap(state[0], 0u, 1u);
  if (s == 0u) make(0u);
  else if (s != 2u) while (state[0] != 2u);
  atomicAdd(sums[0], 7u * made[0]);

  s = atomicCompSwap(state[1], 0u, 1u);
  if (s == 0u) make(1u);
  else while (s != 2u) s = atomicAdd(state[1], 0u);
  atomicAdd(sums[1], 7u * made[1]);

  switch (atomicCompSwap(state[2], 0u, 1u)) {
    default: while (atomicOr(state[2], 0u) != 2u); break;
    case 0u: make(2u); break;
    case 2u: break;
  }
  atomicAdd(sums[2], 7u * made[2]);

  atomicAdd(sums[3], get(3u));

  if (gl_LocalInvocationID.x == 0u) there = 0u;
  barrier();
  s = atomicCompSwap(there, 0u, 1u);
  if (s == 0u) {
    make(4u);
    atomicExchange(there, 2u);
  } else if (s != 2u) {
    for (uint tries = 0u; atomicOr(there, 0u) != 2u && tries < 1000000u; ++tries);
  }
  atomicAdd(sums[4], 7u * made[4]);

  for (uint r = 0u; r < 3u; ++r) {
    s = atomicCompSwap(rounds[r], 0u, 1u);
    if (s == 2u) continue;
    if (s == 0u) {
      rounds[r] = 2u;
      continue;
    }
    while (rounds[r] != 2u);
  }
}
