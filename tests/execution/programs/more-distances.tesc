#version 320 es
#extension GL_EXT_clip_cull_distance : require
layout(vertices = 2) out;
void main() {
  float n = float(gl_InvocationID + 1);
  gl_out[gl_InvocationID].gl_Position = gl_in[0].gl_Position * n;
  gl_out[gl_InvocationID].gl_ClipDistance[0] = 10.0 * n; gl_out[gl_InvocationID].gl_ClipDistance[1] = 11.0 * n;
  gl_out[gl_InvocationID].gl_CullDistance[0] = 30.0 * n; gl_out[gl_InvocationID].gl_CullDistance[1] = 31.0 * n; gl_out[gl_InvocationID].gl_CullDistance[2] = 32.0 * n;
  gl_TessLevelOuter[0] = gl_TessLevelOuter[1] = 1.0;
}
