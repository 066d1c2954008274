#version 320 es
// Fewer distances are read than the stage before writes, also those of a later vertex.
// run --all
// input a f32 1 2 3 4
// result r f32 10 21
// result s f32 2 4
in vec4 a;
void main() { gl_Position = a; }
