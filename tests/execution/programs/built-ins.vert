#version 320 es
#extension GL_EXT_clip_cull_distance : require
// input a f32 1 2 3 4 | 1 2 3 4 | 1 2 3 4
in vec4 a;
void main() {
  gl_Position = a;
  gl_PointSize = a.z;
  gl_ClipDistance[0] = a.x;
  gl_ClipDistance[1] = a.y;
}
