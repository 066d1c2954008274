#version 320 es
// Some pixels are dropped in a loop that would have computed the step of another one, or leave it early. With
// 0 instead, the other one wouldn't end: it is around the loop, behind it, or behind one in which pixels meet.
// input x f32 3 | -1 | 1 | 2
// texture s 2x2 1 1 1 1 | 1 1 1 1 | 1 1 1 1 | 1 1 1 1
// uniform k i32 1
// buffer C i32 0
// result o f32 3 3 3 3 | dropped | 1 1 1 1 | 2 2 2 2
precision highp float; precision highp int;
uniform sampler2D s;
uniform int k;
layout(std430, binding = 0) buffer C { int c; };
in float x;
out vec4 o;
void main() {
  o = vec4(0);
  int next, step;
  for (int i = 0; i < k + 9; i = next) {
    for (;;) {
      if (o.x > 5.0) discard;
      next = i + 1;
      if (o.x == x) break;
      o.x += 1.0;
    }
    if (o.y < x) o.y += texture(s, o.xy).x;
  }
  for (;;) {
    if (o.z == x) { step = k + 1; atomicAdd(c, step); break; }
    o.z += texture(s, o.zz).x;
    if (atomicAdd(c, 1) < 0) break;
  }
  for (int i = 0; i < 100 && o.w != x; i += step) o.w += texture(s, o.ww).x;
}
