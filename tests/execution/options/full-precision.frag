#version 320 es
// A driver that asks for full precision of inputs, uniforms and outputs gets it whatever the shader says. Halves can't hold 2049.
// run --option ForceHighpInput=1 --option ForceHighpUniform=1 --option ForceHighpOutput=1
// input i f32 2049
// input b.i f32 2049
// uniform u f32 2049
// uniform v f32 2049
// result o f32 2049 2049 2049 2049
precision mediump float;
in float i;
in B { float i; } b;
uniform float u;
uniform lowp float v;
out vec4 o;
void main() { o = vec4(i, b.i, u, v); }
