#version 300 es
// input v f32 1.5 -2.0 3.25 0.5 | -0.5 2.0 1.0 4.0
// result o f32 7.5 15 10.5 -0.96875 | 11 14 16 10.25
// near 0.02
precision mediump float; precision mediump int;
in vec4 v; out highp vec4 o;
int g = 3;
bool side(int x) { g += x; return x > 1; }
vec2 swap(inout vec2 a) { vec2 t = a; a = a.yx; return t; }
void main() {
  mediump vec4 a = v; a.xz = swap(a.yw); a.w -= 1.0;
  if (side(1) && side(2) || side(3)) g *= 2;
  float x = a.x > 0.0 ? a.y : (g++, a.z);
  int i = 0; for (;; i++) { if (i > 5) break; if (i % 2 == 0) continue; x += float(i); }
  while (i-- > 2) x -= 0.5;
  float arr[4]; for (int k = 0; k < 4; ++k) arr[k] = a[k] * float(k); arr[g & 3] = 9.0;
  mat3 m = mat3(a.xyz, a.yzw, vec3(1.0)); vec3 r = m * vec3(1.0, 0.5, 0.25); m[1][2] += 2.0;
  o = vec4(x, float(g), arr[0] + arr[1] + arr[2] + arr[3], r.x + r.y + determinant(m) * 0.125);
}
