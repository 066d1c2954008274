#version 320 es
// The driver gives constants of medium precision in 32 bits, too.
// run --all --option GLAPIType=1
// constant 0 f32 2.5
// constant 1 i32 -3
// constant 2 i32 7
// input v f32 2 3
// result o f32 5 -3 7 0.5
precision mediump float; precision mediump int;
layout(constant_id = 0) const float Scale = 1.0;
layout(constant_id = 1) const int Offset = 1;
layout(constant_id = 2) const uint Count = 1u;
layout(constant_id = 3) const float Rest = 0.5;
layout(location = 0) in vec2 v;
layout(location = 0) out vec4 o;
void main() { o = vec4(v.x * Scale, Offset, Count, Rest); }
