#version 320 es
#extension GL_NV_shader_noperspective_interpolation : enable
// The place of the pixel in its triangle takes two registers side by side, also after the stack.
// Registers for no more than the shader needs at one place.
// run --switch gra-stress-test=1
// input xy f32 1 2 | 1 2 | 1 2 | 1 2
// input z f32 3 | 3 | 3 | 3
// input w f32 4 | 4 | 4 | 4
// result sum f32 1234 | 1234 | 1234 | 1234
precision highp float;
noperspective in vec2 xy;
in float z;
noperspective in float w;
out float sum;
void main() {
  float r = abs(xy.x - 1.0) < 0.1 ? 1000.0 : 0.0;
  r = abs(xy.y - 2.0) < 0.1 ? r + 200.0 : 0.0;
  r = abs(z - 3.0) < 0.1 ? r + 30.0 : 0.0;
  sum = abs(interpolateAtOffset(w, vec2(0.25)) - 4.0) < 0.1 ? r + 4.0 : 0.0;
}
