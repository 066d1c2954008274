#version 320 es
// A group of 1024 that waits at barriers: the array takes more registers than that leaves to each invocation.
// run --all
// buffer D i32 0 7 14 21 28 4 11 18 25 1 8 15 22 29 5 12 19 26 2 9 16 23 30 6 13 20 27 3 10 17 24 0
// buffer M i32 32 * 0
// result M i32 23 62 87 75 64 30 78 70 92 52 57 81 72 91 52 80 98 88 51 102 89 97 88 50 104 100 85 76 99 87 78 53
precision highp float; precision highp int;
layout(local_size_x = 1024) in;
layout(std430, binding = 0) buffer D { uint v[32]; } data;
layout(std430, binding = 1) buffer M { uint v[]; } more;
shared uint s[1024];
void main() {
  uint n = gl_LocalInvocationIndex;
  uint a = data.v[n & 31u], b = data.v[(n + 1u) & 31u];
  s[n] = a + n;
  uint t[64];
  for (int i = 0; i < 64; ++i) t[i] = a ^ uint(i);
  barrier();
  uint c = s[n ^ 5u];
  t[c % 64u] = c;
  barrier();
  c += t[b % 64u] + t[a % 64u];
  if (n < 32u) more.v[n] = c + a + b;
}
