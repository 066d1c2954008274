#version 310 es
// run --option EnableNative8bSSBO=1
// buffer A i32 1 2 3 4 5
// buffer R i32 0
// result R i32 5
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer A { int a[]; };
layout(std430, binding = 1) buffer R { int r; };
void main() { r = a.length(); }
