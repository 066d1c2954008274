#version 320 es
// Constants that are computed from specialization constants.
// run --all --option GLAPIType=1
// constant 1 i32 5
// constant 2 f32 2.5
// result o f32 10 7.5 128 6
// result p f32 2 7 3 9
// result q f32 3 2.5 5 8
precision highp float; precision highp int;
layout(constant_id = 1) const int N = 4;
layout(constant_id = 2) const float F = 1.0;
const int Twice = 2 * N;
const vec2 Both = vec2(N, F);
const uint Most = max(uint(N), 3u) + uint(N > 4);
const int Last = N - 5; // no index before the driver says so
layout(location = 0) out vec4 o;
layout(location = 1) out vec4 p;
layout(location = 2) out vec4 q;
struct S { int a; vec2 b[2]; };
const vec2 Column = mat2(1, 2, 3, F)[Last + 1];
const int Member = S(N, vec2[2](vec2(0), vec2(N))).a;
const float Inner = S[2](S(0, vec2[2](vec2(0), vec2(N))), S(N, vec2[2](vec2(0), vec2(N, 8))))[1].b[N - 4].yx.x;
int choose(int i) {
  switch (i) {
  case Last + 5: return 7;
  case 4: return 3;
  }
  return 1;
}
void main() {
  const int exponent = floatBitsToInt(F) >> 23;
  float a[Most];
  o = vec4(Twice, Both.x + Both.y, exponent, a.length());
  float b[N - 4];
  vec2 v = vec2(2, 3);
  b[Last] = 9.0;
  q = vec4(Column, Member, Inner);
  p = vec4(v[Last], choose(5), choose(4), b[0]);
}
