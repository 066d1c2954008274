#version 320 es
// The loops wouldn't end, since nobody has set their steps. But all pixels are dropped before, each for its own reason.
// run --all
// input x f32 -1.0 | 3.0 | 1.0 | 0.75
// uniform step f32 0
// uniform stride i32 0
// texture s 2x2 0 0 0 0 | 0 0 0 0 | 0 0 0 0 | 0 0 0 0
// result o f32 dropped | dropped | dropped | dropped
precision highp float;
precision highp int;
uniform sampler2D s;
uniform float step;
uniform int stride;
in float x;
out float o;
void main() {
  if (texture(s, vec2(x)).a * abs(x) < 0.5) discard;
  o = 0.0;
  for (float t = 0.0; t < 4.0; t += step)
    for (int i = 0; i < 4; i += stride) o += texture(s, vec2(t, x)).x;
}
