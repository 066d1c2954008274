#version 320 es
// Who has the lock gives it back on three ways, two of which return. The others wait for each other, and one changes it once
// more. Who waits for the next lock too long would leave a note.
// run --all
// groups 2 1 1
// buffer B u32 22 * 0
// buffer D u32 3 * 0
// result B u32 0 2 2 2 10 0 0  12 0
// result D u32 0 6 6
layout(local_size_x = 8) in;
layout(std430, binding = 0) coherent buffer B { uint lock, count, a[4], second, sum, note; };
layout(std430, binding = 1) coherent buffer D { uint stop, there[2]; };
void main() {
  uint id = gl_LocalInvocationID.x, group = gl_WorkGroupID.x, tries = 0u;
  while (atomicExchange(lock, 1u) != 0u)
    if (a[3] != 0u) return;
  if (id == 3u) {
    count++;
    atomicExchange(lock, 0u);
    return;
  }
  switch (id) {
  case 1u: a[0]++; break;
  case 2u: a[1]++; atomicExchange(lock, 0u); return;
  default: a[2]++;
  }
  atomicExchange(lock, 0u);
  atomicAdd(there[group], 1u);
  while (there[group] != 6u);
  if (id == 0u) atomicExchange(lock, 0u);
  while (atomicCompSwap(second, 0u, 1u) != 0u)
    if (++tries > 1000000u) {
      note = 1u;
      return;
    }
  sum++;
  atomicExchange(second, 0u);
}
