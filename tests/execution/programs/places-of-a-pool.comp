#version 320 es
// Sixteen invocations share three places for notes. Each looks for one that is free, and waits longer each time.
// run --all
// groups 2 1 1
// buffer B u32 8 * 0
// result B u32 0 0 0 16 0 ? ? ?
layout(local_size_x = 8) in;
layout(std430, binding = 0) coherent buffer B { uint taken[3], count, wrong, notes[3]; };
void main() {
  uint id = gl_GlobalInvocationID.x, place = id % 3u, waste = 0u;
  for (uint tries = 1u; atomicCompSwap(taken[place], 0u, 1u) != 0u; ++tries) {
    place = (place + 1u) % 3u;
    for (uint i = 0u; i < min(tries, 4u); ++i) waste |= wrong;
  }
  notes[place] = id;
  atomicAdd(count, 1u);
  if (notes[place] != id || waste != 0u) atomicAdd(wrong, 1u);
  atomicExchange(taken[place], 0u);
}
