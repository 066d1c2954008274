#version 320 es
// Full registers fill the whole file when a texture's colour wants half ones, a group for each operand.
// run --chip q100v1
// input v f32 1 2 | 0.5 3
// input place f32 0.1 0.1 | 0.9 0.1
// texture image 2x2 1 0.5 0.25 1 | 1 1 1 0.125 | 0 0.5 1 0.5 | 1 1 1 1
// uniform rounds i32 3
// uniform weights f32 0.5 0.25 2 4
// result c f32 4607.0215 | 3199.3203
// result colour f32 0.5 0.25 0.125 0.5 | 0 0.25 0.5 0.25
// result other f32 0.5 0.125 0.5 4 | 0.5 0.25 2 0.5
// near 0.001
precision highp float;
in vec2 v;
layout(location = 3) out float c;
uniform int rounds;
void compute() {
  float same[3] = float[3](v.x, v.x, v.x);
  mat4 m = mat4(1, 2, 3, 4, 5, 6, 7, 8, 9, 8, 7, 6, 5, 4, 3, 2) * same[rounds - 1];
  mat4 a0 = m * 0.5; mat4 a1 = m * 1.5; mat4 a2 = m * 2.5; mat4 a3 = m * 3.5;
  mat4 a4 = m * 4.5; mat4 a5 = m * 5.5; mat4 a6 = m * 6.5; mat4 a7 = m * 7.5;
  mat4 a8 = m * 8.5; mat4 a15 = m * 15.5; mat4 a22 = m * 22.5; mat4 a28 = m * 28.5;
  mat4 a29 = m * 29.5; mat4 a35 = m * 35.5; mat4 a36 = m * 36.5; mat4 a42 = m * 42.5;
  mat4 a43 = m * 43.5; mat4 a49 = m * 49.5; mat4 a50 = m * 50.5; mat4 a56 = m * 56.5;
  mat4 a57 = m * 57.5; mat4 a63 = m * 63.5; mat4 a69 = m * 69.5; mat4 a70 = m * 70.5;
  mat4 a71 = m * 71.5; mat4 a72 = m * 72.5; mat4 a73 = m * 73.5; mat4 a74 = m * 74.5;
  mat4 a75 = m * 75.5;
  for (int i = 0; i < rounds; ++i) {
    a0 += a1 * 0.25; a1 += a8 * 0.25; a2 += a15 * 0.25; a3 += a22 * 0.25;
    a4 += a29 * 0.25; a5 += a36 * 0.25; a6 += a43 * 0.25; a7 += a50 * 0.25;
    a8 += a57 * 0.25; a69 += a28 * 0.25; a70 += a35 * 0.25; a71 += a42 * 0.25;
    a72 += a49 * 0.25; a73 += a56 * 0.25; a74 += a63 * 0.25; a75 += a70 * 0.25;
  }
  mat4 s = m;
  s = s * 0.5 + a0; s = s * 0.5 + a2; s = s * 0.5 + a3; s = s * 0.5 + a4;
  s = s * 0.5 + a5; s = s * 0.5 + a6; s = s * 0.5 + a7; s = s * 0.5 + a69;
  s = s * 0.5 + a71; s = s * 0.5 + a72; s = s * 0.5 + a73; s = s * 0.5 + a74;
  s = s * 0.5 + a75;
  c = s[0][1] + s[1][2] * v.y + s[3][3];
}
precision mediump float;
uniform mediump sampler2D image;
uniform vec4 weights;
in highp vec2 place;
layout(location = 2) out vec4 other;
layout(location = 4) out vec4 colour;
void main() {
  colour = vec4(0);
  other = texture(image, place) * weights;
  if (rounds > 1) compute();
  if (rounds > 2) colour += texture(image, place.yx) * weights.x;
}
