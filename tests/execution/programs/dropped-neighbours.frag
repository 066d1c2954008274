#version 320 es
// Dropped pixels stay in a loop that counts: their neighbours ask them there.
// input x f32 3 | 4 | 5 | 6
// input n f32 3 | 3 | 3 | 3
// result o f32 3 | dropped | 3 | 3
precision highp float;
in float x, n;
out float o;
void main() {
  o = 0.0;
  for (int i = 0; i < int(n); ++i) {
    if (x == 4.0) discard;
    o += dFdx(x + float(i));
  }
}
