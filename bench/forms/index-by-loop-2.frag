#version 100
// uniform u[5] f32 0 1 0.5 1
// input a f32 5.2
// near 0.001
// result gl_FragColor f32 0 1 0.5 1
precision highp float;
varying float a; uniform vec4 u[32];
void main() { int k = int(a); vec4 r = vec4(0.0); for (int i = 0; i < 32; i++) if (i == k) r = u[i]; gl_FragColor = r; }
