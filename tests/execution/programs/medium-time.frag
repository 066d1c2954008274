#version 300 es
// A game has run for hours. Its shader gives medium precision to everything, but the time still goes on.
// input v f32 0.25 0.5 | 0.25 0.5 | 0.25 0.5 | 0.25 0.5
// uniform time f32 10001.5
// result o f32 0.75 0.75 0.75 0 | 0.75 0.75 0.75 0 | 0.75 0.75 0.75 0 | 0.75 0.75 0.75 0
precision mediump float;
uniform float time; in vec2 v; out vec4 o;
void main() { o = vec4(fract(time * 0.5), fract(time + v.x), fract(time * v.y), fract(time + 0.5)); }
