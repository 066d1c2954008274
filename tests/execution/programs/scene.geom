#version 320 es
layout(triangles) in;
layout(triangle_strip, max_vertices = 3) out;
layout(std140) uniform Scene { float choice; vec4 offset; };
in vec4 surface[];
flat in int patchNumber[];
out vec4 point;
flat out int texel;
void main() {
  for (int i = 0; i < 3; ++i) {
    point = surface[i] - offset;
    texel = patchNumber[i];
    gl_Position = gl_in[i].gl_Position;
    EmitVertex();
  }
}
