#version 320 es
layout(vertices = 3) out;
layout(location = 1) in vec2 a[];
layout(location = 1, component = 2) in vec2 b[];
layout(location = 0) out vec2 c[];
layout(location = 0, component = 2) out vec2 d[];
layout(location = 1) patch out vec2 e;
layout(location = 1, component = 2) patch out vec2 f;
void main() {
  c[gl_InvocationID] = a[gl_InvocationID], d[gl_InvocationID] = b[gl_InvocationID];
  e = vec2(10.0), f = vec2(20.0);
  gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position;
  gl_TessLevelOuter[0] = gl_TessLevelOuter[1] = gl_TessLevelOuter[2] = gl_TessLevelInner[0] = 1.0;
}
