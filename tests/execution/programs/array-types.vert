#version 320 es
// The length of an array between stages can stand behind its type.
// input p f32 1 2 | 3 4
// result all f32 103 2 | 303 4
struct S { vec2 f; };
in vec2 p;
out float[2] a;
out S s;
void main() { a = float[2](p.x, 100.0 * p.x), s.f = p.yx, gl_Position = vec4(0); }
