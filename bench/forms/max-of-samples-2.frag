#version 310 es
// texture t 2x2  0.2 0 0 1 | 0.6 1 0 1 | 0.4 0 1 1 | 0.8 1 1 1
// input p f32 0.25 0.25
// near 0.001
// result c f32 0.8
precision highp float;
uniform sampler2D t; in vec2 p; out float c;
void main() { float m = 0.0; for (int i = 0; i < 9; i++) { float d = texture(t, p + 0.5 * vec2(i % 3, i / 3)).r; if (d > m) m = d; } c = m; }
