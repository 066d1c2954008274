#version 320 es
// result colour f32 2 3 4 5 | 6 7 8 9
precision highp float;
in vec4 inner;
out vec4 colour;
void main() { colour = inner; }
