#version 320 es
layout(triangles) in;
uniform int m;
in vec4 d[];
in vec4 never[];
patch in vec3 e;
out vec4 o;
void main() {
  gl_Position = gl_in[0].gl_Position;
  o = d[m & 1] + never[1] + e.xyzz;
}
