#version 320 es
// Some loops need nothing of what the shader did before them, or only more when it has waited. No wait stands in front of these.
// run --all
// input x f32 0 | 0 | 0 | 0
// input p f32 0 | 1 | 2 | 3
// uniform u i32 1
// texture s 1x1 1 1 1 1
// buffer C i32 12 * 0
// result o f32 2 0 | 2 0 | 2 0 | 2 0
precision highp float;
in float x, p;
out vec2 o;
uniform sampler2D s;
uniform int u;
layout(std430, binding = 0) buffer C { int c[12]; };
float a = 0.0, b = 1.0;
void main() {
  int t1 = 0;
  while (t1 != int(x)) {
    int t2 = 0;
    do {
      int t3 = 0;
      for (;;) {
        if (!(t3 < 7)) break;
      }
      switch (int(p) & 3) {
        case 0: atomicAdd(c[0], 1);
      }
    } while (t2 < 7);
  }
  a = mod(a + texture(s, vec2(a + 1.0)).x, 32.0);
  for (float r = 0.0; r < float(u); r += 1.0) {
    b = float(atomicAdd(c[8 + int(p)], 1) & 3);
    a = float(atomicAdd(c[8 + int(p)], 1) & 3);
    c[4 + int(p)] = int(a + 3.0);
    a = mod(a + dFdx(p), 32.0);
  }
  o = vec2(a, b);
}
