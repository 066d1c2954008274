#version 320 es
// A dropped pixel runs through 192 loops for its neighbour, who needs what it has added up in 1536 rounds.
// run --all
// input v f32 0 | 1 | 2 | 3
// result slope f32 1536 | 1536 | 1536 | dropped
precision highp float;
in float v;
out float slope;
#define LOOP for (int i = 0; i < 8; ++i) sum += v;
#define FOUR(x) x x x x
void main() {
  if (v == 3.0) discard;
  float sum = 0.0;
  FOUR(FOUR(FOUR(LOOP LOOP LOOP)))
  slope = dFdx(sum);
}
