#version 320 es
// input value f32  1 2 | 1 2 | 1 2
in vec2 value;
out vec2 corner;
void main() { corner = value; }
