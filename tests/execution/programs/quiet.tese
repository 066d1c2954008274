#version 320 es
layout(quads) in;
in vec4 control[];
out vec4 inner;
void main() { inner = control[0]; gl_Position = control[1]; }
