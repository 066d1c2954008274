#version 320 es
// Floats that don't count the rounds of dropped pixels: one goes away from its limit, one stays where its
// steps are too small for it, one has steps that differ, one comes back. All others leave by another way.
// input x f32 3 | -1 | 1 | 2
// texture s 2x2 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1
// uniform m f32 9
// result o f32 3 3 3 3 | dropped | 1 1 1 1 | 2 2 2 2
precision highp float;
uniform sampler2D s;
uniform float m;
in float x;
out vec4 o;
void main() {
  o = vec4(0);
  if (x < 0.0) discard;
  for (float t = 0.0; t < 9.0 && o.x != x; t -= 0.1) o.x += texture(s, o.xx).x;
  for (float t = 16777210.0; t < 16777300.0 && o.y != x; t += 1.0) o.y += texture(s, o.yy).x;
  float t = 0.0;
  while (t < m * 100.0 && o.z != x) {
    o.z += texture(s, o.zz).x;
    if (x > 0.5) { t += m; continue; }
    t += max(x, 0.0);
  }
  for (float t = 0.0; t < m && o.w != x; t = 1.0 - t) o.w += texture(s, o.ww).x;
}
