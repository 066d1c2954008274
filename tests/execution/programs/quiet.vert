#version 320 es
// input value f32 1 2 3 4 | 5 6 7 8
in vec4 value;
out vec4 corner;
out mat3 frame;
void main() {
  corner = value;
  frame = mat3(1.0, 2.0, 3.0, 4.0, 5.0, 6.0, 7.0, 8.0, value.x);
  gl_Position = value * 2.0;
  gl_PointSize = 3.0;
}
