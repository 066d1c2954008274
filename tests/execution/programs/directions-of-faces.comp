#version 310 es
// The direction of a face: a switch with little work on its ways.
// run --all
// groups 1 1 1
// buffer D i32 0 1 2 3 4 5 6 0 5 4 3 2 1 0 3 3
// buffer T f32 64 * 0
// result T f32 1 -0.25 -0.5 1 | -1 -0.5 0.75 1 | 1 1 0.75 1 | 1.25 -1 -1 1 | 1.5 -1.25 1 1 | -1.75 -1.5 -1 1 | 0 0 0 1 | 1 -2 -2.25 1 | -2.5 -2.25 -1 1 | 2.75 -2.5 1 1 | 3 -1 -2.75 1 | 3.25 1 3 1 | -1 -3.25 3.5 1 | 1 -3.5 -3.75 1 | 4 -1 -3.75 1 | 4.25 -1 -4 1
layout(local_size_x = 16) in;
layout(std430, binding = 1) buffer D { int d[16]; };
layout(std430, binding = 0) buffer T { vec4 t[16]; };
vec3 direction(int face, vec2 p) {
  switch (face) {
  case 0: return vec3(1.0, -p.y, -p.x);
  case 1: return vec3(-1.0, -p.y, p.x);
  case 2: return vec3(p.x, 1.0, p.y);
  case 3: return vec3(p.x, -1.0, -p.y);
  case 4: return vec3(p.x, -p.y, 1.0);
  case 5: return vec3(-p.x, -p.y, -1.0);
  }
  return vec3(0.0);
}
void main() {
  uint i = gl_LocalInvocationIndex;
  t[i] = vec4(direction(d[i], vec2(float(i + 2u), float(i + 1u)) * 0.25), 1.0);
}
