#version 310 es
// texture t 1x1  1 0.5 0.25 1
// input p f32 0.25 0.25
// uniform d f32 0.01 0
// near 0.01
// result c f32 16.6270218 8.31351089 4.15675545 16.6270218
precision highp float;
uniform sampler2D t; uniform vec2 d; in vec2 p; out vec4 c;
void main() { c = vec4(0.0); for (int i = 1; i <= 24; i++) c += (texture(t, p + d * float(i)) + texture(t, p - d * float(i))) * exp(-float(i * i) / 99.0); }
