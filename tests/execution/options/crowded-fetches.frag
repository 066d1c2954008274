#version 320 es
// More texels live at once than the fetch that starts before the shader can reach registers.
// run --chip n100v1 --option EnableInitialTexture=1 --switch zgpu-force-ra=greedy
// input uv f32 0.25 0.25 | 0.75 0.25
// input rounds i32 1 | 2
// texture image 2x2  1 0 0 1 | 0 1 0 1 | 0 0 1 1 | 1 1 1 1
// result colour f32 15.0 0.0 0.0 15.0 | 0.0 0.0 0.0 30.0
precision mediump float;
uniform sampler2D image;
in highp vec2 uv;
flat in highp int rounds;
layout(location = 0) out vec4 colour;

void main() {
  vec4 first = texture(image, uv), sum = vec4(0.0), texels[30];
  for (int i = 0; i < 30; ++i)
    texels[i] = texture(image, uv.yx * float(i + 2) / 32.0);
  for (int round = 0; round < rounds; ++round)
    for (int i = 0; i < 30; ++i)
      sum = sum * first + texels[i];
  for (int round = 0; round < rounds; ++round)
    for (int i = 0; i < 30; ++i)
      sum = abs(sum - 0.5 * texels[i]);
  colour = sum;
}
