#version 310 es
// texture t 1x1  1 0.5 0.25 1
// input p f32 0.25 0.25
// uniform o[0] f32 0.1 0.1 1
// uniform o[1] f32 0.2 0.1 0.5
// near 0.001
// result c f32 1.5 0.75 0.375 1.5
precision highp float;
uniform sampler2D t; uniform vec3 o[24]; in vec2 p; out vec4 c;
void main() { c = vec4(0.0); for (int i = 0; i < 23; i++) c += texture(t, p + o[i].xy) * o[i].z; }
