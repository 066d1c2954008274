#version 320 es
layout(triangles, point_mode) in;
layout(location = 0) in vec2 d[][3];
layout(location = 0, component = 2) in vec2 e[][2];
layout(location = 2, component = 2) in vec2 f[];
layout(location = 4) patch in vec2 g[3];
layout(location = 4, component = 2) patch in vec2 h[2];
layout(location = 6, component = 2) patch in vec2 k;
layout(location = 0) out vec4 i;
layout(location = 1) out vec4 j;
layout(location = 2) out vec4 l;
void main() {
  int n = int(d[0][0].x) > 0 ? 2 : 1;
  i = vec4(d[0][0].x, d[1][1].x, d[n][n].x, e[0][0].x), j = vec4(e[n][n - 1].x, f[0].x, f[2].y, k.x);
  l = vec4(g[n].y, g[1].x, h[n - 1].x, h[0].x), gl_Position = gl_in[0].gl_Position;
}
