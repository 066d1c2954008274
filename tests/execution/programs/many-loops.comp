#version 310 es
// So many loops in a row that the passes for loops would take seconds.
// run --chip q100v1
// groups 1
// buffer In i32 9
// result Out u32 3585269769 3302518848 2722432161 3266650172 4000943289 3212229984 680783001 675450204
layout(local_size_x = 8) in;
layout(std430, binding = 0) buffer In { int start; };
layout(std430, binding = 1) buffer Out { uint sums[8]; };

#define ONCE for (int i = 0; i < 5; ++i) { sum = sum * 5u + uint(i); parts[i] ^= sum; }
#define EIGHT(X) X X X X X X X X

void main() {
  uint id = gl_LocalInvocationID.x, sum = id * 7u + uint(start);
  uint parts[8];
  for (int i = 0; i < 8; ++i) parts[i] = sum * uint(i);
  EIGHT(EIGHT(EIGHT(ONCE)))
  sums[id] = sum + parts[(id * 3u) & 7u];
}
