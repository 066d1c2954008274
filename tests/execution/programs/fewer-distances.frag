#version 320 es
// result o f32 10 10 4 | 50 50 8
precision highp float;
layout(location = 0) in vec3 v;
layout(location = 0) out vec3 o;
void main() { o = v; }
