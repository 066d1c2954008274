#version 320 es
// input at f32  2 3 | 4 5
// result sum f32  4 6 2 3 | 8 10 4 5
// result large i32  40000 40001 | 40000 40001
precision highp float;
in vec2 at;
// Sixteen bits that are no negative number.
layout(location = 0) out vec4 sum;
layout(location = 1) out mediump uvec2 large;
void main() {
  sum = vec4(at + at, at);
  large = uvec2(40000u, 40001u);
}
