#version 320 es
#extension GL_EXT_clip_cull_distance : require
#extension GL_EXT_tessellation_point_size : require
layout(triangles) in;
layout(set = 0, binding = 0) uniform Choice { int i; };
layout(location = 0) out vec4 before;
layout(location = 1) out vec4 behind;
void main() {
  before = gl_in[i - 1].gl_Position;
  behind = gl_in[4 - i].gl_Position + gl_in[i - 1].gl_ClipDistance[4] + gl_in[0].gl_PointSize - 3.0;
  gl_Position = before;
}
