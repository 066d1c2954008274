#version 320 es
// input v f32 2
// uniform Mat[0] f32 1 2 3 4
// uniform Mat[1] f32 10 20 30 40
// uniform pick i32 1
// result o f32 2 2 0 1
// result chosen f32 10 20 30 40
precision highp float;
in float v;
uniform Mat { vec4 color; } mats[2];
uniform int pick;
layout(location = 0) out vec4 o;
layout(location = 1) out vec4 chosen;
void main() {
  mat2 a = mat2(v, 0, 0, v);
  mat2[2][1] x = mat2[2][1](mat2[1](a), mat2[1](a));
  o = vec4(x[0][0][0][0], x[1][0][1][1], x[0][0][0][1], 1);
  chosen = mats[pick].color;
}
