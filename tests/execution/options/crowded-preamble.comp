#version 320 es
// Uniform values that find no register wait in constants until the early preamble needs them, half ones too.
// run --chip q1500v1 --option EnablePreamble=1 --option EnableEarlyPreamble=1
// run --chip q1500v1 --option EnablePreamble=1 --option EnableEarlyPreamble=1 --switch zgpu-force-ra=greedy
// run --chip p250v1 --option EnablePreamble=1 --option DisableCBCaching=1 --option EnableUGPR=1
// uniform u f32 5 7 2 3 9 1 4 6 8 5 3 2 7 9 1 4 6 8 2 5 7 3 9 1 4 6 8 5 3 2 7 9
// buffer R f32 40 * 0
// result R f32 14 17 11 13 21 13 10 14 15 17 14 19 20 15 18 14 10 12 21 19 9 10 17 17 18 18 17 21 12 10 14 0 0 0 0 0 0 0 2 8
precision highp float;
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer R { float r[40]; };
uniform float u[32];
void main() {
  mediump float a = min(u[14], 40.0), b = min(u[4], 30.0), c = min(a + a, 60.0), d = abs(b - a);
  float x[31];
  for (int i = 0; i < 31; ++i) x[i] = abs(u[i] - 3.0) + u[31 - i];
  for (int i = 0; i < 31; ++i) r[i] = x[i] + x[(i * 5 + 3) % 31] * a;
  r[38] = c;
  r[39] = d;
}
