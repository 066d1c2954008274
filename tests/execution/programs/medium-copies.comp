#version 320 es
// A structure in a block keeps 32 bits for medium precision. A copy has 16, and still equals it.
// run --all
// uniform U f32 1 2 0 0 3 4 0 0
// uniform V i32 -1 -2 3 0 -4 0 0 0
// buffer R f32 6 * 0
// result R f32 1 1 0 1 1 1
precision mediump float; precision mediump int;
layout(local_size_x = 1) in;
struct S { mat2 m; };
layout(std140) uniform U { S s; };
struct N { ivec3 v; int i[1]; };
layout(std140) uniform V { N n; };
layout(std430) buffer R { float r[6]; };
void main() {
  S copy = s;
  r[0] = float(copy == s), r[1] = float(s == copy), r[2] = float(copy != s), r[3] = float((copy = s) == s);
  N numbers = n;
  r[4] = float(numbers == n), r[5] = float(n == numbers);
}
