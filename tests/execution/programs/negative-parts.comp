#version 310 es
// Parts of an index may be negative, also in front of a choice, a mask or a shift.
// uniform i i32 3
// uniform one i32 1
// buffer Words i32 10 11 12 13 14 15 16 17
// buffer Result i32 5 * 0
// result Result i32 15 17 13 14 12
precision highp int;
layout(local_size_x = 1) in;
uniform int i, one;
layout(std430, binding = 0) readonly buffer Words { int words[8]; };
layout(std430, binding = 1) buffer Result { int result[5]; };
void main() {
  result[0] = words[(i > 2 ? i - 7 : one - 9) + i * one + 6];
  result[1] = words[((i * one - 7) ^ one) + 10];
  result[2] = words[((i - 7) >> 1) + 5];
  result[3] = words[((i - 9) & -4) + i * 4];
  result[4] = words[(one - 9) * 2 + ((i - 8) | one) + 23];
}
