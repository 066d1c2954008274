#version 310 es
// input p f32 0.3
// near 0.001
// result c f32 3.47594
precision highp float;
in float p; out float c;
void main() { float t = 0.0; bool hit = false; for (int i = 0; i < 200; i++) if (!hit) { float h = sqrt(4.0 - t) * p; if (h < 0.25) hit = true; else t += h; } c = t; }
