#version 310 es
// A sum of all numbers in one pass: groups ask those before them for theirs, and wait until they are there.
// groups 6 1 1
// buffer State u32 9 * 0
// buffer Output u32 6 * 0
// result Output u32 0 2208 4480 6816 9216 11680
precision highp int;
const uint Group = 64u, HasOwn = 0x40000000u, HasAll = 0x80000000u, Flags = HasOwn | HasAll;
layout(local_size_x = 64) in;
layout(std430, binding = 0) coherent volatile buffer State { uint ticket; uint parts[8]; } state;
layout(std430, binding = 1) restrict writeonly buffer Output { uint before[]; };
shared uint sums[Group], mine;
void main() {
  uint id = gl_LocalInvocationIndex;
  if (id == 0u) mine = atomicAdd(state.ticket, 1u);
  barrier();
  uint part = mine;
  sums[id] = 1u + id + part + 2u;
  for (uint step = 1u; step < Group; step <<= 1) {
    barrier();
    uint other = id >= step ? sums[id - step] : 0u;
    barrier();
    sums[id] += other;
  }
  if (id < Group - 1u) return;
  uint own = sums[id], sum = 0u;
  atomicExchange(state.parts[part], own | (part == 0u ? HasAll : HasOwn));
  for (int at = int(part) - 1; at >= 0;) {
    uint seen = atomicOr(state.parts[at], 0u);
    if ((seen & Flags) == 0u) continue;
    sum += seen & ~Flags;
    if ((seen & HasAll) != 0u) break;
    --at;
  }
  atomicExchange(state.parts[part], own + sum | HasAll);
  before[part] = sum;
}
