#version 310 es
// run
// Registers for no more than the shader needs at one place.
// run --switch gra-stress-test=1
// buffer Components f32 0 0 0 0
// result Components f32 1 2 0 0
// buffer Guarded i32 8 0 10 11 12 13 14 15 16 17
// result Guarded i32 8 10 10 11 12 13 14 15 16 17
// buffer Infinities f32 3 0 0 5
// result Infinities i32 0x40400000 0x7f800000 0xff800000 0x40400000
precision highp float;
precision highp int;
layout(local_size_x = 2) in;
layout(std430, binding = 0) buffer Components { vec4 v; } c;
layout(std430, binding = 1) buffer Guarded { int n; int r; int more[8]; } g;
layout(std430, binding = 2) buffer Infinities { float f[]; };
void main() {
  // Each invocation writes a component of its own.
  if (gl_LocalInvocationID.x == 0u) c.v.x = 1.0; else c.v.y = 2.0;
  if (gl_LocalInvocationID.x != 0u) return;

  // Behind the last element lie other registers.
  int a[8];
  for (int i = 0; i < 8; ++i) a[i] = g.more[i];
  int n = g.n, x = a[n & 7];
  if (n < 8) a[n] = 1;
  if (n < 8) x = a[n];
  g.r = x;

  f[1] = f[0] / 0.0;
  f[2] = -f[0] / 0.0;
  float nearest = intBitsToFloat(0x7f800000);
  for (int i = 0; i < 4; i += 3) nearest = min(nearest, f[i]);
  f[3] = nearest;
}
