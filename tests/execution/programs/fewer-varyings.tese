#version 320 es
layout(triangles) in;
in gl_PerVertex { vec4 gl_Position; } gl_in[gl_MaxPatchVertices];
out gl_PerVertex { vec4 gl_Position; };
layout(location = 12) in vec4 t[][8];
layout(location = 25) patch in vec4 q[4];
layout(location = 0) out vec4 c;
void main() {
  gl_Position = gl_in[0].gl_Position;
  c = t[2][7] + q[3];
}
