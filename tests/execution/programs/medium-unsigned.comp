#version 320 es
// Large unsigned numbers of medium precision stay positive in shared structures, behind a bool, and in a field of bits.
// A negative one becomes a `highp uint` with all its bits.
// run --all
// uniform big i32 32768
// uniform nine i32 9
// uniform Words i32 -742
// buffer R i32 10 * 0
// result R i32 32768 32771 32771 1 32771 32771 32768 32769 -2 -9
precision mediump float;
precision mediump int;
layout(local_size_x = 1) in;
layout(std430, binding = 0) buffer R { highp uint r[10]; };
uniform uint big;
uniform int nine;
layout(std140, binding = 1) uniform Words { int word; };
struct S { uvec2 m; };
shared S a;
shared uint b;
void main() {
  a = S(uvec2(big, big | 3u));
  b = big;
  uint v = atomicXor(a.m[0], 0u);
  r[0] = uint(v);
  v = atomicXor(a.m[0], 3u);
  r[1] = uint(a.m[0]);
  r[2] = uint(atomicMax(a.m[1], 5u));
  r[3] = uint((a == (a.m.x > 3u ? a : S(uvec2(1)))) ? 1 : 0);
  atomicOr(b, 3u);
  r[4] = b;
  r[5] = atomicOr(b, 3u);
  uvec4 sum = uvec4(bvec4(false, big == 2u, true, true)) + (uvec4(big, 1u, 1u, 5u) | uvec4(big));
  r[6] = sum.x;
  r[7] = sum.y;
  r[8] = uint(bitfieldExtract(-abs(word), nine, nine));
  int minus = -nine;
  r[9] = uint(minus);
}
