#version 320 es
layout(triangles) in;
layout(triangle_strip, max_vertices = 3) out;
in vec4 corner[];
out vec4 inner;
void main() {
  for (int i = 0; i < 3; ++i) {
    inner = corner[i] + gl_in[i].gl_Position;
    gl_Position = gl_in[i].gl_Position;
    EmitVertex();
  }
  EndPrimitive();
}
