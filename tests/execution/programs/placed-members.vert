#version 320 es
// Members of blocks lie where `offset` says: stages share their push constants in this way.
// run --all --option GLAPIType=1
// input v f32 1 | 2
// uniform P f32 10 20 30 40 50 60 70 80
// result o f32 131 9 11 | 132 9 11
// buffer B f32 5 6 7 8 9 10 11 12
layout(location = 0) in float v;
layout(push_constant) uniform P { layout(offset = 16) float x; layout(offset = 28) float y; } p;
layout(location = 0) out float w;
void main() {
  w = v + p.y;
  gl_Position = vec4(v);
}
