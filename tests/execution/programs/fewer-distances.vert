#version 320 es
#extension GL_EXT_clip_cull_distance : require
// The next stage reads fewer distances of a later vertex than this one writes.
// run --all --option GLAPIType=1
// input a f32 1 2 3 4 | 5 6 7 8
layout(location = 0) in vec4 a;
void main() {
  gl_Position = a;
  gl_ClipDistance[0] = a.x * 10.0;
  gl_ClipDistance[1] = a.y * 10.0;
  gl_ClipDistance[2] = a.z * 10.0;
}
