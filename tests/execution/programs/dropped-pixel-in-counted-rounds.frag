#version 320 es
// A dropped pixel leaves a loop that has no end for it, but not the one around, which a variable of the shader limits.
// input x f32 -1.0 | 3.0 | 1.0 | 0.75
// input n f32 3.0 | 2.0 | 1000000.0 | 2000000000.0
// input p f32 0.0 | 1.0 | 2.0 | 3.0
// uniform u i32 2
// uniform rounds i32 2
// result o f32 dropped | 2.0 1.0 | dropped | dropped
precision highp float;
precision highp int;
in float x, n, p;
out vec2 o;
uniform int u, rounds;
int times;
void main() {
  times = rounds;
  float a = 0.0;
  for (int r = 0; r < times; ++r) {
    if (x < 1.0 || n > 100.0) discard;
    int t = u;
    for (;;) {
      if (!(t > 0 && float(t - 1) != x)) break;
      ++t;
    }
    a += dFdx(p);
  }
  o = vec2(a, 1.0);
}
