#version 310 es
// The structure's members have no precision, and the default comes behind it. They have all bits, though somebody wants few.
// input v f32 1 2 3
// uniform one f32 1
// result o f32 12 24 36 15
struct Early { mat4 m; float f; };
precision highp float;
in vec3 v;
uniform float one;
out vec4 o;
Early kept;
Early make(float f) {
  Early e;
  e.m = mat4(f);
  e.f = f + 100001.0;
  return e;
}
mediump float few() { precision mediump float; float f = kept.f; return f; }
void keep(out Early e) { e = make(one + 1.0 + 0.0 * few()); }
vec4 turn(Early e) { return e.m * vec4(v, 1.0); }
void main() {
  keep(kept);
  o = kept.m * vec4(v, 1.0) * 4.0 + make(3.0 * one).m * vec4(v, 1.0) + turn(kept) / 2.0;
  o.w += kept.f - 100000.0;
}
