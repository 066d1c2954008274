#version 320 es
// The vertices of a patch are found by any index, also when gl_in has other members than what was written.
// run --all --separate
// run --option Use64BitAddr=1
// input a f32 1 2 3 4
// uniform i i32 2
// result before f32 11 12 13 14
// result behind f32 22 23 24 25
in vec4 a;
void main() { gl_Position = a; }
