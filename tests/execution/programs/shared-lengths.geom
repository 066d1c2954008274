#version 320 es
// emits 0 0
layout(triangles) in;
layout(points, max_vertices = 1) out;
layout(location = 1) in vec2 a[][2];
layout(location = 1, component = 2) in vec2 b[][3];
layout(location = 3) in float f[];
layout(location = 0) out vec4 i;
layout(location = 1) out vec4 j;
layout(location = 2) out vec3 k;
void main() {
  i = vec4(a[1][0], a[2][1]), j = vec4(b[1][0], b[0][1]), k = vec3(b[2][2], f[1]);
  gl_Position = gl_in[0].gl_Position, EmitVertex();
}
