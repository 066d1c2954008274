#version 310 es
// Literals of more than 16 bits keep their value beside components of mediump vectors.
//
// groups 1 1 1
// uniform zero i32 0
// buffer Target i32 0 0 0 0 0
// result Target i32 65536 65536 65536 65541 70000
layout(local_size_x = 1) in;
uniform highp int zero;
precision mediump int;
layout(std430, binding = 1) buffer Target { highp int target[5]; };
void main() {
  ivec4 v = ivec4(zero);
  int a[3];
  a[zero] = zero;
  target[0] = max(v[zero], 65536);
  target[1] = max(a[zero], 65536);
  target[2] = max(65536, v.x);
  target[3] = (v[zero] + 5) + 65536;
  target[4] = clamp(v.y, 70000, 80000);
}
