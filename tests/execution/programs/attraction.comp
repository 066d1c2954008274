#version 310 es
// Attraction of the Sun on the Earth: each step of the text fits a float, but the masses' product doesn't.
//
// run
//
// groups 1 1 1
// buffer P f32 1.327e20 1.496e11 5.972e24
// result R f32 3.54e22
// near 0.01
precision highp float;
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer P { float gm, r, m; };
layout(std430, binding = 1) buffer R { float force; };
void main() { force = gm / (r * r) * m; }
