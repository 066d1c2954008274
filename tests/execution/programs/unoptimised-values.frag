#version 320 es
// input k i32 1
// result a i32 1 1 1 1
// What has no result takes no output away, also where no function is called and nothing is optimised.
precision highp float;
precision highp int;
flat in int k;
layout(location = 0) out ivec4 a;

void main() {
  int distance = 40, index = 9;
  float negative = -15.0;
  ivec3 numbers = ivec3(k);
  a.x = k << distance == 77 ? 2 : 1;
  a.y = uint(negative) == 77u ? 2 : 1;
  a.z = numbers[index] == 77 ? 2 : 1;
  numbers[index] = 77;
  a.w = numbers.x == 77 ? 2 : 1;
}
