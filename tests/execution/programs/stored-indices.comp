#version 320 es
// uniform zero i32 0
// buffer Io i32 0 0 0 0
// result Io i32 12 0 0 3
// The shader itself has stored which element of a constant it reads, and only unrolled loops tell that
// there is none. It has any value, and no test of it takes anything else away.
precision highp int;
layout(local_size_x = 1) in;
uniform int zero;
layout(std430, binding = 0) buffer Io { int stored, unexpected, rounds, last; };
shared int place;

void main() {
  int sum = 2;
  for (int i = 0; i < 5; ++i) sum += i;
  stored = place = sum;
  unexpected = rounds = 0;
  if (ivec4(2, 3, 5, 7)[stored] == 1000) unexpected = 1;
  for (int i = zero; ivec3(2, 3, 5)[place] > 1000 + i; ++i) rounds = i + 1;
  last = 3;
}
