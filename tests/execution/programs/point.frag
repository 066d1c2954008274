#version 320 es
// input gl_PointCoord f32 0.25 0.75 | 1 0
// result o f32 0.25 0.75 | 1 0
precision highp float;
out vec2 o;
void main() { o = gl_PointCoord; }
