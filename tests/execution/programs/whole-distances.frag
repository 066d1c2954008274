#version 320 es
// A size that the shader gives the distances is theirs, so they can be copied, passed and measured.
// result o f32 2 3 321
#extension GL_EXT_clip_cull_distance : require
precision highp float;
in float gl_ClipDistance[3];
out vec3 o;
float join(float d[3]) { return d[0] + d[1] * 10.0 + d[2] * 100.0; }
void main() {
  float copy[3] = gl_ClipDistance;
  o = vec3(copy[1], gl_ClipDistance.length(), join(gl_ClipDistance));
}
