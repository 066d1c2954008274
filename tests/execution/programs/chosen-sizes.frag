#version 320 es
// The driver chooses the sizes of arrays.
// run --all --option GLAPIType=1
// constant 0 i32 20
// constant 1 i32 3
// constant 2 i32 0
// uniform head[0] i32 1
// uniform head[1] i32 2
// uniform head[2] i32 3
// uniform next i32 4
// result o f32 20 3 60 4
// result p f32 33 6 5 3
precision highp float; precision highp int;
layout(constant_id = 0) const int N = 4;
layout(constant_id = 1) const uint M = 2u;
layout(constant_id = 2) const bool IsLong = true;
struct S { int a[M]; int last; };
layout(set = 0, binding = 1) uniform In { int head[M]; int next; };
layout(location = 0) out vec4 o;
layout(location = 1) out vec4 p;
int sum(int a[N]) {
  int total = 0;
  for (int i = 0; i < N; ++i) total += a[i];
  return total;
}
void main() {
  int a[N], b[IsLong ? 99 : 33], total = 0;
  for (int i = 0; i < N; ++i) a[i] = 3;
  S s;
  s.last = 5;
  s.a = head;
  for (int i = 0; i < s.a.length(); ++i) total += s.a[i];
  o = vec4(a.length(), s.a.length(), sum(a), next);
  p = vec4(b.length(), total, s.last, M);
}
