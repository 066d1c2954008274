#version 320 es
// Behind these tests, the arrays are read out of reach, with numbers that they don't have. The
// driver mustn't hear of slots that nobody binds.
// run
// run --option StageAvailableConstLimits=1
// uniform i i32 0
// uniform Block[0] f32 0 0 0 0 0 0 0 0
// uniform Block[1] f32 0 0 0 0 0 0 0 0
// texture textures[0] 1x1 0 0 0 0
// texture textures[1] 1x1 0 0 0 0
// result colour f32 1 0 0 1
precision highp float;
uniform int i;
layout(binding = 2) uniform Block { vec4 a, b; } blocks[2];
uniform sampler2D textures[2];
uniform highp samplerBuffer texels[2];
layout(rgba8, binding = 1) readonly uniform highp image2D images[2];
layout(location = 0) out vec4 colour;
void main() {
  colour = vec4(1, 0, 0, 1);
  if (i == -1) colour = blocks[i].b;
  if (i == 5) colour += blocks[i].b + texelFetch(textures[i], ivec2(0), 0);
  if (i == 6) colour += texture(textures[i], colour.xy) + textureGather(textures[i], colour.xy);
  if (i == 7) colour += imageLoad(images[i], ivec2(0));
  if (i == 8) colour.xy += vec2(imageSize(images[i]) + textureSize(textures[i], 0));
  if (i == 9) colour.x += float(textureSize(texels[i]));
}
