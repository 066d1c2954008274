#version 320 es
// Locks in shared memory, in a buffer that nobody calls coherent and in an image are given back by plain stores, and who has
// a ticket reads plainly whose turn it is.
// run --all
// groups 2 1 1
// image locks[0] 4x1  0 0 0 0 | 0 0 0 0 | 0 0 0 0 | 0 0 0 0
// image locks[1] 2x1  0 0 0 0 | 0 0 0 0
// buffer Sums u32 12 * 0
// result Sums u32 24 0 16  8 8 8 8  0 8 8 8 8
precision highp int;
layout(local_size_x = 8) in;
layout(std430, binding = 0) buffer Sums { uint sum, taken, served, ring[4], unused, counts[4]; };
layout(r32ui, binding = 0) coherent uniform highp uimage2D locks[2];
shared uint own, both, next, now;

void lock(uint i) { while (imageAtomicExchange(locks[0], ivec2(i, 0), 1u) != 0u); }
void unlock(uint i) { imageStore(locks[0], ivec2(i, 0), uvec4(0u)); }

void main() {
  uint id = gl_LocalInvocationIndex, a = id % 4u, b = (a + 1u) % 4u;
  own = both = next = now = 0u;
  barrier();
  for (bool done = false; !done;)
    if (atomicCompSwap(own, 0u, 1u) == 0u) {
      ++both;
      own = 0u;
      done = true;
    }
  while (atomicExchange(own, 1u) == 1u);
  ++both;
  own = 0u;
  uint turn = atomicAdd(next, 1u);
  while (now != turn);
  ++both;
  ++now;
  barrier();
  if (id == 0u) atomicAdd(sum, both / 2u);

  while (atomicCompSwap(taken, 0u, 1u) != 0u);
  ++served;
  taken = 0u;

  lock(min(a, b)); // each has two of a ring
  lock(max(a, b));
  ++ring[a];
  ++ring[b];
  unlock(max(a, b));
  unlock(min(a, b));

  uint ticket = imageAtomicAdd(locks[1], ivec2(0, 0), 1u);
  while (imageLoad(locks[1], ivec2(1, 0)).x != ticket);
  ++counts[a];
  ++counts[b];
  imageStore(locks[1], ivec2(1, 0), uvec4(ticket + 1u));
}
