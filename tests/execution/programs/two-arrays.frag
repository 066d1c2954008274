#version 310 es
// run
// Registers for no more than the shader needs at one place.
// run --switch gra-stress-test=1
// input v f32 0 | 1 | 2 | 3
// result o f32 2 | 5 | 8 | 11
precision highp float; precision highp int;
in highp float v;
out highp float o;
void main() {
  int j = int(v);
  float a[6], b[6];
  for (int i = 0; i < 6; i++) a[i] = float(i + j);
  for (int i = 0; i < 6; i++) b[i] = float(i * 2 + j);
  for (int i = 0; i < 6; i++) a[(i + j) % 6] = b[(i + j) % 6];
  o = b[(j + 1) % 6];
}
