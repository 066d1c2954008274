#version 310 es
// Halves that are moved and scaled: the product of the numbers would be too large for a half.
// input v f32  205 | 165
// near 0.01
// result colour f32  2000 6000 1600 1 | -14000 -10000 14400 1
// result chains f32  423.934 8550.91 -10281.3 1 | 526.706 10623.9 24174.1 1
precision mediump float;
in float v;
layout(location = 0) out vec4 colour;
layout(location = 1) out vec4 chains;
void main() {
  colour = vec4((v - 200.0) * 400.0, (v - 190.0) / 0.0025, (210.0 - v) * 0.5 * 640.0, 1.0);
  chains = vec4(8620.0 / v * 1.23 / 0.122, 0.189 / (v / 5240.0) * 1770.0, (((194.0 - v) - 0.93) / 0.101 - 0.0575) * 87.0, 1.0);
}
