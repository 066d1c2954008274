#version 310 es
// run --all --option EnablePackedSampleInst=1
// input a f32  0.125 0.125 | 0.625 0.125 | 0.125 0.625 | 0.625 0.625
// input b f32  0.625 0.75 | 0.125 0.75 | 0.625 0.25 | 0.125 0.25
// texture image 2x2  1 0 0 1 | 0 1 0 1 | 0 0 1 1 | 1 1 1 1
// uniform weights f32  0.5 0.25 2 4
// result colour f32  1.375 6.875 1.375 8 | 4.625 3.125 0.375 8 | 2.125 6.875 3.625 7.5 | 7.875 3.125 2.625 7.5
precision mediump float;
layout(binding = 0) uniform mediump sampler2D image;
uniform vec4 weights;
layout(location = 0) in highp vec2 a;
layout(location = 1) in highp vec2 b;
layout(location = 0) out vec4 colour;
void main() {
  colour = vec4(a, b);
  colour += texture(image, a) * weights.x;
  colour += texture(image, b) * weights.y;
  colour += texture(image, a + vec2(0.5, 0.0)) * weights.z;
  colour += texture(image, b + vec2(0.0, -0.5)) * weights.w;
  colour += texture(image, b.yx) * weights.x;
}
