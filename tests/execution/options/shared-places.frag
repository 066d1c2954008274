#version 310 es
// The first sample is in no sum, but reads at the same place as the last one.
// run --all --option EnablePackedSampleInst=1
// input a f32  0.125 0.125 | 0.625 0.125 | 0.125 0.625 | 0.625 0.625
// input b f32  0.625 0.75 | 0.125 0.75 | 0.625 0.25 | 0.125 0.25
// texture image 2x2  1 0 0 1 | 0 1 0 1 | 0 0 1 1 | 1 1 1 1
// uniform weights f32  0.5 0.25 2 4
// uniform d f32  0.5 0.25
// uniform lod f32  0
// result colour f32  -4.5 -0 -10 -14.5 | -14.5 -10 -10 -14.5 | -10.5 -0 -4 -14.5 | -8.5 -10 -4 -14.5
precision mediump float;
layout(binding = 0) uniform mediump sampler2D image;
uniform vec4 weights;
uniform vec2 d;
uniform float lod;
layout(location = 0) in highp vec2 a;
layout(location = 1) in highp vec2 b;
layout(location = 0) out vec4 colour;
void main() {
  vec4 v0 = -textureLod(image, vec2(a.x, b.y), lod) * weights.w - weights.w * texture(image, a - d * 2.0);
  vec4 v1 = 0.5 * textureLod(image, a.yx - vec2(0.25, 0.5), 0.0) + weights.w * texture(image, a + vec2(0.25, 0.5)) + texture(image, vec2(a.x, b.y)) * 2.0;
  colour = v0 - v1;
}
