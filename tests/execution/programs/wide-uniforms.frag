#version 310 es
// An operation has the precision of its more precise operand, also when that one is a uniform.
//
// uniform large f32 70000
// uniform two f32 2
// uniform scale f32 70000 0 0 0 70000 0 0 0 70000
// result sums f32 70002 140000 1 70002
// result products f32 140000 140000 140000 70000
precision mediump float;
uniform highp float large;
uniform float two;
uniform highp mat3 scale;
layout(location = 0) out highp vec4 sums;
layout(location = 1) out highp vec4 products;
void main() {
  float x = two;
  vec3 v = vec3(two);
  highp float y = x;
  y += large;
  sums = vec4(x + large, x * large, large + x > 70001.0 ? 1.0 : 0.0, y);
  products = vec4((scale * v).x, (v * scale).y, (v * large).z, x > 1.0 ? large : x);
}
