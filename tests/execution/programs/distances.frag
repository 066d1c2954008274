#version 320 es
// An array that gets its size here can be used as a whole.
// result c f32 3 4 3 2
#extension GL_EXT_clip_cull_distance : require
precision highp float;
in float gl_ClipDistance[3];
out vec4 c;
float sum(float d[3]) { return d[0] + d[2]; }
void main() {
  float d[3] = gl_ClipDistance;
  c = vec4(gl_ClipDistance.length(), sum(gl_ClipDistance), d[2], gl_ClipDistance[1]);
}
