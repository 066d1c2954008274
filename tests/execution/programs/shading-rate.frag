#version 320 es
#extension GL_EXT_fragment_shading_rate : require
// The hardware has the rate in a full register, whatever precision the shader prefers.
// input gl_ShadingRateEXT i32 5
// result rate i32 5 1
precision mediump int;
out ivec2 rate;
void main() { rate = ivec2(gl_ShadingRateEXT, gl_ShadingRateEXT & gl_ShadingRateFlag2VerticalPixelsEXT); }
