#version 320 es
// A number that comes with the link isn't joined with others where the product becomes a half: 210.0 * 320.0 is infinite.
// input v f32  205 | 165
// near 0.01
// result colour f32  1 1 1600 1 | 1 1 14400 1
// constant 1 f32 0.5
// run --option GLAPIType=1
precision mediump float;
layout(constant_id = 1) const highp float chosen = 1.5;
layout(location = 0) in float v;
layout(location = 0) out vec4 colour;
void main() { colour = vec4(1.0, 1.0, (210.0 - v) * chosen * 640.0, 1.0); }
