#version 320 es
// With the steps of the dropped pixels, the loop wouldn't end.
// input x f32 3 | 0 | -2 | 1
// result o f32 2 | dropped | dropped | 4
precision highp float;
in float x;
out float o;
void main() {
  if (x <= 0.0) discard;
  o = 0.0;
  for (float t = 0.0; t < 4.0; t += x) o += 1.0;
}
