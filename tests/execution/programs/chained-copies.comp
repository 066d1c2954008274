#version 320 es
// Arrays and structures from blocks, where their parts lie apart, are values in assignments, lists
// of expressions, constructors and comparisons; so is what a vector held before its parts moved.
// groups 1
// uniform U f32 1 0 0 0 2 0 0 0  3 4 5 0 6 7 8 0   11 0 0 0 12 0 0 0  13 14 15 0 16 17 18 0
// buffer B f32 21 22 0 0 23 24 25 0 26 27 28 0
// result Out f32 2 7 12 17  2 8 22 28  12 7 1 0  24 7 2 8  12 22 27 3  4 5 4 5
layout(local_size_x = 1) in;
struct S { float a[2]; mat2x3 m; };
layout(std140, binding = 0) uniform U { S s, t; };
layout(std430, binding = 0) buffer B { S b; };
layout(std430, binding = 1) buffer Out { float r[24]; };
int n = 0;
S last(S x) { S y; return y = x; }
S fromBlock() { return (n++, b); }
void main() {
  S x, y, z;
  x = y = s, z = (n++, t);
  r[0] = x.a[1], r[1] = x.m[1].y, r[2] = z.a[1], r[3] = z.m[1].y;
  r[4] = (y = s).a[1], r[5] = (n++, s).m[1].z;
  r[6] = fromBlock().a[1], r[7] = last(b).m[1].z;
  r[8] = last((n++, t)).a[1], r[9] = last(y = s).m[1].y;
  r[10] = float((y = s) == (n++, s)), r[11] = float((x = t) == s);
  mat2x3 p, q = (n++, b.m);
  r[12] = q[0].y, r[13] = (p = s.m)[1].y;
  float w[2] = (n++, s.a);
  r[14] = w[1];
  x = b;
  S both[2] = S[2](t, b);
  float rows[2][2] = float[2][2](s.a, b.a);
  r[16] = both[0].a[1], r[17] = rows[1][1], r[18] = both[1].m[1].y;
  r[19] = float(b == (n++, x)) + 2.0 * float((n++, x) == b);
  x = b = s, ++x.m[1].y;
  r[15] = x.m[1].y;
  vec3 v = vec3(3.0, 4.0, 5.0);
  r[20] = (v.xy = v.yz).x, r[21] = (v = v.zxy).x, r[22] = (v.yxz = v).y, r[23] = v.y;
}
