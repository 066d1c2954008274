#version 320 es
// A thousand computations in a row, in front of a loop and of a condition that end with them.
// run --stack 1024
// groups 1 1 1
// buffer Sums i32 3 0
// result Sums i32 3 3670398393
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer Sums { uint count, sum; };

#define MIX a += b * 3u + count; b += a * 5u + count;
#define STEP c = c * 3u + 1u;
#define TEN(X) X X X X X X X X X X

void main() {
  uint a = count, b = 2u, c = count;
  TEN(TEN(MIX MIX MIX MIX MIX))
  for (uint k = b; k < b + 3u; ++k)
    sum += k * a;
  for (uint k = 0u; k < count; ++k) {
    TEN(TEN(STEP STEP STEP STEP STEP STEP STEP STEP STEP STEP))
    if (c == 7u)
      break;
  }
  sum ^= c;
}
