#version 320 es
layout(vertices = 3) out;
in vec4 corner[];
out vec4 control[];
patch out vec2 centre;
void main() {
  control[gl_InvocationID] = corner[gl_InvocationID] * 2.0;
  centre = vec2(0.5, 7.0);
  gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position;
  gl_TessLevelOuter[0] = gl_TessLevelOuter[1] = gl_TessLevelOuter[2] = 1.0;
  gl_TessLevelInner[0] = 1.0;
}
