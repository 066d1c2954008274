#version 320 es
// A block reaches to its furthest member, also when another one is declared last.
// run --all --option GLAPIType=1
// uniform P i32 1 2 3 4 5 6 7 8 9 10 11 12
// uniform U i32 1 2 3 4 5 6 7 8 9 10 11 12
// uniform Choice i32 2
// result o f32 11 1 11 2
precision highp float;
precision highp int;
layout(push_constant) uniform P { layout(offset = 32) int f[4]; layout(offset = 0) int first; } p;
layout(set = 0, binding = 0) uniform U { layout(offset = 32) ivec4 f; layout(offset = 0) ivec4 g; } u;
layout(set = 0, binding = 1) uniform Choice { int chosen; };
layout(location = 0) out vec4 o;
void main() { o = vec4(p.f[chosen], p.first, u.f[chosen], u.g[chosen - 1]); }
