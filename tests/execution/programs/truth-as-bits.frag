#version 320 es
// The bits of highp numbers that are made of mediump comparisons.
// input f f32 1 2 3 4
// result r0 i32 -2 -2 -2 -2
// result r1 i32 -2 -2 -2 -2
precision mediump float;
precision highp int;
layout(location = 0) in vec4 f;
layout(location = 0) out ivec4 r0;
layout(location = 1) out ivec4 r1;
void main() {
  uint c = ~uint(f.x == f.x);
  uvec2 d = ~uvec2(f.x == f.x);
  uvec2 e = ~uvec2(f.x == f.x, f.y == f.y);
  uvec4 g = uvec4(equal(f, f));
  bvec4 h = equal(f, f);
  r0 = ivec4(~uvec4(equal(f, f)).x, ~uvec4(notEqual(equal(f, f), bvec4(false))).x, c, d.x);
  r1 = ivec4(e.x, ~g.x, ~uvec4(h).x, ~uvec4(lessThan(f, f + 1.0)).x);
}
