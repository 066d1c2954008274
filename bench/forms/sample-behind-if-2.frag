#version 310 es
// texture t 1x1  1 0.5 0.25 1
// input p f32 0.25 0.25
// uniform v f32 0.1 0.1
// near 0.01
// result c f32 8 4 2 8
precision highp float;
uniform sampler2D t; uniform vec2 v; in vec2 p; out vec4 c;
void main() { c = vec4(0.0); for (int i = 0; i < 8; i++) { vec2 q = p + v * float(i); if (q.x < 1.0) c += texture(t, q); } }
