#version 310 es
// run --option OptimizeMulMadAddToMadMad=1
// buffer A f32 1073741824 -1073741824 1 0.5 1 0.25 1
// buffer R f32 9
// result R f32 0.75
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer A { float a[7]; };
layout(std430, binding = 1) buffer R { float r; };
void main() { r = a[0] + (a[1] * a[2] + (a[3] * a[4] + a[5] * a[6])); }
