#version 310 es
// uniform v f32 0.532 -0.284
// result o f32 1
precision highp float; precision highp int;
uniform vec2 v;
out float o;
void main() { const uint a = packHalf2x16(vec2(0.532, -0.284)); o = a == packHalf2x16(v) ? 1.0 : 0.0; }
