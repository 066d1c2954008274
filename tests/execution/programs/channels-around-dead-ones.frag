#version 310 es
// run --switch enable-dche-allow-dead-in-the-middle=1
// run --all --switch enable-dche-allow-dead-in-the-middle=1
// input a f32  0.125 0.125
// texture t 1x1  1 2 3 4
// result c f32  2.875 1 0.125 4
// result d f32  4 17 -2 8
precision highp float;
layout(binding = 0) uniform highp sampler2D t;
layout(location = 0) in highp vec2 a;
layout(location = 0) out vec4 c;
layout(location = 1) out vec4 d;
void main() {
  vec4 s = texture(t, a), u = texture(t, a + 0.25), v = texture(t, a + 0.5);
  c = vec4(s.z - a.x, s.x, a.y, s.x * s.z + 1.0);
  d = vec4(u.x * u.w, u.w * u.w + u.x, v.y - v.w, v.y * v.w);
}
