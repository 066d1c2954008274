#version 310 es
// texture t 1x1  1 0.5 0.25 0.75
// texture m 1x1  1 1 0.5 1
// input p f32 0.25 0.25
// input n f32 0 0 2
// near 0.001
// result c f32 1 0.5 0.125 1
precision highp float;
uniform sampler2D t, m; in vec2 p; in vec3 n; out vec4 c;
void main() { vec4 k = texture(t, p); if (k.a < 0.5) { discard; return; } c = vec4(k.rgb * texture(m, p * 2.0).rgb * normalize(n).z, 1.0); }
