#version 310 es
// A choice of numbers in the text has the precision of what it is for, also as a part of vectors
// and behind conversions. So have numbers beside a truth value.
// input a f32 1
// uniform b i32 1
// uniform u i32 100000
// result c f32 43758.5453 43758.5453 -43758.5453 43758.5453
// result d i32 99995 1036831949
precision mediump float;
in highp float a;
uniform bool b;
uniform highp uint u;
layout(location = 0) out highp vec4 c;
layout(location = 1) out highp uvec2 d;
void main() {
  c.x = a * (b ? 43758.5453 : 2.0);
  c.yz = a * vec2(b ? 43758.5453 : 2.0, -(b ? 43758.5453 : 2.0));
  c.w = a * vec2(float(b), 43758.5453).y;
  d.x = u + uint(b ? -5 : 2);
  d.y = 0u + floatBitsToUint(vec2(b ? 0.1 : 2.0)).x;
}
