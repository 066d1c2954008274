#version 310 es
// Each array fits into the registers that the driver leaves, but there are copies, and other values are in the way.
// run --all --option StageAvailableGprLimits=12
// run --all --option StageAvailableGprLimits=12 --switch zgpu-force-ra=greedy
// buffer R i32 0 1 2 3 4 5 6 0 1 2 3 4 5 6 0 1 2 3 4 5 6 0 1 2 3 4 5 6 0 1 2 3 4 5 6 0 1 2 3 4
// result R i32 2 8 12 20 30 35 49 9 20 33 48 65 77 98 16 34 4 10 14 22 32 30 44 11 22 35 50 67 72 93 18 36 6 12 16 17 27 32 46 13
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer R { int r[40]; };
void main() {
  mediump int a[16];
  int b[16];
  int v[40];
  for (int i = 0; i < 40; ++i) v[i] = r[i];
  for (int i = 0; i < 16; ++i) a[i] = v[i] * i;
  for (int i = 0; i < 16; ++i) b[i] = v[i + 2] + i;
  if (a[v[3] & 15] < a[v[34] & 15]) b[v[22] & 15] = a[v[1] & 15] + v[19];
  for (int i = 0; i < 40; ++i) r[i] = v[i] + a[i & 15] + b[i & 15];
}
