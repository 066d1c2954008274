#version 100
// run --option ForceHighpInput=1 --option ForceHighpUniform=1 --option ForceHighpOutput=1
// input i f32 0.50048828125
// uniform u f32 0.50048828125
// result gl_FragColor f32 0.50048828125 0.50048828125 0 0
precision mediump float;
varying float i;
uniform float u;
void main() { gl_FragColor = vec4(i, u, 0, 0); }
