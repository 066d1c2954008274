#version 320 es
// result colour f32 3 6 9 12 | 15 18 21 24
precision highp float;
in vec4 inner;
out vec4 colour;
void main() { colour = inner; }
