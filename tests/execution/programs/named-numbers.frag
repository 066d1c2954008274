#version 320 es
// A constant has the digits of its number where the result is highp, also below a default of mediump.
// uniform large f32 43758.5453
// result difference f32 0 0 0 0
// result product f32 0 0 0 0
// result elsewhere f32 0
precision mediump float;
uniform highp float large;
const float Scale = 43758.5453, Twice = Scale * 2.0;
const lowp vec2 Pair = vec2(43758.5453, 0.1);
layout(location = 0) out highp vec4 difference;
layout(location = 1) out highp vec4 product;
layout(location = 2) out highp float elsewhere;
float subtract() {
  precision highp float;
  float x = large;
  return x - Scale;
}
void main() {
  elsewhere = subtract();
  difference = vec4(large - Scale, large - Twice * 0.5, large - Pair.x, large - (Scale + 0.0));
  const float Inner = Scale;
  highp vec2 pair = vec2(large, 0.1) - Pair;
  product = vec4(large * Scale - large * 43758.5453, large - Inner, pair);
}
