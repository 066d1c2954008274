#version 320 es
// Each round takes a lock and gives it back. The loop itself waits for nobody, so all meet behind it.
// groups 2 1 1
// buffer Sums u32 21 * 0
// buffer There u32 9 * 0
// result Sums u32 19 * 0 8 0
layout(local_size_x = 8) in;
layout(std430, binding = 0) coherent buffer Sums { uint locks[8], sums[13]; };
layout(std430, binding = 1) coherent buffer There { uint stop, next, served, there[6]; };
void main() {
  int id = int(gl_LocalInvocationID.x);
  uint low = uint(min(id, (id + 1) % 8)), high = uint(max(id, (id + 1) % 8));
  for (uint x1 = 0u; x1 < 1u; ++x1) {
    do { if (atomicOr(stop, 0u) == 9u) return; } while (atomicExchange(locks[low], 1u) != 0u);
    if (id < 6) {
      if ((id & 6) != 0) {
        atomicExchange(locks[low], 0u);
        break;
      }
      atomicExchange(locks[low], 0u);
    }
    else {
      for (uint x3 = 0u; x3 < 2u; ++x3) {
        atomicAdd(sums[11], 1u);
      }
      if (id < 1) {
        atomicExchange(locks[low], 0u);
        break;
      }
      atomicExchange(locks[low], 0u);
    }
  }
  atomicAdd(there[3u * gl_WorkGroupID.x + 0u], 1u);
  while (there[3u * gl_WorkGroupID.x + 0u] != 8u);
  if (id == 0) atomicAnd(locks[high], 0xffffffffu);
  uint x5 = atomicAdd(next, 1u);
  while (atomicAdd(served, 0u) != x5);
  atomicAdd(served, 1u);
}
