#version 320 es
// input p f32 4 8 2 4 | 8 4 1 2
precision highp float;
in vec4 p; out mediump vec4 tone; out vec3 n;
void main() { gl_Position = p; tone = p * 0.125; n = p.xyz; }
