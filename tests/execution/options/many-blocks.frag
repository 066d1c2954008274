#version 320 es
// More blocks than an instruction can name, and none of them is kept in registers.
// run --all --option GLAPIType=1 --option DisableCBCaching=1
// uniform A[0] f32 1 2 3 4
// uniform A[13] f32 5 6 7 8
// uniform B[9] f32 9 10 11 12
// result colour f32 1 6 11 1
precision highp float;
layout(std140, set = 0, binding = 0) uniform A { vec4 v; } a[14];
layout(std140, set = 0, binding = 1) uniform B { vec4 v; } b[10];
layout(location = 0) out vec4 colour;
void main() { colour = vec4(a[0].v.x, a[13].v.y, b[9].v.z, 1.0); }
