#version 320 es
// Loops in a row that mix the same four numbers: the way from the last one to the first is long for the stack of a thread.
// run --stack 1024
// groups 1 1 1
// buffer Sums i32 3 0
// result Sums i32 3 2667673028
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer Sums { uint count, sum; };

#define MIX(A, B) B += A * 3u + i;
#define ROW MIX(a, b) MIX(b, c) MIX(c, d) MIX(d, a)
#define LOOP for (uint i = 0u; i < count; ++i) { ROW ROW ROW ROW ROW ROW ROW ROW ROW ROW ROW ROW ROW ROW ROW }

void main() {
  uint a = 1u, b = 2u, c = 3u, d = 4u;
  LOOP LOOP LOOP LOOP LOOP LOOP LOOP LOOP
  sum = a ^ b ^ c ^ d;
}
