#version 310 es
// Who doesn't get the lock gives up in the end, by a number of tries or by a word from outside. That must not divide the loop.
// run --all
// groups 1 1 1
// buffer Sums u32 0 6 * 0
// result Sums u32 0 8 28 12 0 0 0
layout(local_size_x = 8) in;
layout(std430, binding = 0) buffer Sums { uint stop, sums[6]; };
shared uint locks[3];

void main() {
  uint id = gl_LocalInvocationIndex, tries = 0u;
  if (id < 3u) locks[id] = 0u;
  barrier();
  while (true) {
    if (tries == 1000000u) return;
    if (atomicCompSwap(locks[0], 0u, 1u) == 0u) break;
    ++tries;
  }
  atomicAdd(sums[0], 1u);
  atomicExchange(locks[0], 0u);
  do {
    if (++tries > 2000000u) return;
  } while (atomicExchange(locks[1], 1u) != 0u);
  atomicAdd(sums[1], id);
  atomicExchange(locks[1], 0u);
  while (stop != 1u && atomicExchange(locks[2], 1u) != 0u);
  if (id == 5u)
    atomicAdd(sums[2], 5u);
  else
    atomicAdd(sums[2], 1u);
  atomicExchange(locks[2], 0u);
}
