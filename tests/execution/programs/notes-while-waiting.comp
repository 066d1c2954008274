#version 320 es
// Who waits for a lock, for his turn or for the other side of a branch takes notes in each round: next to the lock,
// in other buffers, images and arrays. They tell how often he has tried, and loops that count in a round have all their rounds.
// run --all
// groups 2 1 1
// buffer B u32 22 * 0
// result B u32 0 128 0 16 16 2 16 * 0
// buffer Notes u32 48 * 0
// image picture 16x1  64 * 0
precision highp int;
layout(local_size_x = 8) in;
layout(std430, binding = 0) coherent buffer B { uint taken, count, wrong, next, now, state, near[16]; };
layout(std430, binding = 1) buffer Notes { uint tries[16], sums[16], last[16]; };
layout(r32ui, binding = 0) uniform highp uimage2D picture;

bool isTaken() { return atomicExchange(taken, 1u) != 0u; }
void work() {
  ++count;
  memoryBarrierBuffer();
  atomicExchange(taken, 0u);
}

void main() {
  uint id = gl_GlobalInvocationID.x, n = 0u, steps[4] = uint[](0u, 0u, 0u, 0u);
  while (isTaken()) { ++tries[id]; ++n; }
  work();
  while (isTaken()) { ++near[id]; ++n; }
  work();
  while (isTaken()) { if (id > 99u) atomicAdd(wrong, 1u); atomicAdd(tries[id], 1u); ++n; }
  work();
  while (isTaken()) { ++n; imageStore(picture, ivec2(id, 0), uvec4(n)); ++steps[n & 3u]; }
  work();
  uint rounds = steps[0] + steps[1] + steps[2] + steps[3];
  if (rounds != 0u && imageLoad(picture, ivec2(id, 0)).x != n) atomicAdd(wrong, 1u);
  while (isTaken()) { ++n; ++rounds; for (uint i = 0u; i < 5u; ++i) { sums[id] += i; last[id] = i; } }
  work();
  if (sums[id] % 10u != 0u || (sums[id] != 0u && last[id] != 4u)) atomicAdd(wrong, 1u);
  while (isTaken()) while (taken != 0u) { ++tries[id]; ++n; }
  work();
  uint turn = atomicAdd(next, 1u);
  while (now != turn) { ++tries[id]; ++n; }
  ++count;
  memoryBarrierBuffer();
  ++now;
  if (atomicCompSwap(state, 0u, 1u) == 0u) state = 2u;
  else while (state != 2u) { atomicAdd(tries[id], 1u); ++n; }
  atomicAdd(count, 1u);
  if (tries[id] + near[id] + rounds != n) atomicAdd(wrong, 1u);
  near[id] = 0u;
}
