#version 320 es
precision highp float;
layout(location = 0) in vec4 v;
layout(location = 0) out vec4 o;
void main() { o = v; }
