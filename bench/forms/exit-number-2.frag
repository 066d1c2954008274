#version 310 es
// input p f32 0.25 0.55
// near 0.001
// result c i32 64
precision highp float;
in vec2 p; out int c;
void main() { vec2 z = vec2(0.0); int n = 0; for (int i = 0; i < 64; i++) { z = vec2(z.x * z.x - z.y * z.y, 2.0 * z.x * z.y) + p; if (dot(z, z) > 4.0) break; n++; } c = n; }
