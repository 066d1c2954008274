#version 310 es
// Halves that are moved and scaled: the product of the two numbers would be too large for a half.
// input v f32  205 | 165
// near 10
// result colour f32  2000 6000 1600 1 | -14000 -10000 14400 1
precision mediump float;
in float v;
out vec4 colour;
void main() { colour = vec4((v - 200.0) * 400.0, (v - 190.0) / 0.0025, (210.0 - v) * 0.5 * 640.0, 1.0); }
