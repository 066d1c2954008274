#version 310 es
// A medium number may be kept in 16 bits, but its type has 32: shifted right by 16 or more, only its sign is left.
// Shifted left so far, it has none of the bits that it had. A loop over the 32 bits of the type finds each bit once.
// groups 1 1 1
// buffer D i32 7516 -7516
// buffer R i32 14 * 0
// result R i32 0 0 0 0 0 16 8 -1 -1 -1 0 0 16 8
precision mediump int;
layout(local_size_x = 2) in;
layout(std430, binding = 0) buffer D { int d[2]; };
layout(std430, binding = 1) buffer R { int r[14]; };
void main() {
  int at = int(gl_LocalInvocationIndex) * 7, a = d[gl_LocalInvocationIndex], b = a >> 20, c = a;
  uint u = uint(abs(a)), e = u >> 20;
  c >>= 18;
  u >>= 31;
  ivec2 f = ivec2(a) >> ivec2(17, 30);
  r[at] = b;
  r[at + 1] = c;
  r[at + 2] = f.x;
  r[at + 3] = int(e);
  r[at + 4] = int(u);
  u = uint(abs(a));
  for (int i = 0; i < 32; ++i) r[at + 5] += int(u >> i & 1u) + int((u & 1u << i) != 0u);
  for (int i = 0, one = abs(d[0]) / 7516; i < 32; ++i) if ((int(u) & one << i) != 0) ++r[at + 6];
}
