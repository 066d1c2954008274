#version 320 es
// Dropped pixels stay in a loop that counts: their neighbours ask them there. It may count in a narrow type, be
// compared in another one, and double.
// input x f32 3 | 4 | 5 | 6
// input n f32 3 | 3 | 3 | 3
// uniform m f32 3
// result o f32 3 3 3 2 | dropped | 3 3 3 2 | 3 3 3 2
precision highp float;
in float x, n;
uniform float m;
out vec4 o;
void main() {
  o = vec4(0);
  for (int i = 0; i < int(n); ++i) {
    if (x == 4.0) discard;
    o.x += dFdx(x + float(i));
  }
  for (mediump float i = 0.0; i < m; ++i) {
    if (x == 1.0 + m) discard;
    o.y += dFdx(x);
  }
  for (int i = 0; float(i) < m; ++i) {
    if (x == 1.0 + m) discard;
    o.z += dFdx(x);
  }
  for (int i = 1; i < int(m); i *= 2) {
    if (x == 1.0 + m) discard;
    o.w += dFdx(x);
  }
}
