#version 310 es
// The sizes stand between two questions for the same uniform and behind them: the texture stays known.
// uniform on i32 1
// uniform i i32 2
// texture s 4x2 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1
// texture t 1x1 1 1 1 1
// input x f32 3
// result colour f32 9 3 4 4
precision highp float;
uniform sampler2D s, t;
uniform bool on;
uniform int i;
layout(location = 0) in float x;
layout(location = 0) out vec4 colour;
void main() {
  colour = vec4(x);
  if (on) colour.x = x * x * texture(t, vec2(x)).x;
  colour.z = float(textureSize(s, 0).x);
  if (on) colour.y = x * texture(t, vec2(x * x)).y;
  colour.w = float(textureSize(s, i - 2).x);
}
