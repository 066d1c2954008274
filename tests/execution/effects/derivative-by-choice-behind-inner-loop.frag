#version 310 es
// Pixels march on by their own steps, then each round takes a derivative, if a uniform says so, where all four are.
//
// input v f32 0 0 | 1 0 | 0 1 | 1 1
// buffer C i32 8 * 0
// result colour f32 1 0 0 1 | 1 0 0 1 | 1 0 0 1 | 1 0 0 1
// uniform yes i32 1
precision highp float; precision highp int;
layout(location=0) in vec2 v;
layout(location=0) out vec4 colour;
layout(std430,binding=0) coherent buffer C { int c[]; };
uniform int yes;
void main() {
  int i = int(v.x + 2.0 * v.y);
  float d;
  do {
    while ((atomicAdd(c[i], 1) & i) != i);
    if (yes == 1) d = dFdx(v.x);
  } while (atomicAdd(c[i + 4], 1) < 2);
  colour = vec4(d, 0.0, 0.0, 1.0);
}
