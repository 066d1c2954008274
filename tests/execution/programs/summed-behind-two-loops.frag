#version 320 es
// Loops that memory ends look like locks, and a way behind the first one leads through the second.
// input x f32 3.0 | 2.0 | 1.0 | 5.0
// input p f32 0.0 | 1.0 | 2.0 | 3.0
// uniform u i32 2
// buffer C i32 4 * 0
// result o f32 0 17 | 2 7 | 0 1 | 0 1
precision highp float;
in float x, p;
out vec2 o;
uniform int u;
layout(std430, binding = 0) buffer C { int c[4]; };
float b = 1.0;
void ask() {
  for (int i = 0; !(i >= 3 * u || float(i) == x); ++i)
    if (p < b + 3.0)
      b = float(atomicAdd(c[int(p)], 1) & 3);
}
void main() {
  float a = 0.0, round = 0.0;
  do {
    round += 1.0;
    if ((int(b) & 3) == 3)
      a = mod(a * 3.0 + p + 1.0, 32.0);
    else
      ask();
    if (a < b)
      ask();
  } while (round != x);
  o = vec2(a, b + float(atomicAdd(c[int(p)], 1)));
}
