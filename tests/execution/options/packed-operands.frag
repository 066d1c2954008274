#version 310 es
// run --all --option EnableLoonplusAlias=1 --option EnableSrc1ImmSAM=1
// input a f32  0.1 0.1 | 0.6 0.1 | 0.1 0.6 | 0.6 0.6
// texture t 2x2  1 0 0 1 | 0 1 0 1 | 0 0 1 1 | 1 1 1 1
// result c f32  49 4 74 127 | 98 87 74 127 | 0 36 91 127 | 83 119 91 127
precision highp float;
layout(location = 0) in highp vec2 a;
layout(binding = 0) uniform highp sampler2D t;
layout(location = 0) out vec4 c;
void main() {
  c = textureLod(t, a, 0.0);
  c += textureLod(t, vec2(a.x, 0.75), 0.0) * 2.0;
  c += textureLodOffset(t, a, 0.0, ivec2(1, -2)) * 4.0;
  c += textureOffset(t, a, ivec2(-1, 1)) * 8.0;
  c += textureLod(t, a, 3.0) * 16.0;
  c += texture(t, vec2(a.y, 0.25)) * 32.0;
  c += texelFetch(t, ivec2(a.x * 2.0, 1), 0) * 64.0;
}
