#version 310 es
// A sample stands between two questions for the same uniform, a size behind them: the texture stays known.
// uniform on i32 1
// uniform i i32 2
// texture z.s 4x2 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1
// texture z.t 1x1 1 1 1 1
// input x f32 3
// result colour f32 9 3 4 4
precision highp float;
struct S { sampler2D no, t, s; }; uniform S z;
uniform bool on;
uniform int i;
layout(location = 0) in float x;
layout(location = 0) out vec4 colour;
void main() {
  colour = vec4(x);
  if (on) colour.x = x * x * texture(z.t, vec2(x)).x;
  colour.z = texture(z.s, vec2(x)).x * 4.0;
  if (on) colour.y = x * texture(z.t, vec2(x * x)).y;
  colour.w = float(textureSize(z.s, i - 2).x);
}
