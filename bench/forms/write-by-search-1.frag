#version 300 es
// input p f32 0 | 1 | 2 | 7
// uniform u f32 16 * 2
// result c f32 1 | 4 | 8 | 28
precision highp float;
uniform float u[16];
in float p;
out float c;
void main() {
  float a[16];
  for (int i = 0; i < 16; ++i) a[i] = u[i] * p;
  for (int i = 0; i < 16; ++i)
    a[i] = i == int(p) ? 1.0 : a[i];
  c = a[0] + a[15];
}
