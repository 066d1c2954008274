#version 320 es
// result o f32 0 0 0 2 | 2 0 0 2 | 0 2 0 2
precision highp float;
layout(location = 0) in vec4 c;
layout(location = 0) out vec4 o;
void main() { o = c; }
