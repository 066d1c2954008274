#version 320 es
// The shader reads its texel with the sample's number, which takes a half register, and the packed coordinates.
// run
// run --all --option EnablePackedFragCoordXY=1 --option EnableSingleRegisterPoolSingleBB=1
// input colour f32 0.25 0.5 0.75 1 | 0.1 0.4 0.2 0.5
// uniform $AdvancedBlendingEquationsMaskUint32 i32 2048
// texture $reservedSampler4AdvancedBlending 1x1 0.2 0.1 0.4 0.5
// near 1e-05
// result o f32 0.1665 0.4415 0.7165 1 | 0.15 0.3800532 0.3433511 0.75 
precision highp float;
layout(blend_support_hsl_hue) out;
in vec4 colour;
layout(location = 0) out highp vec4 o;
void main() { o = colour; }
