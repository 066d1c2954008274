#version 320 es
// input value f32  1 2 | 3 4
#extension GL_EXT_clip_cull_distance : enable
in vec2 value;
out highp float gl_ClipDistance[2];
out vec2 corner;
void main() {
  gl_Position = vec4(value, 5.0, 1.0);
  gl_ClipDistance[0] = value.x;
  gl_ClipDistance[1] = value.y * 10.0;
  corner = value;
}
