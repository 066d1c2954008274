#version 310 es
// Halves that stay small when they are computed in the shader's order: weighted pixels, and parts of a size.
// run --all
// texture t 2x2  60000 0.001 300 1.5 | 50000 0.001 300 1.5 | 40000 0.001 300 1.5 | 55000 0.001 300 1.5
// input p f32  0.25 0.25
// input size f32  500 1000 800
// near 0.003
// result blurred f32  51250 366.67 110 55000
// result chains f32  18 90 90 165.5
// result quotients f32  400 400 1600 0.06
// result scaled f32  20016 650 -400 1500
// result turned f32  2800 7000 11000
precision mediump float;
uniform sampler2D t;
in vec2 p;
in vec3 size;
layout(location = 0) out vec4 blurred;
layout(location = 1) out vec4 chains;
layout(location = 2) out vec4 quotients;
layout(location = 3) out vec4 scaled;
layout(location = 4) out vec3 turned;
void main() {
  vec4 a = texture(t, p), b = texture(t, p + vec2(0.5, 0.0)), sum = vec4(0.0);
  for (int i = 0; i < 4; i++) sum += texture(t, p + 0.5 * vec2(i & 1, i >> 1)) * 0.25;
  blurred = vec4(sum.x, a.x / a.z + b.x / a.z, a.x * a.y + b.x * a.y, a.x / 2.0 + b.x / 2.0);
  vec2 v = a.yy * vec2(300.0, 200.0) * vec2(300.0, 450.0);
  float c = a.x * a.y * a.w + b.x * a.y * b.w + a.z * a.y * a.w;
  chains = vec4(a.y * 300.0 * (b.y * 2.0) * 300.0 * 100.0, v, c);
  quotients = vec4(size.x / size.y * size.z, size.z * (size.x / size.y), size.y / (size.x / size.z), a.x / size.y / size.y);
  float far = 0.5 * size.x, near = 0.25 * far;
  highp float length = size.x + size.z;
  float share = length / (size.y * 2.0);
  vec2 parts = 5000.0 / size.xy, sides = size.z > size.y ? size.xy : size.yz;
  scaled = vec4(200.0 * (2.0 * far * near / (far + near - far * a.y)), share * 1000.0, -(size.x / size.y * size.z), parts.x / 0.004 - sides.x);
  turned = vec3((size.x * 0.003 + size.y * 0.002) * size.z, (size.x * 0.0095 + size.y * 0.004) * size.z, (size.x * 0.0175 + size.y * 0.005) * size.z);
}
