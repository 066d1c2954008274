#version 320 es
layout(vertices = 3) out;
in vec4 corner[];
in mat3 frame[];
out vec4 control[];
void main() {
  control[gl_InvocationID] = corner[gl_InvocationID] + frame[gl_InvocationID][2][1] - 7.0;
  gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position;
  gl_TessLevelOuter[0] = gl_TessLevelOuter[1] = gl_TessLevelOuter[2] = 1.0;
  gl_BoundingBox[0] = corner[0]; // the hardware has no use for it
  control[gl_InvocationID] += gl_BoundingBox[0] - corner[0];
  gl_TessLevelInner[0] = 1.0 + gl_BoundingBox[1].x;
}
