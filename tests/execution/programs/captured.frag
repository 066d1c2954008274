#version 320 es
// result colour f32 2 | 6
precision highp float;
in vec2 uv;
out float colour;
void main() { colour = uv.y; }
