#version 320 es
// What names no set is in the first one.
// run --all --option GLAPIType=1
// image m 1x1 1 2 3 4
// texture t 1x1 5 6 7 8
// uniform Q f32 9
// buffer S[0] f32 10
// buffer S[1] f32 11
// result o f32 1 5 9 11
precision highp float; precision highp int; precision highp image2D;
layout(binding=0,rgba32f) readonly uniform image2D m;
layout(binding=1) uniform texture2D t;
layout(binding=2) uniform sampler smp;
layout(binding=3) uniform Q { float q; };
layout(binding=4) readonly buffer S { float s; } s[2];
layout(location = 0) out vec4 o;
void main() { o=vec4(imageLoad(m,ivec2(0)).x, texture(sampler2D(t,smp),vec2(.5)).x, q, s[1].s); }
