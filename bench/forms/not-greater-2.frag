#version 310 es
// input p f32 0.3
// near 0.001
// result c f32 20.1
precision highp float;
in float p; out float c;
void main() { float t = 0.0; for (int i = 0; i < 200; i++) { t += p; if (t > 20.0) break; } c = t; }
