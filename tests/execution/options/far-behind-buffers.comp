#version 320 es
// An index far behind the end of a buffer doesn't come back into it when it is multiplied.
// run --all --option EnableRobustBufferAccess2=1
// uniform k i32 268435456 1073741824 1073741825 536870912 357913942 2147483647
// buffer A i32 1 2 3 4 5 6 7 8 9 10 11 12
// buffer B i32 1 2 3 4 5 6 7 8 9 10 11 12
// buffer R i32 18 * 77
// result R i32 18 * 0
// result A i32 1 2 3 4 5 6 7 8 9 10 11 12
// result B i32 1 2 3 4 5 6 7 8 9 10 11 12
precision highp float; precision highp int;
layout(local_size_x = 1) in;
struct S { int a, b, c; };
uniform int k[6];
layout(std430, binding = 0) buffer A { ivec4 a[]; };
layout(std430, binding = 1) buffer B { S b[]; };
layout(std430, binding = 2) buffer R { int r[]; };
void main() {
  for (int i = 0; i < 6; ++i) {
    r[i] = a[k[i]].x;
    r[6 + i] = b[k[i]].b;
    r[12 + i] = atomicAdd(a[k[i]].y, 1);
    b[k[i]].c = 5;
    a[k[i]] = ivec4(9);
  }
  a[268435456] = ivec4(r[0] + a[536870912].x);
}
