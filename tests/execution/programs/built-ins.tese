#version 320 es
#extension GL_EXT_clip_cull_distance : require
#extension GL_EXT_tessellation_point_size : require
layout(triangles) in;
void main() {
  gl_Position = gl_in[0].gl_Position;
  gl_PointSize = gl_in[2].gl_PointSize;
  gl_ClipDistance[0] = gl_in[1].gl_ClipDistance[0];
  gl_ClipDistance[1] = gl_in[2].gl_ClipDistance[1];
}
