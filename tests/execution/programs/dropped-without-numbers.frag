#version 320 es
// Nobody has set the numbers by which these loops count, so none would end. All pixels that come there are dropped before,
// in another loop, in the same one or in front of both.
// run --all
// input x f32 -1.0 | 3.0 | 1.0 | 0.75
// uniform number f32 0
// uniform points i32 0
// uniform lights i32 2
// texture s 2x2 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1
// result o f32 2 | dropped | dropped | dropped
precision highp float;
precision highp int;
uniform sampler2D s;
uniform float number;
uniform uint points;
uniform int lights;
in float x;
out float o;
void main() {
  o = 0.0;
  if (x > 2.0) discard;
  for (int i = 0; i < lights; ++i) {
    if (x > 0.75) discard;
    if (x > 0.75)
      for (float t = 0.0; t < 4.0; t += number) o += texture(s, vec2(t, x)).x;
    o += texture(s, vec2(o, x)).x;
  }
  if (x > 0.0) {
    if (number <= 0.0) discard;
    for (float t = 0.0; t < 4.0; t += number) o += texture(s, vec2(t, x)).x;
    for (uint i = 0u; i < points - 1u; ++i) o += texture(s, vec2(i, x)).x;
    for (uint i = points - 1u; i > 0u; --i) o += texture(s, vec2(i, x)).x;
    for (int i = 0; i < int(1.0 / number); ++i) o += texture(s, vec2(i, x)).x;
    for (float t = number; t < 64.0; t *= 2.0) o += texture(s, vec2(t, x)).x;
    for (float t = 1.0; t >= number; t *= 0.5) o += texture(s, vec2(t, x)).x;
  }
}
