#version 320 es
// Only run time knows these steps, and they lead away from their limits. All others leave by another way.
// input x f32 3 | -1 | 1 | 2
// uniform part f32 0.5
// uniform one f32 1
// texture s 2x2 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1
// result o f32 3 3 | dropped | 1 1 | 2 2
precision highp float;
uniform sampler2D s;
uniform float part, one;
in float x;
out vec2 o;
void main() {
  o = vec2(0);
  if (x < 0.0)
    discard;
  for (float t = one; t > -9.0 && o.x != x; t /= part)
    o.x += texture(s, o.xx).x;
  for (float t = one; !(t >= 1e9 || o.y == x); t += part)
    o.y += texture(s, o.yy).x;
}
