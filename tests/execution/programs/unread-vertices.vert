#version 320 es
// The evaluation shader reads its vertices, and nobody needs what it has read.
// input position f32  1 2 3 4
// result gl_Position f32  4 3 2 1
in vec4 position;
void main() { gl_Position = position; }
