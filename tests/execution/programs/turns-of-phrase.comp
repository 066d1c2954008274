#version 320 es
// What one can say in the language, but seldom does: names that hide others, conditions that declare, macros in macros.
// groups 1 1 1
// buffer R f32 72 * 0
// result R f32 5.0 11.0 6.0 10.0 20.0 302.0 7.0 1.0 42.0 8.0 14.0 2.0 -7.0 10.5 79.0 96.0 -2.0 -1.0 3.0 -5.0 268435460.0 12.0 5.0 9.0 1.0 3.0 2.5 7.0 17.0 6.0 2.0 13.0 32.0 1.0 22.0 3.0 4294967000.0 9.0 1.0 1.0 10.0 2.0 30.0 6.0 -1.0 8.0 5.0 14.0 0.5 1.0 1.0 -2147483600.0 2147483600.0 100.0 1.0 3.0 24.0 1.0 1.5 2.0 3.0 4.0 33.0 8.0 0.0 3.0 255.0 6.0 0.05 2.0 20.0 1.0
precision highp float;
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer R { float result[]; };
const struct Box { int w, h; float area; } unit = Box(1, 1, 1.); Box make(int w, int h) { return Box(w, h, unit.area * float(w * h)); }
float[3] third(float a[3]) { float t = a[0]; a[0] = a[2]; a[2] = t + a[1]; return a; }
#define TWICE(x) PLUS(x, x)
#define PLUS(a, b) ((a) + (b))
#define f(x) (x + 3)
#define SUM3(a, \
  b,  \
  c)  (a /* first */ + b + c) // and this \
  too
