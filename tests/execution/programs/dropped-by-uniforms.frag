#version 320 es
// With steps of 0 the loops wouldn't end. All pixels are dropped for that, so no neighbour needs them there.
// input x f32 -1.0 | 3.0 | 1.0 | 0.75
// uniform step f32 0
// uniform stride i32 0
// result o f32 dropped | dropped | dropped | dropped
precision highp float;
precision highp int;
in float x;
out float o;
uniform float step;
uniform int stride;
void main() {
  float s = 0.0;
  for (float k = 0.0; k < x; ++k) s += sin(k);
  if (x > 9.0 || step <= 0.0 || stride <= 0) discard;
  for (float t = 0.0; t < 4.0; t += step) s += dFdx(x * t);
  int by = stride;
  for (int i = 0; i < 4; i += by) s += dFdx(x * float(i));
  o = s;
}
