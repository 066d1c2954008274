#version 320 es
#extension GL_EXT_clip_cull_distance : require
layout(triangles) in;
uniform int i;
out vec4 before, behind;
void main() {
  before = gl_in[i - 1].gl_Position;
  behind = gl_in[4 - i].gl_Position + gl_in[i - 1].gl_ClipDistance[4];
  gl_Position = before;
}
