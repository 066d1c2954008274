#version 320 es
// A dropped pixel leaves the inner one of the last loops, which never ends for it, but takes part in all rounds of the outer
// one, for its neighbour's sake, also behind 192 other loops.
// run --all
// input v f32 0 | 1 | 2 | -1
// uniform u i32 2
// result slope f32 2 | 2 | -6 | dropped
precision highp float;
in float v;
out float slope;
uniform int u;
#define LOOP for (float i = 0.0; i != v; ++i) sum += v;
#define FOUR(x) x x x x
void main() {
  if (v < 0.0) discard;
  float sum = 0.0;
  slope = 0.0;
  FOUR(FOUR(FOUR(LOOP LOOP LOOP)))
  for (int i = u; i > 0; --i) {
    for (float j = 0.0; j > -5.0 && j != v; ++j) sum += v;
    slope += dFdx(v);
  }
  slope += sum < 0.0 ? 1.0 : 0.0;
}
