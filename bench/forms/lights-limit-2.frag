#version 310 es
// uniform l[0] f32 1 2 3 5
// uniform n i32 16
// input P f32 0.1 0.2 0.3
// near 0.01
// result c f32 1.4847846
precision highp float;
in vec3 P; uniform vec4 l[16]; uniform int n; out float c;
void main() { c = 0.0; for (int i = 0; i < 16; i++) { if (i >= n) break; vec3 d = l[i].xyz - P; c += l[i].w * inversesqrt(dot(d, d)); } }
