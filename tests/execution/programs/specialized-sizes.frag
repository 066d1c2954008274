#version 320 es
// Specialization constants give the sizes of arrays.
// run --all --option GLAPIType=1
// uniform last i32 12
// result o f32 3 12 16 33
precision highp float; precision highp int;
layout(constant_id = 1) const int N = 16;
layout(set = 0, binding = 0) uniform Choice { int last; };
layout(location = 0) out vec4 o;
struct Rows { float rows[N * 2 + 1]; };
float getLast(float a[N]) { return a[last]; }
void main() {
  float a[N];
  for (int i = 0; i < N; ++i) a[i] = float(i);
  Rows r;
  r.rows[last + 20] = 33.0;
  o = vec4(a[3], getLast(a), a.length(), r.rows[last + 20]);
}
