#version 320 es
// A foveated texture is stored in tiles. Here all of it lies in the left half.
// uniform $TextureFovSubsampledConstants f32 1 1 1
// uniform $TextureFovSubsampledOffsetConstants f32 0 0
// uniform $TextureFovSubsampledScaleFactor f32 0.5 1 0 0
// texture surface 2x1  0.25 0 0 1 | 0.75 0 0 1
// input uv f32 0.75 0.5
// result colour f32 0.25 0 0 1
#extension GL_TESSALY_texture_foveated_subsampled_layout : require
precision highp float;
layout(subsampled) uniform sampler2D surface;
in vec2 uv;
out vec4 colour;
void main() { colour = texture(surface, uv); }
