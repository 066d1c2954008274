#version 310 es
// Both arrays together need more registers than the driver leaves.
// run --all --option StageAvailableGprLimits=8
// uniform one i32 1
// buffer R i32 7 7
// result R i32 19 61
layout(local_size_x = 1) in;
uniform int one;
layout(std430, binding = 0) buffer R { int r[2]; };
void main() {
  int a[32], b[32];
  for (int i = 0; i < 32; ++i) {
    a[i] = i * one;
    b[i] = i + one;
  }
  a[r[0] * one] = b[11 + r[0]];
  b[r[1] * one] = a[30 * one] + a[31 * one];
  r[0] = a[r[0]];
  r[1] = b[r[1]];
}
