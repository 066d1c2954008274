#version 320 es
// Steps that the shader doesn't know may be 0, or lead away from the limit. Dropped pixels don't wait for such a counter.
// input x f32 3 | -1 | 1 | 2
// texture s 2x2 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1
// uniform none f32 0
// uniform back f32 -0.5
// uniform still i32 0
// uniform away i32 -1
// result o f32 3 3 3 3 | dropped | 1 1 1 1 | 2 2 2 2
precision highp float; precision highp int;
uniform sampler2D s;
uniform float none, back;
uniform int still, away;
in float x;
out vec4 o;
void main() {
  o = vec4(0);
  if (x < 0.0) discard;
  for (float t = 0.0; t < 9.0 && o.x != x; t += none) o.x += texture(s, o.xx).x;
  for (float t = 0.0; t < 9.0 && o.y != x; t += back) o.y += texture(s, o.yy).x;
  for (int i = 0; i < 9 && o.z != x; i += still) o.z += texture(s, o.zz).x;
  for (int i = 9; i > 0 && o.w != x; i -= away) o.w += texture(s, o.ww).x;
}
