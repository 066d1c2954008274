#version 320 es
#extension GL_EXT_clip_cull_distance : require
layout(vertices = 2) out;
void main() {
  gl_out[gl_InvocationID].gl_Position = gl_in[0].gl_Position * float(gl_InvocationID + 1);
  gl_out[gl_InvocationID].gl_ClipDistance[0] = 10.0 * float(gl_InvocationID + 1);
  gl_out[gl_InvocationID].gl_ClipDistance[1] = 11.0 * float(gl_InvocationID + 1);
  gl_out[gl_InvocationID].gl_ClipDistance[2] = 12.0;
  gl_TessLevelOuter[0] = gl_TessLevelOuter[1] = 1.0;
}
