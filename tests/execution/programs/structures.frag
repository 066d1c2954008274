#version 310 es
// input v f32 1.5 -2.0 3.25 0.5 | -0.5 2.0 1.0 4.0 | 7.0 -8.0 0.25 -1.0
// input k i32 0 1 2 3 | 3 2 1 0 | 2 5 -3 7
// uniform u f32 1 2 3 4 5 6 7 8 9 10 11 12
// uniform g i32 5
// result o f32 11.015544 13.992398 11.997438 10.523231 | 9.023572 21.998976 20.001171 0.5123714 | 21.010996 24.998604 29.997557 20.008247
// result oi i32 16 1005 -1 12 | 121 2 -1 12 | 108 25 10 16
// near 0.001
precision highp float; precision highp int;
in vec4 v; flat in ivec4 k; uniform vec4 u[3]; uniform int g;
layout(location = 0) out vec4 o; layout(location = 1) out ivec4 oi;
struct A { float x; vec2 y[3]; }; struct B { A a[2]; mat2 m; };
void f(in A a, out vec2 b, inout float c) { b = a.y[1] + a.x; c *= b.y; a.x = 100.0; }
B make(float x) { B b; for (int i = 0; i < 2; i++) { b.a[i].x = x + float(i); for (int j = 0; j < 3; j++) b.a[i].y[j] = vec2(x, float(i * 3 + j)); } b.m = mat2(x, 1.0, 2.0, x); return b; }
int fib(int n) { int a = 0, b = 1; while (n-- > 0) { int t = a + b; a = b; b = t; } return a; }
void main() {
  B b = make(v.x); B c = b; c.a[1].y[2] = vec2(7.0); vec2 r; float s = 2.0;
  f(c.a[k.x & 1], r, s);
  vec4 w = u[k.y % 3 < 0 ? 0 : k.y % 3]; w[k.x & 3] = r.x; w.yx += w.zw;
  mat2 m = b.m * c.m + outerProduct(r, v.zw); m[k.z & 1] *= 2.0; m = inverse(m + mat2(40.0));
  o = w + vec4(m[0], m[1]) + vec4(b == c, b != c, s, c.a[1].x);
  uint q = uint(k.w + 8); q = (q << 3) ^ (q >> 1) | 1u; q %= 13u;
  oi = ivec4(fib(g + k.x), int(q), bitfieldExtract(k.z * 1000, 3, 7), findMSB(k.w + 9));
  switch (k.x) { case 0: oi.x += 1; case 1: oi.x += 10; break; case 2: { oi.x -= 5; } default: oi.x += 100; }
  oi.y += int(v.x) - int(round(v.y)) + (v.z > 0.5 && v.w < 1.0 ? 1000 : 0);
  ivec3 t = ivec3(greaterThan(v.xyz, vec3(1.0))); oi.z += t.x + t.y * 2 + t.z * 4; oi.w = any(isnan(v)) ? -1 : oi.w << 2;
}
