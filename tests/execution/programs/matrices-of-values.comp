#version 320 es
// A matrix in a structure or an array that a list or a choice took out of a block has no gaps and no rows any more.
// run --all
// uniform U f32 1 3 0 0 2 4 0 0 5 7 0 0 6 8 0 0 1 2 3 0 4 5 6 0
// result R f32 4 4 4 7 8 8 8 4 2
// buffer R f32 9 * 0
precision highp float; precision highp int;
layout(local_size_x = 1) in;
struct S { mat2 a[2]; mat2x3 v; };
layout(std140, row_major) uniform U { S s; } u;
layout(std430) buffer R { float r[9]; };
int n = 0;
void main() {
  S x; int one = int(u.s.a[0][0].x);
  mat2 m = (n++, u.s).a[0]; r[0] = m[1].y;
  m = (n++, u.s.a)[0]; r[1] = m[1].y;
  m = (n < 100 ? u.s : x).a[one - 1]; r[2] = m[1].y;
  r[3] = ((n++, u.s).a[one - 1] * vec2(1, 2)).x;
  m = (n++, u.s).a[one]; r[4] = m[1].y; m = (n++, u.s.a)[one]; r[5] = m[1].y; mat2 k[2] = (n++, u.s).a; r[6] = k[1][1].y;
  mat2x3 q = (n++, u.s).v; r[7] = q[0].y; r[8] = q[1].x;
}
