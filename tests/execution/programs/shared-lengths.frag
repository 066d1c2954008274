#version 320 es
// result x f32 1 2 11 12 | 5 6 15 16 | 3 4 13 14
// result y f32 101 102 201 202 | 105 106 205 206 | 103 104 203 204
// result z f32 301 302 14 | 305 306 42 | 303 304 28
precision highp float;
layout(location = 0) in vec4 i;
layout(location = 1) in vec4 j;
layout(location = 2) in vec3 k;
layout(location = 0) out vec4 x;
layout(location = 1) out vec4 y;
layout(location = 2) out vec3 z;
void main() { x = i, y = j, z = k; }
