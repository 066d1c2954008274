#version 320 es
// A step that only run time knows leads away from its limit. Who was not dropped leaves before.
// input x f32 -1.0 | 3.0 | 1.0 | 0.75
// uniform step f32 1
// uniform limit f32 5
// result o f32 dropped | 3 | 1 | dropped
precision highp float;
in float x;
out float o;
uniform float step, limit;
void main() {
  float t = 0.0;
  do {
    t += step;
    if (x < 1.0) discard;
  } while (t > -limit && t != x);
  o = t + dFdx(x) * 0.0;
}
