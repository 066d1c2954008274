#version 320 es
// run --chip p240v1 --option EnableLoonplusAlias=1 --option EnableSafeModeNop=1
// image texels 2x1 3 5 7 9 | 2 4 6 8
// input start f32 4
// result colour f32 2 4 6 8
// Some chips need a sample behind the preamble that nobody reaches. It asks for no helper pixels.
precision highp float;
precision highp int;
layout(rgba32f, binding = 0) readonly uniform highp image2D texels;
layout(location = 0) in float start;
layout(location = 0) out vec4 colour;

void main() {
  float x = start;
  for (int i = 0; i < 3; ++i) x = sqrt(x);
  colour = imageLoad(texels, ivec2(min(x, 1.0), 0));
}
