#version 320 es
// Corners of the language: the order of effects, aliases, scopes, shapes of matrices, bits.
// run --chip q100v1
// uniform n i32 2
// uniform f f32 1.5
// buffer Out i32 200 * 0
// result Out i32 1 12 3 4 3 3000 2000 1000 2000 1000 4000 4000 1000 2000 0 1 2 0 4 5 9 6000 6000 0 1 6 130 5 1 3 1 2 3 4 5 30 11 5 2 5 2 99 99 92 5 80 7 2500 7 2 -2 1 -3 1 -5 -4 -3 20 4 -1 3 32 6 32000 27000 7000 9500 12000 1 4000 5000 9000 7000 2000 8000 1000 9000 1500 563 0 0 0 4000 5000 6000 750 4 -600 -1 6000 -500 -1000 4 -5 -1 -10 0 1 3000 4000 4000 6000 0 0 6 4 0 0 6 4 1 1 1 2 5000 1000 5000 200 3 400 41 42 122
precision highp float; precision highp int;
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer Out { int o[200]; };
uniform int n; uniform float f;
int k = 0;
void put(int x) { o[k++] = x; }
void put(float x) { o[k++] = int(floor(x * 1000.0 + 0.5)); }
void put(bool b) { put(b ? 1 : 0); }
void put(vec3 v) { put(v.x); put(v.y); put(v.z); }
void put(ivec4 v) { for (int i = 0; i < 4; i++) put(v[i]); }
void inc(inout int x, inout int i) { i++; x += 10; i++; }
void swap(inout float a, inout float b) { float t = a; a = b; b = t; }
void turn(inout vec3 v) { v = v.yzx; v.x += 1.0; }
int side = 0;
bool touch(bool r) { side++; return r; }
int bump(int r) { side += r; return r; }
struct P { int a; vec2 b; }; struct Q { P p[2]; ivec3 c; };
P makeP(int x) { return P(x, vec2(x, x + 1)); }
int[3] three(int x) { return int[3](x, x * 2, x * 3); }
int sum(int a[3]) { a[0] += 100; return a[0] + a[1] + a[2]; }
int over(int x) { return 1; } int over(uint x) { return 2; } int over(float x) { return 3; } int over(vec2 x) { return 4; } int over(ivec2 x) { return 5; }
int g1 = 3; int g2 = 4 + 3 * 2;
const int big[] = int[](5, 6, 7, 8);
void outs(out int a, out int b) { a = 1; b = 2; a = b + 3; }
int early(int x) { for (int i = 0; i < 10; i++) { if (i * x > 12) return i; switch (i) { case 3: if (x == 7) return -3; continue; case 5: break; default: if (x < 0) break; } side += i; } return 99; }
void main() {
  int a[4] = int[4](1, 2, 3, 4); int i = n - 1;
  inc(a[i], i); put(ivec4(a[0], a[1], a[2], a[3])); put(i);
  vec3 v = vec3(1, 2, 3); swap(v.x, v.z); put(v); turn(v.zxy); put(v); swap(v[n], v[n - 2]); put(v);
  bool b = touch(false) && touch(true); put(b); put(side); b = touch(true) || touch(false); put(side); b = touch(true) ^^ touch(true); put(b); put(side);
  put(n > 1 ? bump(5) : bump(7)); put(side);
  Q q; q.p[n - 1] = makeP(4); q.p[0] = q.p[1]; q.p[0].b.yx += vec2(1, 2); q.c = ivec3(7); put(q.p[0].b.x); put(q.p[0].b.y); put(q.p[0] == q.p[1]); q.p[0] = makeP(4); put(q.p[0] == q.p[1]);
  put(three(n)[2]); int t[3] = three(5); put(sum(t)); put(t[0]); put(t == three(5)); put(t.length());
  put(over(1)); put(over(1u)); put(over(1.0)); put(over(vec2(1))); put(over(ivec2(1)));
  put(g1 * g2); put(big[n] + big.length()); int c, d; outs(c, d); put(c); put(d);
  side = 0; put(early(3)); put(early(7)); put(early(-1)); put(early(1)); put(side);
  int w = 0; do { w++; if (w == 2) continue; if (w > 5) break; } while (w < 4 || w == 4 && n == 2); put(w);
  for (int i = 0, j = 10; i < j; i += 3, --j) w += i * j; put(w);
  { int n = 7; put(n); { float n = 2.5; put(n); } put(n); } put(n);
  int x = 5; x <<= 2; x |= 3; x ^= 9; x %= 7; x = -x; put(x); put(~x); put(-7 / n); put(uint(-1) >> 28u == 15u); put(int(-3.9 * f)); put(int(0xfffffff0u) >> 2);
  put(bitfieldExtract(-9, 2, 5)); put(bitfieldInsert(0, 5, n, 3)); put(findMSB(-17)); put(findMSB(0)); put(findLSB(24)); put(bitCount(-1)); put(int(bitfieldReverse(6u) >> 28));
  mat2x3 m = mat2x3(1, 2, 3, 4, 5, 6); mat3x2 s = transpose(m); mat2 p = s * m; put(p[0][1]); put((m * s)[n][0]); put(m * vec2(1, f)); put(vec3(1, 2, 3) * m == vec2(14, 32));
  m[n - 1][n] = 9.0; m[0].zx = vec2(8, 7); put(m[1]); put(m[0]); mat4 m4 = mat4(m); put(m4[2][2]); put(m4[1][2]); mat3 m3 = mat3(mat4(f)); put(m3[1][1]); m3 /= 2.0; m3[0] *= m3; put(m3[0]); m3 = mat3(vec4(1, 2, 3, 4), vec2(5, 6), 7, vec2(8, 9)); put(determinant(m3)); put(m3[1]);
  int e; vec2 fr; ivec2 ex; fr = frexp(vec2(f * 8.0, -0.3), ex); put(fr.x); put(ex.x); put(fr.y); put(ex.y); put(ldexp(f, n)); float whole; put(modf(-f, whole)); put(whole);
  uint hi, lo; umulExtended(0xffffffffu, uint(n) + 3u, hi, lo); put(int(hi)); put(int(lo)); int sh, sl; imulExtended(-5, n, sh, sl); put(sh); put(sl); uint carry; put(int(uaddCarry(0xfffffffeu, uint(n), carry))); put(int(carry));
  vec4 z = vec4(0); z.wzyx.yx = vec2(3, 4); put(z.z); put(z.w); z[n]++; put(z.z++); put(++z.z); ivec4 iz = ivec4(z); put(iz++); put(--iz);
  put(any(lessThan(v, v.zxy))); put(all(equal(ivec2(n), ivec2(2)))); put(not(bvec2(true, false)).y); put(mix(1, 2, n == 2)); put(mix(vec3(1), vec3(5), bvec3(true, false, true)));
  switch (n) { case 1: put(100); case 2: put(200); case 3: { int n = 3; put(n); } default: put(400); break; case 5: put(500); }
  switch (n + 5) { default: put(41); case 3: put(42); break; case 4: put(43); }
  put(k);
}
