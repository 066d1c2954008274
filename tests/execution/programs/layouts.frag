#version 320 es
// run
// run --all --option EnableLegacyCBPreloadViaPreamble=1
// input v f32 1.5 -2.0 3.25 0.5 | -0.5 2.0 1.0 4.0 | 2 3 4 5
// input k i32 0 1 2 3 | 3 2 1 0 | 1 -7 9 2
// uniform n f32 1 2 3 4 5 6
// uniform U f32 1 2 3 0 4 5 6 0  7 8 9 0 10 11 12 0  0.5 0 0 0  1 0 0 0 2 0 0 0 3 0 0 0 4 0 0 0 5 0 0 0  6 0 0 0 7 0 0 0 8 0 0 0 9 0 0 0 10 0 0 0 11 0 0 0
// result o f32 13 123.5 539.5 707 | 47.5 114 1290.5 1642 | 54.5 121.5 2076 2643
// result p i32 21 2 17 2635 | 103 0 35 3035 | -8 0 306783331 -569
// near 0.001
precision highp float; precision highp int;
struct In { float a; float b[2]; }; struct Mid { In q[2]; vec2 r; };
layout(std140) uniform U { layout(row_major) mat3x2 m[2]; float s; Mid z[2]; } u;
uniform mat2x3 n; in vec4 v; flat in ivec4 k; layout(location=0) out vec4 o; layout(location=1) out ivec4 p;
const In C[2] = In[2](In(1.0, float[2](2.0, 3.0)), In(4.0, float[2](5.0, 6.0)));
float[3] mk(float x) { return float[3](x, x * 2.0, x * 3.0); }
void sw(inout vec2 a, out float b, inout float c[3]) { float t = a.x; a.x = a.y; a.y = t; b = t + c[1]; c[2] += 1.0; }
void col(inout vec3 c, int i) { c[i] += 10.0; c.zx = c.xz; }
In pick(int i) { In r = C[i & 1]; r.b[i & 1] += u.z[i & 1].q[1].b[0]; return r; }
ivec4 ints(int a, int b) { uint x = uint(a), y = uint(b) + 5u; return ivec4(a / (b * b + 1), a % 3, int(x / y), (a << 2) ^ (b >> 1) & ~a | int(x > y)); }
void main() {
  vec4 w = v; float arr[3] = mk(v.x); float t; sw(w.wy, t, arr); mat3 m = mat3(1.0, 2.0, 3.0, 4.0, 5.0, 6.0, 7.0, 8.0, 9.0);
  col(m[k.x % 3], abs(k.y) % 3); mat3x2 h = u.m[k.x & 1]; vec2 g = h * m[1] + u.m[1][k.z & 1].yx; g += (v.xy * h).xy + (n * g).yz;
  In e = pick(k.x); Mid d = u.z[1]; d.q[0] = e; In f[2][2]; f[1][0] = e; f[0][1] = d.q[1]; f[k.x & 1][(k.x + 1) & 1].a += 0.5;
  o = vec4(w.y + t, arr[2] + e.b[1] + e.b[0], g.x, g.y) + vec4(f[1][0].a, f[0][1].a + u.s, d.r) * (m[2].zzxx);
  p = ints(k.y * 100 + 7, k.z); int c = 0;
  for (int i = 0; i < 6; i++) { switch (i % 4) { case 1: continue; case 2: c += 2; case 3: c += 100; break; default: c += 1000; } c++; if (c > 2200) break; }
  p.w += c; bvec3 b = lessThanEqual(v.xyz, vec3(1.5, 2.0, 1.0)); p.z += all(b) ? 1 : any(b) ? 2 : 3; p.y += int(b.x ^^ b.y) * 10;

}
