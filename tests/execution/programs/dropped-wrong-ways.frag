#version 320 es
// Counters that begin anywhere and go away from their limits, or don't get there. All others leave by another way.
// input x f32 3 | -1 | 1 | 2
// texture s 2x2 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1
// uniform n i32 1
// uniform m f32 9
// result o f32 3 3 3 3 | dropped | 1 1 1 1 | 2 2 2 2
precision highp float; precision highp int;
uniform sampler2D s;
uniform int n;
uniform float m;
in float x;
out vec4 o;
void main() {
  o = vec4(0);
  if (x < 0.0) discard;
  for (int i = n; i >= 0 && o.x != x; ++i) o.x += texture(s, o.xx).x;
  for (float t = m; t > 0.0 && o.y != x; t += 0.1) o.y += texture(s, o.yy).x;
  for (float t = m; !(1e9 <= t || o.z == x); t += 1.0) o.z += texture(s, o.zz).x;
  for (float t = m; t > -9.0 && o.w != x; t /= 0.5) o.w += texture(s, o.ww).x;
}
