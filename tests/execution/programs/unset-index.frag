#version 320 es
// input number i32 5 | 0
// result same i32 5 1 5 5 | 0 1 0 0
// An element that a variable without a value chooses has some value. What doesn't depend on that is known, also when the
// element comes to its reader on several ways or through a loop.
precision highp float;
precision highp int;
uniform int zero;
layout(location = 0) flat in int number;
layout(location = 0) out ivec4 same;
int unset, array[4];
int copy(int x) { return x; }

void main() {
  int element = ivec4(1, 2, 3, 4)[copy(unset)];
  if (number == 5) element = ivec4(1, 2, 3, 4)[copy(unset)];
  int entry = array[copy(unset)];
  for (int i = 0; i < number; ++i)
    if (i > 2) entry = array[copy(unset)];
  same = ivec4(number, 1, number, number) ^ ((7 << element) * zero);
  if (float(entry) > 7.5) same.x ^= zero;
}
