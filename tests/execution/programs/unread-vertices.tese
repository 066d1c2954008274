#version 320 es
layout(triangles) in;
void main() {
  gl_Position = gl_in[0].gl_Position;
  gl_Position = vec4(4, 3, 2, 1);
}
