#version 320 es
// A lock is given back in each of 64 cases, before the next round.
// run -O2
// buffer N u32  0 0
// result N u32  0 160
#define CASE(k) case k: ++sum; memoryBarrierBuffer(); atomicExchange(lock, 0u); round += k & 1u; continue;
#define CASES(k) CASE(k) CASE(k + 1u) CASE(k + 2u) CASE(k + 3u) CASE(k + 4u) CASE(k + 5u) CASE(k + 6u) CASE(k + 7u)
layout(local_size_x = 64) in;
layout(std430, binding = 0) coherent buffer N { uint lock, sum; };
void main() {
  for (uint round = 0u; round < 3u; ++round) {
    while (atomicCompSwap(lock, 0u, 1u) != 0u);
    switch (gl_LocalInvocationIndex) {
      CASES(0u) CASES(8u) CASES(16u) CASES(24u) CASES(32u) CASES(40u) CASES(48u) CASES(56u)
    }
    atomicExchange(lock, 0u);
  }
}
