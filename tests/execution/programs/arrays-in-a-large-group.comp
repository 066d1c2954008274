#version 320 es
// A group of 1024 that waits at barriers: the arrays take more registers than that leaves to each invocation.
// run --all
// buffer D i32 0 7 14 21 28 4 11 18 25 1 8 15 22 29 5 12 19 26 2 9 16 23 30 6 13 20 27 3 10 17 24 0
// buffer M i32 32 * 0
// result M i32 56 153 190 189 95 74 165 168 102 115 132 183 184 152 127 166 189 137 114 167 164 239 149 124 183 230 134 129 162 201 111 125
precision highp float; precision highp int;
layout(local_size_x = 1024) in;
layout(std430, binding = 0) buffer D { uint v[32]; } data;
layout(std430, binding = 1) buffer M { uint v[]; } more;
shared uint s[1024];
void main() {
  uint n = gl_LocalInvocationIndex;
  uint a = data.v[n & 31u], b = data.v[(n + 1u) & 31u];
  s[n] = a + n;
  uint t[64], w[40]; mediump uint h[50];
  for (int i = 0; i < 64; ++i) t[i] = a ^ uint(i);
  for (int i = 0; i < 40; ++i) w[i] = b + uint(i);
  for (int i = 0; i < 50; ++i) h[i] = (a + uint(i)) & 15u;
  barrier();
  uint c = s[n ^ 5u];
  t[c % 64u] = c; w[a % 40u] += c; h[b % 50u] = 3u;
  barrier();
  c += t[b % 64u] + t[a % 64u] + w[c % 40u] + w[b % 40u] + h[a % 50u] + h[b % 50u];
  if (n < 32u) more.v[n] = c + a + b;
}
