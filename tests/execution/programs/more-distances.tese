#version 320 es
#extension GL_EXT_clip_cull_distance : require
layout(isolines) in;
out highp vec4 r;
void main() {
  gl_Position = gl_in[1].gl_Position;
  r = vec4(gl_in[0].gl_ClipDistance[0], gl_in[1].gl_ClipDistance[0], gl_in[0].gl_CullDistance[1], gl_in[1].gl_CullDistance[1]);
  gl_ClipDistance[0] = 1.0; gl_ClipDistance[1] = 2.0; gl_ClipDistance[2] = 3.0; gl_CullDistance[0] = 4.0; gl_CullDistance[1] = 5.0;
}
