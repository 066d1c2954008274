#version 310 es
// A glossy highlight times 0.04, and other halves that are 0, infinite or without their digits in another order.
// run --all
// input a2 f32  0.001
// input nh f32  0.999
// input size f32  500 1000 800
// input x f32  1000.5
// near 0.02
// result o f32  0.4 440 12500 -0.2
// result wide f32  90 90
precision mediump float;
in float a2, nh, x;
in vec3 size;
layout(location = 0) out vec4 o;
layout(location = 1) out vec2 wide;
highp vec2 scale, scaled;
void main() {
  float d = nh * nh * (a2 - 1.0) + 1.0, part = size.x / size.y;
  part += part * 0.1;
  for (int i = 0; i < 4; i++) {}
  vec2 small = (scaled = vec2(a2) * vec2(300.0, 200.0) * (scale = vec2(300.0, 450.0), scale), scaled);
  wide = small;
  o = vec4(a2 / max(3.14159 * d * d, 0.0001) * 0.04, part * size.z, (size.x - size.x * 0.95) * size.x, -(x - 1000.0) + 0.3);
}
