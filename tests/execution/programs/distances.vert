#version 320 es
#extension GL_EXT_clip_cull_distance : require
out float gl_ClipDistance[3];
void main() {
  gl_Position = vec4(0, 0, 0, 1);
  gl_ClipDistance = float[3](1.0, 2.0, 3.0);
}
