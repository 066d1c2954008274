#version 320 es
// near 0.001
// result colour f32 13 26 39 36 | -14.5 31 46.5 -19
// result ids u32 2 4 4 7 | 3 4 0 7
precision highp float;
sample in vec4 sums; flat in uvec4 info;
layout(location=0) out vec4 colour; layout(location=1) out uvec4 ids;
void main() { colour = sums; ids = info; }
