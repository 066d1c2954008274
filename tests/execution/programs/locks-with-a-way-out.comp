#version 320 es
// Who waits for the lock may also give up and return. Behind it all wait for each other, and one changes it once more.
// run --all
// groups 2 1 1
// buffer B u32 4 * 0
// buffer D u32 3 * 0
// result B u32 0 16 0 0
// result D u32 0 8 8
layout(local_size_x = 8) in;
layout(std430, binding = 0) coherent buffer B { uint lock, count, unused[2]; };
layout(std430, binding = 1) coherent buffer D { uint stop, there[2]; };
void main() {
  while (atomicExchange(lock, 1u) != 0u)
    if (stop != 0u) return;
  count++;
  atomicExchange(lock, 0u);
  atomicAdd(there[gl_WorkGroupID.x], 1u);
  while (there[gl_WorkGroupID.x] != 8u);
  if (gl_LocalInvocationID.x == 0u) atomicExchange(lock, 0u);
}
