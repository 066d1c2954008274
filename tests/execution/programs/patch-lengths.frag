#version 320 es
// result x f32 1 10 100 1000 | 5 50 500 5000
// result y f32 10000 101 201 9 | 50000 501 601 9
// result z f32 3 1 8 7 | 3 1 8 7
precision highp float;
layout(location = 0) in vec4 i;
layout(location = 1) in vec4 j;
layout(location = 2) in vec4 l;
layout(location = 0) out vec4 x;
layout(location = 1) out vec4 y;
layout(location = 2) out vec4 z;
void main() { x = i, y = j, z = l; }