#define A 2
#if (A > 1 && !defined(B)) || A == 7
#define KIND 1.
#elif A
#define KIND 2.
#else
#error no
#endif
#if A - 2
#define KIND3 1.
#elif A * 2 == 4 && (A << 1 | 1) == 5 && ~A == -3 && A % 2 == 0
#define KIND3 3.
#endif
float loop(int n) { float s = 0.; do { if (n == 2) continue; s += float(n) * .5; } while (--n > 0); return s + .5; }
float pick(int i) { switch (i) { case 0: return 1.; case 1: case 2: { int i = 5; return float(i); } default: break; } return 12.; }
void swap(inout float a, inout float b) { float t = a; a = b; b = t; }
void both(inout vec2 a) { a += vec2(1, 0); }
struct Tri { vec3 p; ivec2 q; }; float total(const Tri t[2]) { float s = 0.; for (int i = 0; i < t.length(); ++i) s += dot(t[i].p, vec3(1)) + float(t[i].q.x + t[i].q.y); return s; }
struct Row { int k[2]; mat2 m; }; const Row Tab[2] = Row[2](Row(int[2](1, 2), mat2(1, 2, 60, 4)), Row(int[2](30, 40), mat2(0)));
int countdown(int n) { int r = 0; for (; n-- > 0; ) ++r; return r; }
float over(int a) { return 1.; } float over(float a) { return 2.; } float over(uint a) { return 10.; } float over(vec2 a) { return 20.; }
float early(); float early() { for (int i = 0; ; ++i) for (int j = 0; j < 9; ++j) if (i * j == 12) return float(i + j); }
void main(void) {
  { float distance = distance(vec2(0), vec2(3, 4)); result[0] = distance; }
  { int dot = int(dot(vec2(1, 2), vec2(3, 4))); result[1] = float(dot); }
  { int n = 0; while (bool go = n < 6) { if (!go) break; ++n; } result[2] = float(n); }
  { int n = 0; for (int i = 4; bool more = i > 0; --i) n += more ? i : 100; result[3] = float(n); }
  { float s = 0.; for (int i = 0, j = 6; i < j; ++i, --j) s += float(i * j) + 2. * float(i == 1) + 3. * float(j == 5) + 1.0 * float(i==0) + float(j==4)*.0 + float(i==2); result[4] = s; }
  { float[2] a[3]; a[0][0] = 1.; result[5] = float(a.length() * 100 + a[0].length()); }
  { int[3] a, b[2]; b[1] = int[](5, 6, 7); a = b[1]; result[6] = float(b[1][2]); }
  { float q[2][2]; q[0] = float[](1., 2.); q[1][0] = 3.; q[1][1] = 4.; result[7] = float(float[2][2](float[2](1., 2.), float[](3., 4.)) == q); }
  {  result[8] = make(6, 7).area; }
  { struct P { float x, y; } p = P(3., 5.), q; q = p; { struct P { int y; } p = P(9); q.x = float(p.y); } p.y = q.x - 1.; result[9] = p.y; }
  {  result[10] = third(float[3](4., 5., 6.))[2] + third(float[3](4., 5., 6.))[1]; }
  { vec4 v = vec4(1, 2, 3, 4); v.xz = v.yw - v.zy;  result[11] = v.z; }
  { mat2x3 m = mat2x3(1, 2, 3, 4, 5, 6); m[1].zy = m[0].xy * -4.; m[0].xyz--; result[12] = m[1].y + m[0][1]; }
  { vec3 v; float w = modf(4.0 + 3.5 - 4.0 + 4.0, v.y); w += 3.0; result[13] = w + v.y; }
  { ivec2 e; float f = frexp(12.0, e.y); result[14] = f * 100. + float(e.y); }
  {  result[15] = ldexp(3.0, 5); }
  {  result[16] = float(-7 / 3); }
  { int i = -5; result[17] = float(i >> 4); }
  { int i = 123; result[18] = float(bitfieldExtract(i, 4, 0) + findLSB(0) + findMSB(-1) + 5); }
  { int i = -5; result[19] = float(bitfieldExtract(i, 0, 32)); }
  { int i = -5; result[20] = float(uint(i) >> 4u); }
  {  result[21] = TWICE(TWICE(3.)); }
  {  result[22] = float(f (2)); }
  {  result[23] = SUM3 (2., 3., 4.); }
  {  result[24] = KIND; }
  {  result[25] = KIND3; }
  {  result[26] = loop(3); }
  { int x = 4, y = x--; y = x; x++; result[27] = float(x + y); }
  {  result[28] = pick(2) + pick(5); }
  {  result[29] = length(vec3(2., 4., 4.)); }
  {  result[30] = inversesqrt(.25); }
  { vec2 a = vec2(3, 1); swap(a.x, a.y); result[31] = a.x * 10. + a.y; }
  { vec2 a = vec2(3, 1); both(a.yx); result[32] = a.x * 10. + a.y; }
  { int i = 1; { int i = i + 1; i++; } result[33] = float(i); }
  { float t = 0.; for (int i = 0; i < 2; i++) { t += float(i) + 10.5; } result[34] = t; }
  {  result[35] = float(int(2.9) + int(-0.9) + int(true)); }
  {  result[36] = float(uint(4294967040.0)); }
  { int k = int(any(bvec3(0, 0, 1))) + 2 * int(!all(bvec2(1, 0))) * 4; result[37] = float(k); }
  {  result[38] = vec2(1.,2.) == vec2(1.,2.) ? 1. : 0.; }
  {  result[39] = float(true ^^ false && true || false); }
  {  result[40] = float((3, 4, 10)); }
  { float z = 3.; z = z > 2. ? z > 2.5 ? 2. : 4. : 5.; result[41] = z; }
  {  result[42] = total(Tri[2](Tri(vec3(1,2,3), ivec2(4,5)), Tri(vec3(4), ivec2(1,2)))); }
  {  result[43] = determinant(mat2(2, 0, 5, 3)); }
  {  result[44] = inverse(mat2(1, 1, 1, 0))[1][1]; }
  {  result[45] = outerProduct(vec3(1, 2, 3), vec2(3, 4))[1][1]; }
  {  result[46] = transpose(mat2x3(1, 2, 3, 4, 5, 6))[1][1]; }
  {  result[47] = (vec3(1, 2, 3) * mat3x3(1, 2, 3, 0, 0, 0, 1, 1, 1))[0]; }
  {  result[48] = mat3(mat4(.5))[2][2]; }
  {  result[49] = mat4(mat2(7))[3][3]; }
  {  result[50] = float(isnan(0. * uintBitsToFloat(0x7f800000u)) == true); }
  {  result[51] = float(-2147483648); }
  {  result[52] = float(0x80000000u); }
  {  result[53] = float(Tab[1].k[1]) + Tab[0].m[1].x; }
  {  result[54] = float(Row(int[2](1, 2), mat2(1, 2, 60, 4)) == Tab[0] && Tab[0] != Tab[1]); }
  {  result[55] = float(gl_MaxDrawBuffers > 3 ? 3 : 0); }
  {  result[56] = float(__VERSION__) / 320. * 24.; }
  {  result[57] = float(GL_ES); }
  {  result[58] = mix(1., 2., .5); }
  {  result[59] = mix(1., 2., true); }
  {  result[60] = mix(vec2(1, 2), vec2(3, 4), bvec2(1, 0)).x; }
  { int unused; result[61] = float(countdown(4)); }
  {  result[62] = over(1) + over(1.) + over(1u) + over(vec2(1)); }
  {  result[63] = early(); }
  { float s = 0.; if (s > 1.) ; else ; for (;;) break; {} ; result[64] = s; }
  { int x = 1; x <<= 2; x |= 3; x ^= 4; x %= 5; x &= 7; result[65] = float(x); }
  {  result[66] = float(0377); }
  {  result[67] = float(1e1 - 4.f); }
  {  result[68] = .5e-1; }
  { vec2 n = vec2(0); n[int(n.y)]++, n.x++; result[69] = n.x; }
  {  result[70] = unpackSnorm4x8(packSnorm4x8(vec4(1, 0, 0, 0))).x * 20.; }
  {  result[71] = unpackHalf2x16(packHalf2x16(vec2(2, 1))).y; }
}
