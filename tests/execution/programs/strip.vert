#version 320 es
// input value f32 1 2 3 4 | 5 6 7 8
in vec4 value;
out vec4 corner;
void main() {
  corner = value;
  gl_Position = value * 2.0;
}
