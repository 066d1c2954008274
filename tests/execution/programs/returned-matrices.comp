#version 310 es
// Elements of an array of matrices that a function has returned.
//
// groups 1 1 1
// uniform one i32 1
// buffer Target f32 7 * 0
// result Target f32 1 2 2 3 2 3 3
layout(local_size_x = 1) in;
uniform int one;
layout(std430, binding = 1) buffer Target { float t[7]; };
mat3[3] get(mat3[3] v) { return v; }
mat3 pass(mat3[3] v) { return get(v)[2]; }
mat2x3[2] make(float x) { return mat2x3[2](mat2x3(x), mat2x3(x + 1.0)); }
void main() {
  mat3 a[3] = mat3[3](mat3(1.0), mat3(2.0), mat3(3.0));
  mat3 b = get(a)[0];
  t[0] = b[0][0];
  t[1] = get(a)[1][1][1];
  t[2] = get(a)[one][one][one];
  t[3] = pass(a)[2][2];
  t[4] = (get(a)[one] * vec3(1.0))[0];
  t[5] = make(2.0)[1][1].y;
  mat2x3 c = make(2.0)[one];
  t[6] = c[one][one];
}
