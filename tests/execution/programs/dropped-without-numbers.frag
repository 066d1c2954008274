#version 320 es
// Nobody has set the numbers by which these loops count, so none would end. All pixels are dropped before, some
// loops follow in the same round, and others in a branch.
// run --all
// input x f32 -1.0 | 3.0 | 1.0 | 0.75
// uniform number f32 0
// uniform points i32 0
// uniform lights i32 2
// texture s 2x2 0 0 0 0 | 0 0 0 0 | 0 0 0 0 | 0 0 0 0
// result o f32 dropped | dropped | dropped | dropped
precision highp float;
precision highp int;
uniform sampler2D s;
uniform float number;
uniform uint points;
uniform int lights;
in float x;
out float o;
void light() {
  for (float t = 0.0; t < 4.0; t += number) o += texture(s, vec2(t, x)).x;
}
void main() {
  o = 0.0;
  for (int i = 0; i < lights; ++i) {
    if (x < 4.0) discard;
    light();
  }
  if (x != 2.0) {
    light();
    for (uint i = 0u; i < points - 1u; ++i) o += texture(s, vec2(i, x)).x;
    for (uint i = points - 1u; i > 0u; --i) o += texture(s, vec2(i, x)).x;
    for (int i = 0; i < int(1.0 / number); ++i) o += texture(s, vec2(i, x)).x;
    for (float t = number; t < 64.0; t *= 2.0) o += texture(s, vec2(t, x)).x;
    for (float t = 1.0; t >= number; t *= 0.5) o += texture(s, vec2(t, x)).x;
  }
}
