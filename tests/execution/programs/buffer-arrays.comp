#version 320 es
// Each buffer of an array has a slot of its own.
// run --all --option GLAPIType=1
// groups 1 1 1
// buffer S[0] i32 1 2 3
// buffer S[1] i32 4 5 6
// uniform Choice i32 1
// result O i32 4 5 15 3 2
precision highp float; precision highp int;
layout(local_size_x = 1) in;
layout(set = 0, binding = 0) buffer S { int n; int data[]; } s[2];
layout(set = 0, binding = 2) uniform Choice { int chosen; };
layout(set = 3, binding = 0x7) buffer O { int o[]; };
void main() {
  o[0] = s[1].n;
  o[1] = atomicAdd(s[1].data[0], 10);
  o[2] = s[1].data[0];
  o[3] = s[0].data[chosen];
  o[4] = s[1].data.length();
}
