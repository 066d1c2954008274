#version 320 es
// input gl_PointCoord f32 0.25 0.75 | 1 0
// input gl_SampleMaskIn i32 5 | 2
// result o f32 0.25 0.75 | 1 0
// result samples i32 5 | 2
precision highp float;
layout(location = 0) out vec2 o;
layout(location = 1) out highp int samples;
void main() {
  o = gl_PointCoord;
  samples = gl_SampleMaskIn[0];
}
