#version 320 es
precision highp float;
in vec2 far[2];
out vec4 colour;
void main() { colour = vec4(far[0], far[1]); }
