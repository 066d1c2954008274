#version 320 es
// The row behind an array of push constants is copied, too, when the block doesn't fill it.
// run --all --option GLAPIType=1
// uniform P f32 1 2 3 4 5 6 7 8 9 0 0 0
// uniform Choice i32 2
// result o f32 5 9
precision highp float;
precision highp int;
layout(push_constant) uniform P { vec2 a; float w[6]; float last; };
layout(set = 0, binding = 0) uniform Choice { int chosen; };
layout(location = 0) out vec2 o;
void main() { o = vec2(w[chosen], last); }
