#version 320 es
// Two colours share a location, and each reads what its own components held.
// texture inoutSamplerc 1x1 1 2 3 4
// texture inoutSamplerd 1x1 1 2 3 4
// texture inoutSamplere[0] 1x1 5 6 7 8
// result c f32 2 1
// result d f32 4 5
// result e[1] f32 8 7
#extension GL_EXT_shader_framebuffer_fetch : require
precision highp float;
layout(location = 0) inout vec2 c;
layout(location = 0, component = 2) inout vec2 d;
layout(location = 1, component = 2) inout vec2 e[2];
void main() { c = c.yx, d += vec2(1.0), e[1] = e[1].yx; }
