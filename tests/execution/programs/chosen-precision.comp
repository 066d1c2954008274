#version 310 es
// A value that is chosen has the precision of the better one, and hands it on.
// groups 1 1 1
// buffer T i32 8 * 0
// result T i32 200000 200000 200000 -200000 -200000 200000 -70000 70000
layout(local_size_x = 1) in;
layout(std430, binding = 1) writeonly buffer T { uint t[8]; };
precision mediump int; precision mediump float;
void main() {
  uint id = gl_LocalInvocationIndex;
  int small = int(id);
  highp uint one = gl_LocalInvocationIndex;
  highp int large = 200000 + int(one);
  t[0] = uint(ivec2((-(-(one > 3u ? small : large))), small).x);
  t[1] = uint(-(-(one > 3u ? small : large)));
  t[2] = uint(ivec2((one > 3u ? small : large), small).x);
  t[3] = uint(-(one > 3u ? small : large));
  t[4] = uint(ivec2(-(one > 3u ? small : large), small).x);
  t[5] = uint(ivec2((one > 3u ? small : large) + small, small).x);
  t[6] = uint(ivec2(-(one > 3u ? small : 70000), small).x);
  t[7] = uint(ivec2((one < 3u ? 70000 : small) + small, small).x);
}
