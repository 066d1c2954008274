#version 320 es
// Fragments of two pixels are put in order, as for transparency: each pixel has a lock.
//
// input v f32 0 | 1 | 2 | 3 | 4 | 5 | 6 | 7
// buffer Locks u32 0 0
// buffer Pixels u32 10 * 0
// result Pixels u32 4 6 4 2 0 4 7 5 3 1
precision highp float;
precision highp int;
layout(location = 0) in float v;
layout(std430, binding = 0) coherent buffer Pixels { uint pixels[]; };
layout(std430, binding = 1) coherent buffer Locks { uint locks[]; };

void main() {
  uint depth = uint(v), pixel = depth & 1u, first = pixel * 5u;
  bool done = false;
  while (!done) {
    if (atomicCompSwap(locks[pixel], 0u, 1u) == 0u) {
      memoryBarrier();
      uint at = first + ++pixels[first];
      for (; at > first + 1u && pixels[at - 1u] < depth; --at)
        pixels[at] = pixels[at - 1u];
      pixels[at] = depth;
      memoryBarrier();
      atomicExchange(locks[pixel], 0u);
      done = true;
    }
  }
}
