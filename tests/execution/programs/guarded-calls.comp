#version 310 es
// The right side of && is called only when the left one is true: it would never end for odd numbers. || alike.
//
// groups 1 1 1
// buffer B i32 0 0 0 0
// result B i32 2 2 1 2
precision highp int;
layout(local_size_x = 4) in;
layout(std430, binding = 0) buffer B { int b[4]; };
int halve(int n) { int k = 0; while (n != 0) { n -= 2; ++k; } return k; }
void main() {
  int i = int(gl_LocalInvocationIndex);
  bool isOdd = (i & 1) != 0;
  b[i] = !isOdd && halve(i) > 0 && !(isOdd || halve(i) == 0) ? 1 : 2;
}
