#version 300 es
// input p f32 0 | 1 | 2 | 7
// uniform u f32 16 * 2
// result c f32 0 | 4 | 12 | 112
precision highp float;
uniform float u[16];
in float p;
out float c;
void main() {
  float a[16];
  for (int i = 0; i < 16; ++i) a[i] = u[i] * p * float(i + 1);
  c = 0.0;
  for (int i = 0; i < 16; ++i)
    if (i == int(p)) c = a[i];
}
