#version 310 es
// texture t 1x1  0.25 0.5 1 1
// input p f32 0.25 0.25
// uniform n i32 17
// near 0.001
// result c f32 4.25 8.5 17 17
precision highp float;
uniform sampler2D t; uniform int n; in vec2 p; out vec4 c;
void main() { int m = n; c = vec4(0.0); for (int i = 0; i < 64; i++) { if (i >= m) break; c += texture(t, p * float(i)); } }
