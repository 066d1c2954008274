#version 310 es
// Half of these divisors would be 0.
// uniform a f32 1.2e-38 -1.3e-38
// buffer R f32 0 0 0 0
// near 1e-06
// result R f32 1.6666667e+38 1.5384615e+38 4.1666667e+37 1.6666667e+38
precision highp float;
layout(local_size_x = 1) in;
uniform float a[2];
layout(std430, binding = 0) buffer R { float r[4]; };
void main() {
  r[0] = 2.0 / a[0];
  r[1] = -2.0 / a[1];
  r[2] = 0.5 / a[0];
  r[3] = 2.0 / (a[0] + a[0] - a[0]);
}
