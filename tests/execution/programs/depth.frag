#version 320 es
// Depth and coverage go out beside the colour, in registers of their own.
// input gl_FragCoord f32  0.5 0.5 0.25 1 | 1.5 0.5 0.75 1
// uniform scale f32 0.5
// result colour f32  0.5 0.5 0.25 1 | 1.5 0.5 0.75 1
// result gl_FragDepth f32  0.125 | 0.375
// result gl_SampleMask u32  1 | 2
precision highp float;
out vec4 colour;
uniform float scale;
void main() {
  colour = gl_FragCoord;
  gl_FragDepth = scale * gl_FragCoord.z;
  gl_SampleMask[0] = int(gl_FragCoord.x + 0.5);
}
