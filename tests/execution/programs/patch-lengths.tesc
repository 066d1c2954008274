#version 320 es
layout(vertices = 3) out;
layout(location = 1) in mat2 a[];
layout(location = 1, component = 2) in vec2 b[];
layout(location = 2, component = 2) in vec2 c[][2];
layout(location = 0) out vec2 d[][3];
layout(location = 0, component = 2) out vec2 e[][2];
layout(location = 2, component = 2) out vec2 f[];
layout(location = 4) patch out vec2 g[3];
layout(location = 4, component = 2) patch out vec2 h[2];
layout(location = 6, component = 2) patch out vec2 k;
void main() {
  d[gl_InvocationID][0] = a[gl_InvocationID][0], d[gl_InvocationID][1] = a[gl_InvocationID][1], d[gl_InvocationID][2] = b[gl_InvocationID], e[gl_InvocationID][0] = c[gl_InvocationID][0], e[gl_InvocationID][1] = c[gl_InvocationID][1], f[gl_InvocationID] = b[gl_InvocationID] + 1.0;
  for (int n = 0; n < 3; ++n) g[n] = vec2(n, n + 1);
  h[0] = vec2(7), h[1] = vec2(8), k = vec2(9);
  gl_out[gl_InvocationID].gl_Position = gl_in[gl_InvocationID].gl_Position;
  gl_TessLevelOuter[0] = gl_TessLevelOuter[1] = gl_TessLevelOuter[2] = gl_TessLevelInner[0] = 1.0;
}
