#version 320 es
// Specialization constants give the sizes of arrays.
// run --all --option GLAPIType=1
// uniform last i32 12
// result o f32 24 12 16 33
precision highp float; precision highp int;
layout(constant_id = 1) const int N = 16;
layout(constant_id = 2) const uint M = 12u;
layout(constant_id = 3) const bool IsLong = true;
layout(constant_id = 4) const int Few = 3;
layout(set = 0, binding = 0) uniform Choice { int last; };
layout(location = 0) out vec4 o;
struct Rows { float rows[N * 2 + 1]; };
float getLast(float a[N]) { return a[last]; }
void main() {
  float a[N];
  for (int i = 0; i < N; ++i) a[i] = float(i);
  Rows r;
  r.rows[last + 20] = 33.0;
  float b[(IsLong ? int(M) << 1 : -(-N)) - 3 % N];
  b[last + 8] = 3.0;
  float few[Few] = float[Few](4.0, 5.0, 6.0);
  if (few.length() != 3) return;
  o = vec4(b[last + 8] + float(b.length()), getLast(a), a.length(), r.rows[last + 20]);
}
