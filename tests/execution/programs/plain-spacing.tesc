#version 320 es
#extension GL_EXT_clip_cull_distance : require
#extension GL_EXT_tessellation_point_size : require
layout(vertices = 3) out;
void main() {
  gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position + 10.0 * float(gl_InvocationID);
  gl_out[gl_InvocationID].gl_PointSize = 3.0;
  gl_out[gl_InvocationID].gl_ClipDistance[4] = float(gl_InvocationID);
  gl_TessLevelOuter[0] = gl_TessLevelOuter[1] = gl_TessLevelOuter[2] = gl_TessLevelInner[0] = 1.0;
}
