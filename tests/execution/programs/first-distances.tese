#version 320 es
#extension GL_EXT_clip_cull_distance : require
layout(isolines) in;
out highp vec2 r, s;
void main() {
  gl_Position = gl_in[1].gl_Position;
  r = vec2(gl_in[0].gl_ClipDistance[0], gl_in[1].gl_ClipDistance[0] + 1.0);
  s = gl_Position.xy;
}
