#version 320 es
// Each stage writes more distances than it reads.
// input a f32 1 2 3 4
in vec4 a;
void main() { gl_Position = a; }
