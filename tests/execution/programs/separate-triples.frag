#version 320 es
// result x f32 10 20 30
// result y f32 1.25 2.25 3.25
// result z f32 100 200 2
precision highp float;
layout(location = 0) in vec3 a;
layout(location = 1) in vec3 b;
layout(location = 2) in vec3 c;
layout(location = 0) out vec3 x;
layout(location = 1) out vec3 y;
layout(location = 2) out vec3 z;
void main() { x = a; y = b; z = c; }
