#version 320 es
// Matrices and arrays of different lengths share locations in front of and behind patches.
// run --all
// run --separate
// run --all --option GLAPIType=1
// input p f32 1 2 | 5 6
layout(location = 0) in vec2 p;
layout(location = 1) out mat2 a;
layout(location = 1, component = 2) out vec2 b;
layout(location = 2, component = 2) out vec2 c[2];
void main() { a = mat2(p, p * 10.0), b = p * 100.0, c[0] = p * 1000.0, c[1] = p * 10000.0, gl_Position = vec4(p, 0, 1); }
