#version 310 es
// input p f32 0.3 0.4 0.1
// near 0.001
// result c f32 1.8028959
precision highp float;
in vec3 p; out float c;
void main() { float o = 0.0; for (int i = 0; i < 5; i++) { float h = 0.1 * float(i); o += h - min(length(p + h) - 1.0, p.y + h); if (o > 9.0) break; } c = o; }
