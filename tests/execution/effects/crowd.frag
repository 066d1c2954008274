#version 320 es
// near 0.001
// result colour f32 10.5 21 31.5 31 | -12 36 54 -14
// result ids u32 2 4 4 7 | 3 4 0 7
precision highp float;
sample in vec4 sums; flat in uvec4 info;
layout(location=0) out vec4 colour; layout(location=1) out uvec4 ids;
void main() { colour = sums; ids = info; }
