#version 310 es
// texture t 1x1  0.5 0 0 1
// input p f32 0.25 0.25 0.04
// near 0.001
// result c f32 0.52
precision highp float;
uniform sampler2D t; in vec3 p; out float c;
void main() { vec3 q = vec3(0.0); for (int i = 0; i < 32; i++) { q += p; if (textureLod(t, q.xy, 0.0).r < q.z) break; } c = q.z; }
