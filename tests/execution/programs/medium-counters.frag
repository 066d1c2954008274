#version 300 es
// Sums of medium precision that 16 bits would stop: at 2048, or where a step is too small for them.
// Only with GLAPIType=1 does medium precision mean halves.
// run --all
// input x f32 1 | 0.25
// result o f32 1 32 2400 3000 | 0.25 32 2400 0
precision mediump float;
in float x;
out highp vec4 o;
void main() {
  float hits = 0.0, i = 0.0, rounds = 0.0;
  for (int n = 0; n < 3000; ++n)
    if (x > 0.5) hits += 1.0;
  for (float t = 100.0; t < 101.0; t += 0.03125)
    i += 1.0;
  for (float t = 0.0; t < 300.0; t += 0.125)
    rounds += 1.0;
  o = vec4(x, i, rounds, hits);
}
