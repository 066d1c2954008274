#version 320 es
// input a f32 1 2 3
#extension GL_EXT_clip_cull_distance : require
in vec3 a;
out float gl_ClipDistance[3];
void main() {
  gl_Position = vec4(1.0);
  gl_ClipDistance = float[](a.x, a.y, a.z);
}
