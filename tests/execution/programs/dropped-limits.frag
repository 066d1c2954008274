#version 320 es
// The limit of a dropped pixel comes from a branch that only it takes.
// input x f32 3 | 200 | 1 | 2
// texture s 2x2 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1
// uniform m i32 1
// result o f32 2 | dropped | 2 | 2
precision highp float; precision highp int;
in float x;
out float o;
uniform sampler2D s;
uniform int m;
void main() {
  o = 0.0;
  int n = m + 1;
  if (x > 100.0) { n = 2000000000; o = texture(s, vec2(0)).x; }
  if (x > 100.0) discard;
  for (int i = 0; i < n; ++i) o += texture(s, vec2(i)).x;
}
