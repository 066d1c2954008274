#version 310 es
// What lies outside of an array of uniforms is 0, and never a number of another block.
// run --all --option EnableRobustBufferAccess2=1
// run --all --option EnableRobustBufferAccess=1 --option EnableOOBCheckForRelConstMem=1
// uniform index i32 3 4 5 8 1073741824 4096 65536 268435456 1073741823 2147483647 -1 -2 -5 -4096 -65536 -1000000
// uniform A f32 1 2 3 4  5 6 7 8  9 10 11 12  13 14 15 16
// uniform B f32 128 * 99
// buffer Result f32 16 * 0
// result Result f32 113
// result Result f32 15 * 99
layout(local_size_x = 1) in;
precision highp float;
precision highp int;
uniform int index[16];
layout(std140, binding = 0) uniform A { vec4 a[4]; };
layout(std140, binding = 1) uniform B { vec4 b[32]; };
layout(std430, binding = 2) buffer Result { float result[16]; };
void main() {
  for (int i = 0; i < 16; ++i)
    result[i] = a[index[i]].x + b[i].y + float(i == 0);
}
