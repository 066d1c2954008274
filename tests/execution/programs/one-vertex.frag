#version 320 es
// result a f32 3 3 7 110 | 3 3 7 110
// result b f32 1 2 44 34 | 1 2 44 34
// result gl_Position f32 5 5 7 8 | 5 6 7 8
precision highp float;
in vec4 first, second;
layout(location = 0) out vec4 a;
layout(location = 1) out vec4 b;
void main() { a = first; b = second; }
