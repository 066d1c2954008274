#version 310 es
// input a f32 0.5 -1 3 0.25
// near 0.001
// result c f32 1 0 1 0.5
precision highp float;
in vec4 a; out vec4 c;
float sat(float x) { if (x < 0.0) return 0.0; if (x > 1.0) return 1.0; return x; }
void main() { vec4 b = a * 2.0; c = clamp(b, 0.0, 1.0); }
