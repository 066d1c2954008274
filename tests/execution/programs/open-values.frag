#version 320 es
// input number i32 3 | -4 | 5
// input f f32 2.5 | 0.5 | 3.75
// result same i32 3 3 3 3 | -4 -4 -4 -4 | 5 5 5 5
// Variables that nobody has written and roots of negative numbers can have any value. What doesn't depend on that is
// known, also when quotients and conversions stand in between, and when only the linker finds out the number.
precision mediump float;
precision highp int;
uniform int zero;
layout(location = 0) flat in int number;
layout(location = 1) in float f;
layout(location = 0) out ivec4 same;
int never;

void main() {
  int sometimes;
  if (f > 3.0) sometimes = int(f * 0.25);
  int all = ~zero;
  same.x = never / never == -1 || zero == 0 ? number : 0;
  same.y = all % sometimes >= 0 || zero == 0 ? number : 0;
  same.zw = ivec2(number);
  if (int(pow(-3.5, fract(f))) < zero) same.z ^= zero;
  if (int(pow(mix(f, -3.5, number >= number), fract(f))) < zero) same.w ^= zero;
}
