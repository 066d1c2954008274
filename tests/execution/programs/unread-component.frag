#version 310 es
// result o f32 1
precision highp float;
layout(location = 1, component = 2) in float v;
layout(location = 0) out float o;
void main() { o = 1.0; }
