#version 320 es
// The attributes fill the registers, and some have to leave before the shader can compute. The driver sets them all at once.
// run --chip p1100v1 --option StageAvailableGprLimits=15
// input a0 f32 0 1 2 1 | 3 2 1 0
// input a1 f32 1 2 3 1 | 4 2 1 0
// input a2 f32 2 3 4 1 | 5 2 1 0
// input a3 f32 3 4 5 1 | 6 2 1 0
// input a4 f32 4 5 6 1 | 7 2 1 0
// input a5 f32 5 6 7 1 | 8 2 1 0
// input a6 f32 6 7 8 1 | 9 2 1 0
// input a7 f32 7 8 9 1 | 10 2 1 0
// input a8 f32 8 9 10 1 | 11 2 1 0
// input a9 f32 9 10 11 1 | 12 2 1 0
// input a10 f32 10 11 12 1 | 13 2 1 0
// input a11 f32 11 12 13 1 | 14 2 1 0
// input a12 f32 12 13 14 1 | 15 2 1 0
// result gl_Position f32 2.3e+02 135 742 753 | 531 569 682 546
// result o0 f32 2e+01 -12 28 -18 | 32 -2e+01 24 -28
// result o1 f32 1613 1084 6683 754 | 5316 1.14e+03 683 0
// result o2 f32 1 14 13 12 | 0 1 2 15
precision highp float;
layout(location=0) in vec4 a0;
layout(location=1) in vec4 a1;
layout(location=2) in vec4 a2;
layout(location=3) in vec4 a3;
layout(location=4) in vec4 a4;
layout(location=5) in vec4 a5;
layout(location=6) in vec4 a6;
layout(location=7) in vec4 a7;
layout(location=8) in vec4 a8;
layout(location=9) in vec4 a9;
layout(location=10) in vec4 a10;
layout(location=11) in vec4 a11;
layout(location=12) in vec4 a12;
out vec4 o0, o1, o2;
void main() {
  vec4 s = vec4(0), t = vec4(1);
  s = s.yzwx + a0 * t; t = a12 - t.wxyz;
  s = s.yzwx + a1 * t; t = a11 - t.wxyz;
  s = s.yzwx + a2 * t; t = a10 - t.wxyz;
  s = s.yzwx + a3 * t; t = a9 - t.wxyz;
  s = s.yzwx + a4 * t; t = a8 - t.wxyz;
  s = s.yzwx + a5 * t; t = a7 - t.wxyz;
  s = s.yzwx + a6 * t; t = a6 - t.wxyz;
  s = s.yzwx + a7 * t; t = a5 - t.wxyz;
  s = s.yzwx + a8 * t; t = a4 - t.wxyz;
  s = s.yzwx + a9 * t; t = a3 - t.wxyz;
  s = s.yzwx + a10 * t; t = a2 - t.wxyz;
  s = s.yzwx + a11 * t; t = a1 - t.wxyz;
  s = s.yzwx + a12 * t; t = a0 - t.wxyz;
  gl_Position = s; o0 = t; o1 = a3 + s * a7; o2 = a12.wzyx;
}
