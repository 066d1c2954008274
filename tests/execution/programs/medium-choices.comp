#version 320 es
// A choice between a structure in a block and one of medium precision keeps large unsigned numbers.
// uniform c i32 0
// uniform k i32 65535
// buffer B i32 1 2 32768 40000 0 0
// result B i32 32768 40000 32768 40000 32768 40000
precision highp int;
layout(local_size_x = 1) in;
uniform int c;
uniform mediump uint k;
struct S { mediump uvec2 m; };
layout(std430, binding = 0) buffer B { S s; S t; highp uvec2 r; } b;
void main() {
  b.s = (c == 1 ? b.s : S(b.t.m));
  b.r = uvec2(b.s.m);
}
