#version 310 es
// buffer I i32 -1 2
// buffer R i32 0 0 0 0 0 0 0 0 0 0
// result R i32 0 0 0 0 0 1 2 3 0 0
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer R { highp int r[10]; };
layout(std430, binding = 1) readonly buffer I { highp int i[2]; };
void main() { for (int q = i[0]; q < i[1]; q++) r[5 + q + 1] = q + 2; }
