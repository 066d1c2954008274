#version 320 es
// Counters that have a way to go: numbers that are never below 0 or above all others, that are in the millions, or whose steps
// are too small from there. Who wasn't dropped leaves the loops before. In the last one all do the same rounds, and
// neighbours need each other in them, however long a dropped pixel stayed in the others.
// input x f32 3 | -1 | 1 | 2
// texture s 2x2 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1
// uniform n i32 9
// uniform m f32 9
// result o f32 3 3 3 3 | dropped | 1 1 1 1 | 2 2 2 2
// result p f32 3 3 3 -36 | dropped | 1 1 1 9 | 2 2 2 9
precision highp float; precision highp int;
uniform sampler2D s;
uniform int n;
uniform float m;
in float x;
layout(location = 0) out vec4 o;
layout(location = 1) out vec4 p;
void main() {
  o = p = vec4(0);
  if (x < 0.0) discard;
  for (uint i = uint(n); i >= 0u && o.x != x; --i) o.x += texture(s, o.xx).x;
  for (int i = n; i <= 0x7fffffff && o.y != x; ++i) o.y += texture(s, o.yy).x;
  for (int i = n; i < 100000000 && o.z != x; ++i) o.z += texture(s, o.zz).x;
  for (uint i = 0xfffffff0u; i > uint(n) && o.w != x; --i) o.w += texture(s, o.ww).x;
  for (float t = m; t < 1e7 && p.x != x; t += 1.0) p.x += texture(s, p.xx).x;
  for (float t = 1e10; t > m && p.y != x; t -= 1.0) p.y += texture(s, p.yy).x;
  uint k = uint(n);
  do p.z += texture(s, p.zz).x; while ((k -= 10u) >= 20u && p.z != x);
  float far = 0.0;
  for (int i = 0; i < int(m / 1e-9) && far != x; ++i) far += texture(s, vec2(far)).x;
  for (float t = x; t < x + 9.0; t += 1.0) p.w += dFdx(x);
}
