#version 320 es
// Variables share locations in all stages, and the driver learns of whole vectors.
// run --all
// run --separate
// run --all --option GLAPIType=1
// input p f32 1 2 | 5 6
// input q f32 3 4 | 7 8
layout(location = 0) in vec2 p;
layout(location = 0, component = 2) in vec2 q;
layout(location = 1) out vec2 a;
layout(location = 1, component = 2) out vec2 b;
void main() { a = p, b = q, gl_Position = vec4(p, q); }
