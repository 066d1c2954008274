#version 320 es
// run --all --option GLAPIType=1
// constant 3 i32 7
// constant 5 f32 9.0
// result o f32 14 9 7 1
precision highp float; precision highp int;
layout(constant_id = 3) const int K = 4;
layout(constant_id = 5) const highp float F = 2.0;
layout(location = 0) out vec4 o;
void main() { o = vec4(K * 2, F, K, 1.0); }
