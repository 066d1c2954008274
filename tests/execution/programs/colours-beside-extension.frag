#version 320 es
// The extension alone makes no colour the second one of a target.
// uniform u f32 1 2 3 4
// result o f32 1 2 3 4
// result p f32 2 4 6 8
#extension GL_EXT_blend_func_extended : enable
precision highp float;
uniform vec4 u;
layout(location = 0) out vec4 o;
layout(location = 1) out vec4 p;
void main() { o = u; p = u * 2.0; }
