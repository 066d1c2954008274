#version 310 es
// texture t 1x1  1 0.5 0.25 1
// input p f32 0.25 0.25
// near 0.01
// result c f32 81 40.5 20.25 81
precision highp float;
uniform sampler2D t; in vec2 p; out vec4 c;
void main() { c = vec4(0.0); for (int y = -5; y <= 5; y++) for (int x = -5; x <= 5; x++) if (x * x + y * y <= 25) c += texture(t, p + vec2(x, y) * 0.1); }
