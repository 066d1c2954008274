#version 320 es
// The inner loop never ends for the dropped pixel, and nobody can tell whether all have the same outer one. Its neighbour still
// needs it in all rounds of that.
// input v f32 0 | 1 | 2 | -1
// uniform u i32 2
// result slope f32 2 | 2 | -6 | dropped
precision highp float;
uniform int u;
in float v;
out float slope;
void main() {
  if (v < 0.0) discard;
  int counts[3];
  counts[u] = u;
  slope = 0.0;
  float sum = 0.0;
  for (int i = counts[u]; i > 0; --i) {
    for (float j = 0.0; j > -5.0 && j != v; ++j) sum += v;
    slope += dFdx(v);
  }
  slope += sum < 0.0 ? 1.0 : 0.0;
}
