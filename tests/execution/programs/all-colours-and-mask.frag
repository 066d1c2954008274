#version 320 es
// The mask has no location, so it stands beside as many colours as there can be.
// run --all
// result o7 f32 7 7 7 7
// result o0 i32 5
// result gl_SampleMask i32 3
precision highp float; precision highp int;
layout(location = 0) out int o0; layout(location = 1) out vec4 o1; layout(location = 2) out vec4 o2;
layout(location = 3) out vec4 o3; layout(location = 4) out vec4 o4; layout(location = 5) out vec4 o5;
layout(location = 6) out vec4 o6; layout(location = 7) out vec4 o7;
void main() {
  o0 = 5; o1 = o2 = o3 = o4 = o5 = o6 = vec4(1.0); o7 = vec4(7.0);
  gl_FragDepth = 0.5; gl_SampleMask[0] = 3;
}
