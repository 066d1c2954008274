#version 320 es
// Pixels are dropped at several places of two loops. Each counts in its own round, before the next one begins, whether
// neighbours need it behind the loops or not.
// input v f32 4 | 1 | 12 | 2 | 10 | 3 | 9 | 7
// uniform size f32 2
// buffer C i32 13 * 0
// result C i32 7 0 0 1 2 3 0 0 4 0 5 6 0
// result o f32 dropped | dropped | -10 | dropped | dropped | dropped | dropped | dropped
precision highp float; precision highp int;
in float v;
uniform float size;
out float o;
layout(std430, binding = 0) coherent buffer C { int turns; int turn[12]; };
void drop(float place) {
  if (v == place) {
    turn[int(v)] = atomicAdd(turns, 1);
    discard;
  }
}
void walk(float place) {
  for (float far = 0.0; far < size; far += 1.0) {
    for (float near = 0.0; near < size; near += 1.0) {
      drop(place);
      drop(place + 1.0);
      place += 1.0;
    }
    drop(place + 1.0);
  }
}
void main() {
  walk(0.0);
  o = dFdx(v);
  walk(6.0);
}
