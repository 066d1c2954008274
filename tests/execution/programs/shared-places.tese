#version 320 es
layout(triangles, point_mode) in;
layout(location = 0) in vec2 c[];
layout(location = 0, component = 2) in vec2 d[];
layout(location = 1) patch in vec2 e;
layout(location = 1, component = 2) patch in vec2 f;
layout(location = 2) out vec3 g;
layout(location = 2, component = 3) out float h;
void main() {
  g = vec3(c[0] + e, d[0].x + f.x), h = d[0].y + f.y;
  gl_Position = gl_in[0].gl_Position;
}
