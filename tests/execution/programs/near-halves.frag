#version 310 es
// Large halves near each other: what is left of them keeps its digits.
// run --all
// input v f32  1000.5 1000 0.3125 0.25 | 1001 1000.5 0.3125 0.25
// input w f32  40000 39000 30000 0.5 | 40000 39000 30000 0.5
// near 0.003
// result sums f32  -0.8125 0.5625 0.8 0.3 | -0.8125 0.5625 1.3 0.8
// result products f32  0.15 -0.15 0.05 31000 | 0.3 -0.3 0.1 31000
// result blend f32  0.3125 | 0.3125
precision mediump float;
in vec4 v, w;
layout(location = 0) out vec4 sums;
layout(location = 1) out vec4 products;
layout(location = 2) out float blend;
void main() {
  sums = vec4(v.y - v.x - v.z, v.x - v.y + v.z - v.w, v.x - 1000.0 + 0.3, 0.8 - (1001.0 - v.x));
  products = vec4((v.x - 1000.0) * 0.3, (1000.0 - v.x) * 0.3, (v.x - 1000.0) / 10.0, w.x - w.y + w.z - w.w);
  blend = mix(v.x, v.z, clamp(v.y, 0.0, 1.0));
}
