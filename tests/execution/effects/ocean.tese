#version 320 es
// result x f32 30.5625 48.75 45.625 10 | 10.6875 -2.53125 3.90625 10
// result y f32 8.702 5.615 7.612 6.301 | 8.702 5.615 7.612 6.301
// near 0.002
precision highp float;
precision highp sampler2D; layout(quads, point_mode) in; in vec3 c[][4]; patch in float sums[6]; patch in mat3 frames[2]; uniform int turn; uniform sampler2D waves[3]; out vec4 x, y;
void main() {
  vec3 s = vec3(0.0); for (int i = 0; i < gl_PatchVerticesIn; ++i) s += c[i][(i * turn) & 3];
  s = frames[turn & 1] * s * 0.0625; x = vec4(s, sums[turn + 2]);
  y = vec4(0.0); for (int i = 0; i < 3; ++i) y += textureLod(waves[i], gl_TessCoord.xy * float(i + 1), float(i)) * float(i + 1);
  gl_Position = x;
}
