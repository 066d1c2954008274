#version 320 es
// result colour f32 2.5 4 5.5 7 | 8.5 10 11.5 13
precision highp float;
in vec4 inner;
out vec4 colour;
void main() { colour = inner; }
